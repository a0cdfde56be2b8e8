import type { FileHandle } from 'node:fs/promises';
import fs from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** Temporary errors: a virus scanner or an indexer uses the file for a moment, or too many files are open. */
const RETRYABLE_FS_ERROR_CODES = new Set(['EPERM', 'EBUSY', 'EACCES', 'EAGAIN', 'EMFILE', 'ENFILE']);
const WRITE_RETRY_DELAYS_MS = [50, 200, 600];
/** For deletions: players and virus scanners hold on to media for a while. */
export const PATIENTLY = { maxRetries: 10, retryDelay: 200 };
/** Node's usual number of threads for file work. */
const WRITES_AT_ONCE = 4;

export const errorCode = (error: unknown): string | undefined => (error as NodeJS.ErrnoException | null)?.code;

/** Creates a folder and its parents. On a read-only disk, only a plain `mkdir` reports the true error. */
export async function makeFolder(path: string): Promise<void> {
  try {
    await fs.mkdir(path, { recursive: true });
  } catch (error) {
    const refused = (error as NodeJS.ErrnoException).path;
    if (errorCode(error) !== 'ENOENT' || !refused) throw error;
    await fs.mkdir(refused);
    await fs.mkdir(path, { recursive: true });
  }
}

/** Writes so that the target never holds only a part of the content, not even after a power cut. */
export const writeFileAtomicStrict = (targetPath: string, content: string | Uint8Array): Promise<void> =>
  withRetries(() => writeFileAtomicStrictOnce(targetPath, content));

/** Writes a file and flushes it. A crash may leave half of it, so it is for files that aren't in their place yet. */
export const writeFileFlushed = (path: string, content: string | Uint8Array): Promise<void> =>
  withRetries(() => writeFileFlushedOnce(path, content));

/** Moves a finished file into place, also over an older one. */
export const moveFileAtomicStrict = (from: string, targetPath: string): Promise<void> =>
  withRetries(() => replaceFile(from, targetPath));

export async function withRetries<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  for (const delay of WRITE_RETRY_DELAYS_MS) {
    try {
      return await work();
    } catch (error) {
      if (!RETRYABLE_FS_ERROR_CODES.has(errorCode(error) ?? '')) throw error;
      await sleep(delay);
    }
  }
  return work();
}

export const renameWithRetries = (from: string, to: string): Promise<void> => withRetries(() => fs.rename(from, to));

/** Writes a secret: nobody but the user may read the file, from its first byte on. */
export async function writePrivateFile(path: string, text: string): Promise<void> {
  await makeFolder(dirname(path));
  const unfinished = `${path}.${process.pid}.${Date.now()}.tmp`;
  try {
    await fs.writeFile(unfinished, text, { mode: 0o600 });
    await renameWithRetries(unfinished, path);
  } catch (error) {
    await fs.rm(unfinished, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function writeFileAtomicStrictOnce(targetPath: string, content: string | Uint8Array): Promise<void> {
  const random = Math.random().toString(36).slice(2, 8);
  const temporary = `${targetPath}.tmp-${process.pid}-${Date.now()}-${random}`;
  try {
    await writeFileFlushedOnce(temporary, content);
    await replaceFile(temporary, targetPath);
  } catch (error) {
    await fs.rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function writeFileFlushedOnce(path: string, content: string | Uint8Array): Promise<void> {
  const file = await openInFolder(path);
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}

async function openInFolder(path: string): Promise<FileHandle> {
  try {
    return await fs.open(path, 'w');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    await makeFolder(dirname(path));
    return fs.open(path, 'w');
  }
}

/** Replaces a file. If another program has the old file open, moves it aside first. */
async function replaceFile(from: string, targetPath: string): Promise<void> {
  try {
    await fs.rename(from, targetPath);
  } catch (refusal) {
    if (!RETRYABLE_FS_ERROR_CODES.has(errorCode(refusal) ?? '')) throw refusal;
    // Windows reports the same error if the target is a folder.
    if ((await fs.stat(targetPath).catch(() => null))?.isDirectory()) throw refusal;
    const aside = `${targetPath}.bak-${process.pid}-${Date.now()}`;
    await fs.rename(targetPath, aside).catch(() => {
      throw refusal;
    });
    try {
      await fs.rename(from, targetPath);
    } catch (error) {
      await fs.rename(aside, targetPath).catch(() => undefined);
      throw error;
    }
    // A program may still read the old file, but the new one is in place.
    await fs.rm(aside, { force: true }).catch(() => undefined);
  }
}

/** Deletes a folder that a marker declares complete: the marker first, so that no remainder ever looks complete. */
export async function dropMarkedFolder(folder: string, marker: string): Promise<void> {
  try {
    await withRetries(() => fs.unlink(join(folder, marker)));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  await fs.rm(folder, { recursive: true, force: true, maxRetries: 3 });
}

/** Works on several items at once. After a failure, no more are begun. */
export async function forAll<T>(
  items: Iterable<T>,
  work: (item: T) => Promise<unknown>,
  atOnce = WRITES_AT_ONCE,
): Promise<void> {
  const queue = [...items];
  const worker = async () => {
    for (let item = queue.shift(); item !== undefined; item = queue.shift()) {
      try {
        await work(item);
      } catch (error) {
        queue.length = 0;
        throw error;
      }
    }
  };
  const workers = await Promise.allSettled(Array.from({ length: atOnce }, worker));
  const failure = workers.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
}
