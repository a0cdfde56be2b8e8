/** The project folder as a tree, and functions that filter it. Entries whose name starts with a dot are never in it. */
import { nameKey } from '#schema';
import { type KnownFile, matchesKindExtension, isStructure } from '#studio/state/files/assetKinds.ts';

interface FsEntry {
  name: string;
  /** The absolute path. On Windows it may have backslashes. */
  path: string;
  /** The path below the project folder, with "/". */
  relativePath: string;
}

export interface FsFile extends FsEntry, KnownFile {
  isDir: false;
  size: number;
  mtimeMs?: number;
  /** The file has not been downloaded from the cloud yet. */
  cloudPending?: true;
}

export interface FsFolder extends FsEntry {
  isDir: true;
  children: readonly FsTreeNode[];
  /** Whether a search or a category hides some of its content. */
  isPartial?: true;
}

export type FsTreeNode = FsFile | FsFolder;

/** The extension. That of a JSON file includes its kind, as in ".stage-preset.json". */
export const endingOf = ({ name, isDir }: FsTreeNode): string =>
  isDir ? '' : (/.((?:\.[a-z-]+)?\.json|\.[^.]+)$/.exec(name)?.[1] ?? '');

interface TreeFilter {
  kind?: string | undefined;
  searchQuery?: string;
}

/**
 * Keeps the files of a kind that match a search, and their folders. Leaves out the studio's own data. Without a filter,
 * empty folders stay too, so that files can be put into them.
 */
export function filterTree(folder: FsFolder, { kind, searchQuery = '' }: TreeFilter): FsFolder {
  const query = nameKey(searchQuery.trim());
  const isWanted = (file: FsFile) =>
    nameKey(file.relativePath).includes(query) && (!kind || matchesKindExtension(file, kind));
  const keep = (node: FsTreeNode): FsTreeNode[] => {
    if (isStructure(node.relativePath)) return [];
    if (!node.isDir) return isWanted(node) ? [node] : [];
    if (node.children.length === 0) return kind || query ? [] : [node];
    const children = node.children.flatMap(keep);
    if (children.length === 0) return [];
    const isWhole =
      children.length === node.children.length && children.every((child, i) => child === node.children[i]);
    return [isWhole ? node : { ...node, children, isPartial: true }];
  };
  return { ...folder, children: folder.children.flatMap(keep) };
}

/**
 * The files and folders that a command on the rows applies to. A folder whose content is partly hidden stands for its
 * shown files only. Entries inside a listed folder aren't listed again.
 */
export function meantBy(rows: readonly FsTreeNode[]): FsTreeNode[] {
  const meant = (node: FsTreeNode): FsTreeNode[] =>
    node.isDir && node.isPartial ? node.children.flatMap(meant) : [node];
  const byPath = new Map(rows.flatMap(meant).map((node) => [node.relativePath, node]));
  return outermost([...byPath.keys()]).map((path) => byPath.get(path)!);
}

/** Leaves out paths inside a folder that is also in the list, since a command on the folder includes them. */
export function outermost(paths: readonly string[]): string[] {
  const all = new Set(paths);
  const liesInAnother = (path: string): boolean => path !== '' && (all.has(path) || liesInAnother(parentPathOf(path)));
  return [...all].filter((path) => !liesInAnother(parentPathOf(path)));
}

export const filterTreeByKind = (folder: FsFolder, kind: string): FsFolder => filterTree(folder, { kind });
export const filterTreeForBrowsing = (folder: FsFolder): FsFolder => filterTree(folder, {});

export const flattenFiles = (node: FsTreeNode): FsFile[] => (node.isDir ? node.children.flatMap(flattenFiles) : [node]);

export function isSameFsTree(a: FsTreeNode | null | undefined, b: FsTreeNode | null | undefined): boolean {
  if (!a || !b) return !a && !b;
  if (a.path !== b.path) return false;
  if (!a.isDir && !b.isDir) return a.size === b.size && a.mtimeMs === b.mtimeMs && a.mediaKind === b.mediaKind;
  if (!a.isDir || !b.isDir || a.children.length !== b.children.length) return false;
  return a.children.every((child, index) => isSameFsTree(child, b.children[index]));
}

