/** Lists the rows of the file tree, without the content of closed folders. */
import { type FsFolder, type FsTreeNode, parentPathOf } from '../fsTree.ts';
import type { OpenFolders } from './useLocalTreeExpanded.ts';

export interface TreeRow {
  /** Null for the row in which a new folder is being named. */
  node: FsTreeNode | null;
  depth: number;
}

/** `draftParent` is the folder in which a new one is being named. */
export function openRows(tree: FsFolder, open: OpenFolders, draftParent: string | null): TreeRow[] {
  const rows: TreeRow[] = [];
  const list = (folder: FsFolder, depth: number) => {
    if (folder.relativePath === draftParent) rows.push({ node: null, depth });
    for (const node of folder.children) {
      rows.push({ node, depth });
      if (node.isDir && open.has(node.relativePath)) list(node, depth + 1);
    }
  };
  list(tree, 0);
  return rows;
}

export function selectedNodes(selected: ReadonlySet<string>, shown: readonly FsTreeNode[]): FsTreeNode[] {
  const byPath = new Map(shown.map((node) => [node.relativePath, node]));
  return [...selected].flatMap((path) => byPath.get(path) ?? []);
}

/** The folder into which a drop or paste on a row goes. It is the project folder if no row was hit. */
export function targetFolderOf(node: FsTreeNode | null | undefined): string {
  if (!node) return '';
  return node.isDir ? node.relativePath : parentPathOf(node.relativePath);
}
