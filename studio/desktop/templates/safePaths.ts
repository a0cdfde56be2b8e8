// Checks paths of template files, so that no link leads a read or write out of the project.
import { lstat, mkdir, readFile } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { isPathInsideRoot, realPath } from '../project/projectFs.ts';
import { PROJECT_META_FILE, SYSTEM_DIR } from '../project/projectMeta.ts';
import { errorCode } from '../project/strictWrite.ts';
import { isCountUpTo } from './rules.ts';
import { isRecord } from '../unknownValues.ts';

const MAX_META_BYTES = 65_536;

/** Returns the path of a file to read. `root` must be a real path, as for `resolveTemplateTarget`. */
export async function resolveTemplateSource(root: string, path: string): Promise<string> {
  const names = path.split('/');
  let walked = root;
  for (const [index, name] of names.entries()) {
    walked = join(walked, name);
    await assertPlain(root, walked, index < names.length - 1);
  }
  return walked;
}

/** Returns the path of a file to write, and creates its folders. */
export async function resolveTemplateTarget(root: string, path: string): Promise<string> {
  let walked = root;
  for (const name of path.split('/').slice(0, -1)) {
    walked = join(walked, name);
    await mkdir(walked).catch((error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error;
    });
    await assertPlain(root, walked, true);
  }
  return join(root, path);
}

async function assertPlain(root: string, path: string, isFolder: boolean): Promise<void> {
  const entry = await lstat(path);
  if (entry.isSymbolicLink() || (isFolder && !entry.isDirectory())) {
    throw new Error('模板素材不允许符号链接或非目录中间路径');
  }
  if (!isPathInsideRoot(root, await realPath(path))) throw new Error('模板文件越出工程根目录');
}

/** Returns the real path of the project that a window has open and wants to submit. */
export async function validateTemplateProjectRoot(root: unknown, openedRoot: string | null): Promise<string> {
  if (typeof root !== 'string' || !isAbsolute(root) || !openedRoot || resolve(root) !== resolve(openedRoot)) {
    throw new Error('只能投稿当前窗口已经打开的 Studio 工程');
  }
  if ((await lstat(resolve(root))).isSymbolicLink()) throw new Error('工程根目录不能是符号链接');
  const canonical = await realPath(root);
  if (!(await lstat(canonical)).isDirectory()) throw new Error('工程根目录不是文件夹');

  const metaFile = await resolveTemplateSource(canonical, `${SYSTEM_DIR}/${PROJECT_META_FILE}`);
  const entry = await lstat(metaFile);
  if (!entry.isFile() || !isCountUpTo(entry.size, MAX_META_BYTES)) throw new Error('Studio 工程配置大小不合法');
  const meta: unknown = JSON.parse(await readFile(metaFile, 'utf8'));
  const { bundleId, title, importedAt, schemaVersion } = isRecord(meta) ? meta : {};
  const isNamed = typeof bundleId === 'string' && bundleId.trim() !== '' && typeof title === 'string';
  if (!isNamed || !Number.isFinite(importedAt) || !isCountUpTo(schemaVersion)) {
    throw new Error('不是合法 Studio 工程 (.HV/project.json)');
  }
  return canonical;
}
