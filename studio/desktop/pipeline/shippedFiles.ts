// Chooses the files of `build/dist` for an export: earlier exports have left files too. Also copies and names them.
import { constants } from 'node:fs';
import { copyFile, mkdir, stat } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { sanitizeItemName } from '../bridge/itemNames.ts';
import { readEntries } from '../project/folderEntries.ts';
import { isPathInsideRoot, nullWhenMissing, readJsonRecord, realPath } from '../project/projectFs.ts';
import { SYSTEM_DIR } from '../project/projectMeta.ts';
import { forAll } from '../project/strictWrite.ts';
import { checkAbort } from './packagingJobs.ts';

export const COMMON_FILES = [
  'start-web.bat',
  '双击启动(Windows).bat',
  'nginx.conf',
  'Dockerfile',
  'docker-compose.yml',
  'README_WEB_DEPLOY.md',
];
export const MAC_FILES = ['start-web.sh', '双击启动(Mac).command'];
export const WINDOWS_LAUNCHER = 'Vantoro Web Launcher.exe';
export const MAC_LAUNCHER = 'Vantoro Web Launcher.app';
const WEBSITE_ONLY = new Set([...COMMON_FILES, ...MAC_FILES, WINDOWS_LAUNCHER, MAC_LAUNCHER]);
/** Each copy blocks one of Node's threads for file work, by default four. An archive written meanwhile needs two. */
const COPIES_AT_ONCE = 2;

/** All files of a folder: sorted paths with "/". Links are left out, and a missing folder has no files. */
export async function collectFiles(folder: string): Promise<string[]> {
  const files = ((await readEntries(folder, true).catch(nullWhenMissing)) ?? []).filter((entry) => entry.isFile());
  return files.map(({ parentPath, name }) => relative(folder, join(parentPath, name)).replaceAll(sep, '/')).toSorted();
}

export async function listShippedFiles(distDir: string, target: 'web' | 'android' | 'desktop'): Promise<string[]> {
  const index = Object.values((await readJsonRecord(join(distDir, 'index.json'))) ?? {});
  const media = new Set(index.map((entry) => `assets/${(entry as { fileName?: string } | null)?.fileName}`));
  const splash = await readJsonRecord(join(distDir, 'boot-splash.json'));
  return (await collectFiles(distDir)).filter((path) => {
    if (/^assets\/[0-9a-f]{64}(?:\.|$)/.test(path)) return media.has(path);
    // Hidden files of the build, and what an interrupted write has left.
    if (/(?:^|\/)\.|\.(?:tmp|bak)-\d+-/.test(path)) return false;
    // Left by older studios, with the author's billing key.
    if (path === 'app-config.json') return false;
    if (path === 'splash-custom.png') return splash?.customImage === path;
    return target === 'web' || !WEBSITE_ONLY.has(path.split('/')[0]!);
  });
}

export async function copyFiles(from: string, paths: string[], to: string, signal?: AbortSignal): Promise<void> {
  for (const folder of new Set(['.', ...paths.map(dirname)])) await mkdir(join(to, folder), { recursive: true });
  const copy = (path: string) => {
    checkAbort(signal);
    return copyFile(join(from, path), join(to, path), constants.COPYFILE_FICLONE);
  };
  await forAll(paths, copy, COPIES_AT_ONCE);
}

export async function sizeOfFiles(folder: string, paths: string[]): Promise<number> {
  const states = await Promise.all(paths.map((path) => stat(join(folder, path))));
  return states.reduce((sum, { size }) => sum + size, 0);
}

export const dirSize = async (folder: string): Promise<number> => sizeOfFiles(folder, await collectFiles(folder));

export const megabytes = (bytes: number, decimals = 1): string => (bytes / 1024 / 1024).toFixed(decimals);

export const withSlashes = (path: string): string => path.replaceAll('\\', '/');

/** Makes a valid file name from the first name that allows one. Names may come from somebody else's project. */
export function safeFileName(...names: string[]): string {
  return names.map((name) => sanitizeItemName(name, '_')).find(Boolean) ?? '';
}

/** Cuts a work's title, since systems allow only 255 bytes in a file name. */
export const safeTitle = (...names: string[]): string =>
  sanitizeItemName(/^.{0,60}/su.exec(safeFileName(...names))![0]);

/** Whether a file may go into an export. Settings and stories can name any path, also one of keys or private files. */
export async function isShippableSource(projectRoot: string, path: string): Promise<boolean> {
  const [root, file] = await Promise.all([realPath(projectRoot), realPath(path)]);
  return isPathInsideRoot(root, file) && relative(root, file).split(sep)[0]!.toUpperCase() !== SYSTEM_DIR;
}
