/** When files or folders get another name or place, the work's references follow them. */
import {
  findAssetInAnyTree,
  GAME_ASSET_PREFIX,
  logicalAssetPath,
  type PloqAssetFolder,
  type PloqResources,
  type PloqSnapshot,
} from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';
import { remapAssetReferences } from '../export/assetReferences.ts';

/** Both are paths in the project. The pairs of one list never chain. */
export interface PathChange {
  oldRelPath: string;
  newRelPath: string;
}

export const normalizePath = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

/** The new path of what was moved itself or lay in a moved folder; null when no change concerns it. */
export function resolveRenamedPath(value: unknown, changes: readonly PathChange[]): string | null {
  if (typeof value !== 'string') return null;
  const path = normalizePath(value.trim());
  for (const change of changes) {
    const [from, to] = [normalizePath(change.oldRelPath), normalizePath(change.newRelPath)];
    if (!from || !to || from === to) continue;
    if (path === from || path.startsWith(`${from}/`)) return to + path.slice(from.length);
  }
  return null;
}

/** The reference that takes the place of a stored one after a move; null when no change concerns it. */
export function followReference(reference: string, changes: readonly PathChange[]): string | null {
  const path = resolveRenamedPath(logicalAssetPath(reference), changes);
  return path !== null && reference.startsWith(GAME_ASSET_PREFIX) ? GAME_ASSET_PREFIX + path : path;
}

/** `nextSnapshot` is the same object when no reference changes. */
export function refactorAssetPathsInSnapshot(
  snapshot: PloqSnapshot,
  changes: readonly PathChange[],
): { nextSnapshot: PloqSnapshot; changedCount: number } {
  let changedCount = 0;
  const follow = (reference: string) => {
    const followed = followReference(reference, changes);
    if (followed !== null) changedCount++;
    return followed ?? reference;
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