/** Whether a path names an entry or something inside it. */
export const isWithin = (path: string, entry: string): boolean => `${nameKey(path)}/`.startsWith(`${nameKey(entry)}/`);

/** Whether the folder holds another entry with the same `nameKey`, such as one that differs only in letter case. */
export function hasNamesake(folder: FsFolder, relativePath: string): boolean {
  return folder.children.some((child) => {
    if (!isWithin(relativePath, child.relativePath)) return false;
    const isMeant = nameKey(child.relativePath) === nameKey(relativePath);
    return isMeant ? child.relativePath !== relativePath : child.isDir && hasNamesake(child, relativePath);
  });
}

/** The path of the parent folder. Empty for an entry directly in the project folder. */
export const parentPathOf = (relativePath: string): string =>
  relativePath.slice(0, Math.max(0, relativePath.lastIndexOf('/')));

export const normalizeSlashes = (path: string): string =>
  path
    .replaceAll('\\', '/')
    .replace(/\/+$/, '')
    .replace(/^[A-Z](?=:)/, (drive) => drive.toLowerCase());

export function subtreeAt(folder: FsFolder, relativePath: string): FsFolder | undefined {
  const wanted = normalizeSlashes(relativePath);
  if (!wanted || normalizeSlashes(folder.relativePath) === wanted) return folder;
  for (const child of folder.children) {
    const found = child.isDir && subtreeAt(child, wanted);
    if (found) return found;
  }
  return undefined;
}

// A picker scoped to one folder stores paths relative to that folder.

const scopePrefix = (scopeDir: string | undefined): string => (scopeDir ? `${normalizeSlashes(scopeDir)}/` : '');

export function scopedAssetValue(workRelative: string, scopeDir: string | undefined): string {
  const prefix = scopePrefix(scopeDir);
  return workRelative.startsWith(prefix) ? workRelative.slice(prefix.length) : workRelative;
}

export function workRelativeAssetValue(scoped: string, scopeDir: string | undefined): string {
  const prefix = scopePrefix(scopeDir);
  return !scoped || scoped.startsWith(prefix) ? scoped : prefix + scoped;
}

/** Adds the files that aren't downloaded yet, after those on the disk. */
export function mergeCloudPendingNodes(
  tree: FsFolder,
  projectRoot: string,
  pending: ReadonlyMap<string, { size: number }>,
): FsFolder {
  const present = new Set(flattenFiles(tree).map(({ relativePath }) => relativePath));
  let merged = tree;
  for (const [relativePath, { size }] of pending) {
    const segments = relativePath.split('/').filter(Boolean);
    const name = segments.pop();
    if (!name || present.has(relativePath)) continue;
    const path = `${projectRoot}/${relativePath}`;
    merged = addFile(merged, segments, projectRoot, {
      name,
      path,
      relativePath,
      isDir: false,
      size,
      cloudPending: true,
    });
  }
  return merged;
}

function addFile(folder: FsFolder, [next, ...rest]: string[], projectRoot: string, file: FsFile): FsFolder {
  if (next === undefined) return { ...folder, children: [...folder.children, file] };
  const isNext = (child: FsTreeNode): child is FsFolder => child.isDir && child.name === next;
  const known = folder.children.find(isNext);
  if (known) {
    const grown = addFile(known, rest, projectRoot, file);
    return { ...folder, children: folder.children.map((child) => (child === known ? grown : child)) };
  }
  const relativePath = folder.relativePath ? `${folder.relativePath}/${next}` : next;
  const made: FsFolder = {
    name: next,
    path: `${projectRoot}/${relativePath}`,
    relativePath,
    isDir: true,
    children: [],
  };
  return { ...folder, children: [...folder.children, addFile(made, rest, projectRoot, file)] };
}
