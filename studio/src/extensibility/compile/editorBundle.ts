/** Joins the source files of an editor extension into the one module that the studio activates. */
import type { Loader } from 'esbuild-wasm';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { normalizeRuntimePath } from '#studio/state/files/runtimeManifest.ts';
import { bundle, findModule, type ModuleSource, readingOnce, type SourceReader } from './bundler.ts';
import { dirname, isRelativeImport } from './modulePaths.ts';

const CANDIDATE_EXTENSIONS = ['', '.tsx', '.ts', '.jsx', '.js'];

const loaderForFileName = (fileName: string): Loader | undefined =>
  (['tsx', 'jsx', 'ts'] as const).find((loader) => fileName.endsWith(`.${loader}`));

function normalizeRelativePath(path: string): string {
  const kept: string[] = [];
  for (const part of path.split('/').filter((other) => other !== '' && other !== '.')) {
    if (part !== '..') kept.push(part);
    else if (kept.pop() === undefined) throw new Error(`不能用 "../" 引用扩展目录之外的文件："${path}"`);
  }
  // This also refuses backslashes, which could lead out of the folder on Windows.
  return normalizeRuntimePath(kept.join('/'));
}

function virtualExtensionFsPlugin(read: SourceReader): ModuleSource {
  return {
    name: 'virtual-extension-fs',
    namespace: 'ext-fs',
    // Resolves to the file that is found, so that "./a" and "./a.ts" are one module with one state.
    async resolve(specifier, importer) {
      if (importer !== undefined && !isRelativeImport(specifier)) {
        const rule = '多文件扩展只能用 "./" 或 "../" 相对路径引用同一扩展目录下的其它源文件';
        throw new Error(`${rule}，不能导入 npm 包或绝对模块："${specifier}"`);
      }
      const path =
        importer === undefined
          ? normalizeRuntimePath(specifier)
          : normalizeRelativePath(`${dirname(importer)}/${specifier}`);
      const found = await findModule(path, CANDIDATE_EXTENSIONS, read);
      if (found) return found.path;
      const tried = CANDIDATE_EXTENSIONS.filter(Boolean).map((suffix) => path + suffix);
      throw new Error(`找不到扩展源文件："${path}"（尝试过：${tried.join('、')}）`);
    },
    load: async (path) => ({ contents: (await read(path))!, loader: loaderForFileName(path) ?? 'js' }),
  };
}

/** Bundles the entry and its imports. JSX uses `h` and `Fragment`, which its file has to define. */
export async function bundleExtensionEntry(entryFileName: string, read: SourceReader): Promise<string> {
  const modules = virtualExtensionFsPlugin(readingOnce(read));
  const { text } = await bundle(entryFileName, modules, { format: 'esm', jsxFactory: 'h', jsxFragment: 'Fragment' });
  return text;
}

export const bundleInstalledExtension = (extensionId: string, entryFileName: string): Promise<string> =>
  bundleExtensionEntry(
    entryFileName,
    async (path) => (await globalThis.vantoroDesktop?.extensions.readFile(extensionId, path)) ?? null,
  );

export function bundleDevExtension(item: { folderPath: string; manifest: { main?: string } }): Promise<string> {
  const read: SourceReader = (path) => getProjectBridge().readTextFileIfExists(`${item.folderPath}/${path}`);
  return bundleExtensionEntry(item.manifest.main ?? 'index.tsx', read);
}
