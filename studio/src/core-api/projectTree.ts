/** Lists the files of the project folder, from one reading of its tree. */
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import type { StudioFsBridge } from '#studio/state/operations/executionContext.ts';

export interface ProjectFile {
  name: string;
  /** From the project's root. */
  path: string;
  size: number;
  mtimeMs: number;
}

export const childPath = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name);

/** The folder of exports, which contain copies of the work's files. */
export const BUILD_FOLDER = 'build';

/** Lists files below `start`; its subfolders have depth 1. Skips exports, unless `start` is their folder or in it. */
export async function listProjectFiles(
  fs: StudioFsBridge,
  start: string,
  isEntered: (folder: { name: string; path: string; depth: number }) => boolean = () => true,
): Promise<ProjectFile[]> {
  const files: ProjectFile[] = [];
  const walk = (nodes: readonly TreeNode[], folder: string, depth: number) => {
    for (const node of nodes) {
      const { name } = node;
      const path = childPath(folder, name);
      // Skips Word's lock files, which exist while a document is open.
      if (!node.isDir && name.startsWith('~$')) continue;
      if (!node.isDir) files.push({ name, path, size: node.size, mtimeMs: node.mtimeMs });
      else if (path !== BUILD_FOLDER && isEntered({ name, path, depth })) walk(node.children, path, depth + 1);
    }
  };
  const tree = await fs.readTree(start);
  if (tree?.isDir) walk(tree.children, start, 1);
  return files;
}

export const linesOf = (text: string): string[] => text.split(/\r?\n/);
