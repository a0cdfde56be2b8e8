/** An open work with a project folder in memory, on which tests call operations as a model does. */
import { onTestFinished } from 'vitest';
import type { PloqSnapshot } from '#schema';
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { sanitizeRelativePath } from '#studio/state/files/projectPaths.ts';
import type { StudioFsBridge } from '#studio/state/operations/executionContext.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { loadStudioApis } from './index.ts';

type Files = Record<string, string | Uint8Array>;

function folderInMemory(files: Files): StudioFsBridge {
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
    deletePath: async (path) => [path, ...below(path)].forEach((file) => delete files[file]),
    readTree: async (path) => treeAt(sanitizeRelativePath(path)),
    listDirectory: async (path) => {
      const tree = treeAt(sanitizeRelativePath(path));
      return tree?.isDir ? tree.children.map(({ name, isDir }) => ({ name, isDirectory: isDir })) : [];
    },
  };
}

/** The work is closed again when the test ends. */
export function openTestStudio(snapshot: PloqSnapshot, files: Files = {}) {
  openDocument.open(snapshot, '/works/test');
  onTestFinished(() => openDocument.close());
  const context = createStudioExecutionContext(openDocument.work, {
    caller: { source: 'agent' },
    fs: folderInMemory(files),
  });
  const call = async <Result = Record<string, unknown>>(id: string, parameters: unknown = {}) =>
    (await (await loadStudioApis()).execute(id, parameters, context)) as Result;
  return {
    context,
    files,
    call,
    work: context.getSnapshot,
    /** "CODE message" of a call that has to fail. */
    refusal: (id: string, parameters?: unknown): Promise<string> =>
      call(id, parameters).then(
        () => 'succeeded',
        ({ errorCode, message }: { errorCode: string; message: string }) => `${errorCode} ${message}`,
      ),
  };
}
