// Guards the studio's own folders in a work, `.HV` and `build`. A work from elsewhere may hold links there, which would
// let the studio read or delete private files, or write data to where the work's code can read it.
import { lstat } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { readEntries } from './folderEntries.ts';
import { pathExists } from './projectFs.ts';
import { nullWhenAbsent } from './storyFiles.ts';

/** The full path of a place in the studio's own folders. Fails if a part of it is a link, a device or a pipe. */
export async function ownPlace(projectRoot: string, place: string): Promise<string> {
  let path = projectRoot;
  for (const name of place.split('/')) {
    path = join(path, name);
    if (!(await isPresent(path))) break;
  }
  return join(projectRoot, place);
}

/** Like `ownPlace`, for a folder of many files. Also fails if the folder holds a link, by default at any depth. */
export async function ownFolder(projectRoot: string, place: string, recursive = true): Promise<string> {
  const folder = await ownPlace(projectRoot, place);
  const entries = await readEntries(folder, recursive).catch(nullWhenAbsent);
  const odd = entries?.filter((entry) => !entry.isFile() && !entry.isDirectory()) ?? [];
  for (const entry of odd) await isPresent(join(entry.parentPath, entry.name));
  return folder;
}

/** Returns the path. Fails if it leads through a link in the studio's own folders; elsewhere authors may use links. */
export async function refuseOwnLinks(path: string): Promise<string> {
  const own = await findOwnPlace(path);
  if (own) await ownPlace(...own);
  return path;
}

/** Whether the path is in `.HV` or `build`. `isHidden` leaves out `build`, where people put files of their own. */
export const isOwnPlace = async (path: string, isHidden = false): Promise<boolean> =>
  (await findOwnPlace(path))?.[1].startsWith(isHidden ? '.' : '') ?? false;

async function findOwnPlace(path: string): Promise<[projectRoot: string, place: string] | null> {
  const names = resolve(path).split(sep);
  for (const [index, name] of names.entries()) {
    if (!/^(?:\.hv|build)$/i.test(name)) continue;
    const above = names.slice(0, index).join(sep) + sep;
    const isOwn = name.startsWith('.') || (await pathExists(join(above, '.HV')));
    if (isOwn) return [above, names.slice(index).join('/')];
  }
  return null;
}

async function isPresent(path: string): Promise<boolean> {
  const state = await lstat(path).catch(nullWhenAbsent);
  if (!state || state.isFile() || state.isDirectory()) return state !== null;
  throw new Error(`作品的系统文件夹和 build 中不能有链接，请删除它，或换成它所指的文件: ${path}`);
}
