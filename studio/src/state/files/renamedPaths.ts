/** Updates the work's references when files or folders are renamed, moved or spelled differently. */
import {
  findAssetInAnyTree,
  GAME_ASSET_PREFIX,
  logicalAssetPath,
  type nameFinder,
  nameKey,
  type PloqAssetFolder,
  type PloqResources,
  type PloqSnapshot,
} from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';
import { remapAssetReferences } from '../export/assetReferences.ts';
import { isFullAddress } from '../export/mediaBindings.ts';

/** A rename or move inside the project. In one list, no file is moved twice. */
export interface PathChange {
  oldRelPath: string;
  newRelPath: string;
  /** Set if another file's name differed only in letter case (Linux). References to that file must stay. */
  hadNamesake?: boolean;
}

export const normalizePath = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

/** Returns the new path of a file that was moved itself or with its folder; null for any other. */
export function resolveRenamedPath(value: unknown, changes: readonly PathChange[]): string | null {
  if (typeof value !== 'string') return null;
  const path = normalizePath(value.trim());
  const { exact, byKey } = indexOf(changes);
  const change = findAround(path, exact) ?? findAround(nameKey(path), byKey);
  if (!change) return null;
  // Count folders, not characters: two spellings of a name may differ in length.
  const depth = normalizePath(change.oldRelPath).split('/').length;
  const followed = [normalizePath(change.newRelPath), ...path.split('/').slice(depth)].join('/');
  return followed === path ? null : followed;
}

interface ChangeIndex {
  exact: Map<string, PathChange>;
  byKey: Map<string, PathChange>;
}

/** A cache: thousands of references may have to be looked up in thousands of changes. */
const indexes = new WeakMap<readonly PathChange[], ChangeIndex>();

function indexOf(changes: readonly PathChange[]): ChangeIndex {
  const known = indexes.get(changes);
  if (known) return known;
  const index: ChangeIndex = { exact: new Map(), byKey: new Map() };
  for (const change of changes) {
    const from = normalizePath(change.oldRelPath);
    if (!from || !change.newRelPath || from === normalizePath(change.newRelPath)) continue;
    index.exact.set(from, change);
    if (!change.hadNamesake) index.byKey.set(nameKey(from), change);
  }
  indexes.set(changes, index);
  return index;
}

/** Finds the change of the path itself or of a folder that contains it. */
function findAround(path: string, changes: Map<string, PathChange>): PathChange | undefined {
  for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
    const change = changes.get(path.slice(0, end));
    if (change) return change;
  }
  return changes.get(path);
}

/** Returns the updated reference after a move; null if it stays the same. */
export const followReference = (reference: string, changes: readonly PathChange[]): string | null =>
  withPath(reference, resolveRenamedPath(logicalAssetPath(reference), changes));

const withPath = (reference: string, path: string | null): string | null =>
  path !== null && reference.startsWith(GAME_ASSET_PREFIX) ? GAME_ASSET_PREFIX + path : path;

/** `nextSnapshot` is the same object when no reference changes. */
export function refactorAssetPathsInSnapshot(
  snapshot: PloqSnapshot,
  changes: readonly PathChange[],
): { nextSnapshot: PloqSnapshot; changedCount: number } {
  return followFiles(snapshot, (reference) => followReference(reference, changes));
}

/** Spells file names in the work as on the disk. Returns the same object if nothing changes. */
export function spellAsOnDisk(snapshot: PloqSnapshot, findFile: ReturnType<typeof nameFinder>): PloqSnapshot {
  const spelled = (reference: string) => {
    const path = logicalAssetPath(reference);
    const found = isFullAddress(path) ? path : (findFile(normalizePath(path)) ?? path);
    const isOfPool = () => !reference.startsWith(GAME_ASSET_PREFIX) && findAssetInAnyTree(snapshot.resources, path);
    return found === path || isOfPool() ? null : withPath(reference, found);
  };
  return followFiles(snapshot, spelled).nextSnapshot;
}

function followFiles(
  snapshot: PloqSnapshot,
  followed: (reference: string) => string | null,
): { nextSnapshot: PloqSnapshot; changedCount: number } {
  let changedCount = 0;
  const follow = (reference: string) => {
    const next = followed(reference);
    if (next !== null) changedCount++;
    return next ?? reference;
  };

  const remapped = remapAssetReferences(snapshot, follow);
  const { resources, runtimeExtensions } = remapped;
  // References by asset id stay: the pool knows the asset's new path.
  const followUnpooled = (reference: string) =>
    findAssetInAnyTree(resources, reference) ? reference : follow(reference);
  const nextSnapshot = withFields(remapped, {
    ...(resources && { resources: followInPool(resources, follow) }),
    ...(runtimeExtensions && {
      runtimeExtensions: mapChanged(runtimeExtensions, (extension) =>
        withFields(extension, { assets: mapValues(extension.assets, followUnpooled) }),
      ),
    }),
  });
  return { nextSnapshot: changedCount > 0 ? nextSnapshot : snapshot, changedCount };
}

/** Entries keep their ids; only addresses of project files change. */
function followInPool(resources: PloqResources, follow: (reference: string) => string): PloqResources {
  const inFolder = (folder: PloqAssetFolder): PloqAssetFolder =>
    withFields(folder, {
      assets: mapChanged(folder.assets, (entry) =>
        entry.url?.startsWith(GAME_ASSET_PREFIX) ? withFields(entry, { url: follow(entry.url) }) : entry,
      ),
      // Asset kinds of newer versions may have no `children`.
      ...(folder.children && { children: mapChanged(folder.children, inFolder) }),
    });
  const isFolder = (tree: unknown): tree is PloqAssetFolder => Array.isArray((tree as PloqAssetFolder | null)?.assets);
  return mapValues(resources, (tree) => (isFolder(tree) ? inFolder(tree) : tree));
}

function mapValues<Table extends Record<string, unknown>>(
  table: Table,
  change: (value: Table[string]) => Table[string],
): Table {
  const entries = Object.entries(table).map(([key, value]) => [key, change(value as Table[string])]);
  return withFields(table, Object.fromEntries(entries));
}
