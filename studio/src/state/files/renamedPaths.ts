/** When files or folders get another name, spelling or place, the work's references follow them. */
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

/** Both are paths in the project. The pairs of one list never chain. */
export interface PathChange {
  oldRelPath: string;
  newRelPath: string;
  /** On Linux another entry may have had the same key: what names that one stays. */
  hadNamesake?: boolean;
}

export const normalizePath = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

/** The new path of what was moved itself or lay in a moved folder; null when no change concerns it. */
export function resolveRenamedPath(value: unknown, changes: readonly PathChange[]): string | null {
  if (typeof value !== 'string') return null;
  const path = normalizePath(value.trim());
  const { exact, byKey } = indexOf(changes);
  const change = findAround(path, exact) ?? findAround(nameKey(path), byKey);
  if (!change) return null;
  // Two spellings of a name may differ in length.
  const depth = normalizePath(change.oldRelPath).split('/').length;
  const followed = [normalizePath(change.newRelPath), ...path.split('/').slice(depth)].join('/');
  return followed === path ? null : followed;
}

interface ChangeIndex {
  exact: Map<string, PathChange>;
  byKey: Map<string, PathChange>;
}

/** A work may have thousands of references, and an imported bundle thousands of new names. */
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

/** The change of the path itself or of a folder around it. */
function findAround(path: string, changes: Map<string, PathChange>): PathChange | undefined {
  for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
    const change = changes.get(path.slice(0, end));
    if (change) return change;
  }
  return changes.get(path);
}

/** The reference that takes the place of a stored one after a move; null when no change concerns it. */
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

/** Has the work name its files as the disk does. The same object where it does already. */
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
  // References by an asset's id stay: the pool finds the new path.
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
      // A tree that only a newer version knows may lack subfolders.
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
