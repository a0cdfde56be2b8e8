// Reads files of installed extensions. These come from outside, so a read never leaves the extension's folder, follows
// no link and has a size limit.
import { lstat, open, readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { InstalledSourceEntry } from '../bridge/extensions.ts';
import { isExtensionId } from './manifest.ts';
import { realPath } from '../project/projectFs.ts';

export const EXTENSION_SOURCE_FILE_LIMIT = 8 * 1024 * 1024;
const EXTENSION_SOURCE_ENTRY_LIMIT = 4096;
const MAX_PATH_LENGTH = 1024;

/** Windows ignores dots and blanks at the end of a name, so it would read another file. */
const isRefusedSegment = (segment: string) => segment === '' || /[\\:\0]|[. ]$/.test(segment);

/**
 * Checks the text of the path first, then walks from the root through the id to the target, and
 * checks each step on disk before the next is joined. For 'a/b' the steps are id, id/a and id/a/b.
 * An empty path gives the extension's own folder.
 */
async function resolveSourcePath(root: string, id: string, path: string): Promise<string> {
  if (!isExtensionId(id)) throw new Error('非法扩展 id');
  if (typeof path !== 'string' || path.length > MAX_PATH_LENGTH) throw new Error('非法扩展相对路径');
  // Splitting '' would give one empty segment, which is refused below.
  const segments = path === '' ? [] : path.split('/');
  if (segments.some(isRefusedSegment)) throw new Error('非法扩展相对路径');

  const realRoot = await realPath(root);
  if ((await lstat(root)).isSymbolicLink()) throw new Error('扩展根目录不能是链接');
  let step = root;
  for (const segment of [id, ...segments]) {
    step = join(step, segment);
    if ((await lstat(step)).isSymbolicLink()) throw new Error('扩展源码不能包含链接');
    const within = relative(realRoot, await realPath(step));
    // `within` is '' for the root itself, starts with '..' outside it, and on Windows is an
    // absolute path with a colon when the drive differs.
    if (!within || within.split(sep)[0] === '..' || within.includes(':')) throw new Error('扩展源码越出安装目录');
  }
  return step;
}

function assertWithinLimit(size: number): void {
  if (size > EXTENSION_SOURCE_FILE_LIMIT) throw new Error('扩展源码文件超过 8 MiB');
}

/**
 * A hard link isn't a symbolic link, so only the count of names shows that the same data can also
 * be reached elsewhere.
 */
const isPlainFile = (state: { isFile(): boolean; nlink: number }) => state.isFile() && state.nlink === 1;

export async function readInstalledSourceDirectory(
  root: string,
  id: string,
  path = '',
): Promise<InstalledSourceEntry[]> {
  const names = await readdir(await resolveSourcePath(root, id, path));
  if (names.length > EXTENSION_SOURCE_ENTRY_LIMIT) throw new Error('扩展源码目录条目过多');
  const entries: InstalledSourceEntry[] = [];
  for (const name of names) {
    // Each entry goes through the whole walk again, so one link or special file rejects the
    // listing instead of being skipped.
    const state = await lstat(await resolveSourcePath(root, id, path ? `${path}/${name}` : name));
    const isDirectory = state.isDirectory();
    if (!isDirectory && !isPlainFile(state)) throw new Error('扩展源码只允许普通文件和目录');
    const size = isDirectory ? 0 : state.size;
    assertWithinLimit(size);
    entries.push({ name, isDirectory, size });
  }
  return entries.toSorted((a, b) => a.name.localeCompare(b.name));
}

export async function readInstalledSourceFile(root: string, id: string, path: string): Promise<Buffer> {
  const target = await resolveSourcePath(root, id, path);
  const seen = await lstat(target);
  if (!isPlainFile(seen)) throw new Error('扩展源码只允许普通文件');
  assertWithinLimit(seen.size);
  const file = await open(target);
  try {
    const opened = await file.stat();
    // Between `lstat` and `open` the path can come to name another file. Device and inode tell
    // whether it's still the one that was checked.
    if (opened.dev !== seen.dev || opened.ino !== seen.ino || !isPlainFile(opened)) {
      throw new Error('扩展源码读取期间已变化');
    }
    // `end` is inclusive, so this reads one byte more than allowed, which reveals a file that has grown too large.
    const bytes = await buffer(file.createReadStream({ end: EXTENSION_SOURCE_FILE_LIMIT, autoClose: false }));
    assertWithinLimit(bytes.length);
    // Walks the path once more, so the bytes aren't returned if a step has become a link
    // meanwhile.
    await resolveSourcePath(root, id, path);
    return bytes;
  } finally {
    // With `autoClose: false` the stream leaves the handle open, so it's closed here, after a
    // failure too.
    await file.close();
  }
}
