// Writes large files and folders under a temporary name, and renames them when the disk has everything. So neither a
// crash nor a power cut leaves a part that looks whole.
import { lstatSync, renameSync } from 'node:fs';
import fs from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { readEntries } from './folderEntries.ts';
import { errorCode, forAll, PATIENTLY, withRetries } from './strictWrite.ts';

/** The temporary name of a write that is under way, or that was interrupted. */
export const UNFINISHED_WRITE = /\.tmp-\d+-(\d{13})-\w+$/;
const LONGEST_WRITE_MS = 86_400_000;

let writes = 0;

export const unfinishedIn = (folder: string): string => join(folder, `.tmp-${process.pid}-${Date.now()}-${++writes}`);

/** Deletes an unfinished file or folder, or a part of one. Throws if the path contains no temporary name. */
export async function dropUnfinished(path: string): Promise<void> {
  if (
    !resolve(path)
      .split(sep)
      .some((name) => UNFINISHED_WRITE.test(name))
  )
    throw new Error(`Not unfinished: ${path}`);
  await fs.rm(path, { recursive: true, force: true, ...PATIENTLY });
}

/** Writes a file or folder whole. `fill` writes it to the given path, and `place` moves it to where it belongs. */
export async function writeWhole<Place>(
  folder: string,
  fill: (unfinished: string) => Promise<unknown>,
  place: (whole: string) => Place | Promise<Place>,
): Promise<Place> {
  await dropRemains(folder);
  const unfinished = unfinishedIn(folder);
  try {
    await fill(unfinished);
    await flush(unfinished);
    // Retries, since virus scanners lock new files for a moment.
    const placed = await withRetries(() => place(unfinished));
    // Flushes the folder too, if the drive allows it, or a power cut could lose the new name.
    await flushFile(folder).catch(() => undefined);
    return placed;
  } catch (error) {
    await dropUnfinished(unfinished).catch(() => undefined);
    throw error;
  }
}

/** Deletes interrupted writes that are over a day old. Newer ones may still be written by another computer. */
export async function dropRemains(folder: string): Promise<void> {
  const earliest = Date.now() - LONGEST_WRITE_MS;
  const names = await fs.readdir(folder).catch(() => []);
  const remains = names.filter((name) => Number(UNFINISHED_WRITE.exec(name)?.[1]) < earliest);
  await Promise.allSettled(remains.map((name) => fs.rm(join(folder, name), { recursive: true })));
}

async function flush(path: string): Promise<void> {
  if (!(await fs.stat(path)).isDirectory()) return flushFile(path);
  const entries = await readEntries(path, true);
  await forAll(
    entries.filter((entry) => entry.isFile()),
    (entry) => flushFile(join(entry.parentPath, entry.name)),
  );
}

export async function flushFile(path: string): Promise<void> {
  // A write-protected file can only be opened for reading, and Windows refuses to flush it then.
  const file = await fs.open(path, 'r+').catch(() => fs.open(path));
  try {
    await file.sync();
  } catch (error) {
    if (errorCode(error) !== 'EPERM') throw error;
  } finally {
    await file.close();
  }
}

/** Moves a file to a free name. If another program takes the name first, the next free one is found. */
export async function moveToFreeName(from: string, findFreeName: () => Promise<string>): Promise<string> {
  for (;;) {
    const target = await findFreeName();
    if (moveIfFree(from, target)) return target;
  }
}

/** Moves a file unless the name is taken. Synchronous calls, so that nothing else here takes the name in between. */
export function moveIfFree(from: string, to: string): boolean {
  if (lstatSync(to, { throwIfNoEntry: false })) return false;
  renameSync(from, to);
  return true;
}
