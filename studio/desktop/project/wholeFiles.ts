// What takes long to write, as a film or a folder of them, grows under a name that the views leave out, and gets its own
// when the disk has all of it: neither a kill nor a power cut leaves a part that looks whole.
import { lstatSync, renameSync } from 'node:fs';
import fs from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { readEntries } from './folderEntries.ts';
import { errorCode, forAll, PATIENTLY, withRetries } from './strictWrite.ts';

/** The name of a write that is under way, or that a kill cut short. */
export const UNFINISHED_WRITE = /\.tmp-\d+-(\d{13})-\w+$/;
const LONGEST_WRITE_MS = 86_400_000;

let writes = 0;

export const unfinishedIn = (folder: string): string => join(folder, `.tmp-${process.pid}-${Date.now()}-${++writes}`);

/** For a write of this studio that won't be finished, or a part of one. Its name proves that it is one. */
export async function dropUnfinished(path: string): Promise<void> {
  if (
    !resolve(path)
      .split(sep)
      .some((name) => UNFINISHED_WRITE.test(name))
  )
    throw new Error(`Not unfinished: ${path}`);
  await fs.rm(path, { recursive: true, force: true, ...PATIENTLY });
}

/** `fill` writes the file or folder at the path that it is given, and `place` moves it from there to where it belongs. */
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
    // Virus scanners hold on to what is new.
    const placed = await withRetries(() => place(unfinished));
    // Its name too, for the original may be deleted next. Windows opens no folders.
    await flushFile(folder).catch(() => undefined);
    return placed;
  } catch (error) {
    await dropUnfinished(unfinished).catch(() => undefined);
    throw error;
  }
}

/** What is younger may be the work of another computer that has the folder too. */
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
  // A write-protected file can only be opened for reading, in which state Windows refuses to flush it.
  const file = await fs.open(path, 'r+').catch(() => fs.open(path));
  try {
    await file.sync();
  } catch (error) {
    if (errorCode(error) !== 'EPERM') throw error;
  } finally {
    await file.close();
  }
}

/** Another program may take a free name before the file has it. */
export async function moveToFreeName(from: string, findFreeName: () => Promise<string>): Promise<string> {
  for (;;) {
    const target = await findFreeName();
    if (moveIfFree(from, target)) return target;
  }
}

/** In one step, so that nothing else takes the name between the look and the move. */
export function moveIfFree(from: string, to: string): boolean {
  if (lstatSync(to, { throwIfNoEntry: false })) return false;
  renameSync(from, to);
  return true;
}
