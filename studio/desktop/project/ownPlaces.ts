// The hidden folder of a work and its `build` are the studio's own. A work from elsewhere may hold links there, which would
// lead what the studio reads, keeps and clears away to private files, or to where the code of the work can read it.
import { lstat } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { readEntries } from './folderEntries.ts';
import { pathExists } from './projectFs.ts';
import { nullWhenAbsent } from './storyFiles.ts';

/** The path of a file or folder there. Neither it nor a folder on the way is a link, a device or a pipe. */
export async function ownPlace(projectRoot: string, place: string): Promise<string> {
  let path = projectRoot;
  for (const name of place.split('/')) {
    path = join(path, name);
    if (!(await isPresent(path))) break;
  }
  return join(projectRoot, place);
}

/** For a folder in which many files are read and written: there is no link in it either, as a rule at any depth. */
export async function ownFolder(projectRoot: string, place: string, recursive = true): Promise<string> {
  const folder = await ownPlace(projectRoot, place);
  const entries = await readEntries(folder, recursive).catch(nullWhenAbsent);
  const odd = entries?.filter((entry) => !entry.isFile() && !entry.isDirectory()) ?? [];
  for (const entry of odd) await isPresent(join(entry.parentPath, entry.name));
  return folder;
}

/** Answers any path that a page names, unless it leads through a link there. Elsewhere in a work authors link what they like. */
export async function refuseOwnLinks(path: string): Promise<string> {
  const own = await findOwnPlace(path);
  if (own) await ownPlace(...own);
  return path;
}

/** In `build`, where exports lie, people put things of their own; below the hidden folder, never. */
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
