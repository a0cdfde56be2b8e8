/** A project's folder in memory, for tests. */
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import { versionOf } from '../files/changeText.ts';
import { sanitizeRelativePath } from '../files/projectPaths.ts';
import type { StudioFsBridge } from './executionContext.ts';

export type Files = Record<string, string | Uint8Array>;

export function folderInMemory(files: Files): StudioFsBridge {
  const bytesAt = (path: string) => {
    const content = files[sanitizeRelativePath(path)] ?? null;
    return typeof content === 'string' ? new TextEncoder().encode(content) : content;
  };
  const textAt = async (path: string) => {
    const bytes = bytesAt(path);
    return bytes && new TextDecoder().decode(bytes);
  };
  const below = (folder: string) => Object.keys(files).filter((path) => !folder || path.startsWith(`${folder}/`));
  const treeAt = (path: string): TreeNode | null => {
    const names = { name: path.split('/').at(-1)!, path, relativePath: path };
    const content = files[path];
    if (content !== undefined) return { ...names, isDir: false, size: content.length, mtimeMs: 0 };
    const depth = path ? path.split('/').length + 1 : 1;
    const inside = new Set(below(path).map((file) => file.split('/', depth).join('/')));
    const children = [...inside].flatMap((child) => treeAt(child) ?? []);
    children.sort((a, b) => Number(b.isDir) - Number(a.isDir) || a.name.localeCompare(b.name, 'zh'));
    return children.length > 0 ? { ...names, isDir: true, children } : null;
  };
  const write = async (path: string, content: string | Uint8Array) =>
    void (files[sanitizeRelativePath(path)] = content);
  return {
    readTextFile: async (path) => (await textAt(path)) ?? Promise.reject(new Error(`ENOENT: ${path}`)),
    readTextFileIfExists: textAt,
    readBinaryFileIfExists: async (path) => bytesAt(path),
    writeTextFile: write,
    writeBinaryFile: write,
    writeTextIfUnchanged: async (path, text, madeFrom) => {
      if (versionOf(await textAt(path)) !== madeFrom) return false;
      await write(path, text);
      return true;
    },
    deletePath: async (path) => [path, ...below(path)].forEach((file) => delete files[file]),
    readTree: async (path) => treeAt(sanitizeRelativePath(path)),
    listDirectory: async (path) => {
      const tree = treeAt(sanitizeRelativePath(path));
      return tree?.isDir ? tree.children.map(({ name, isDir }) => ({ name, isDirectory: isDir })) : [];
    },
  };
}

/** A stand-in for the main process's record of the author's answers about extensions. */
export function agreementsInMemory() {
  const kept: Record<string, string> = {};
  return {
    readAgreements: async () => ({ ...kept }),
    keepAgreement: async (key: string, text: string) => void (kept[key] = text),
  };
}
