import fs from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** Virus scanners, indexers and full file tables let go after a moment. */
const RETRYABLE_FS_ERROR_CODES = new Set(['EPERM', 'EBUSY', 'EACCES', 'EAGAIN', 'EMFILE', 'ENFILE']);
const WRITE_RETRY_DELAYS_MS = [50, 200, 600];
/** The system has no more threads for file work than this. */
const WRITES_AT_ONCE = 4;

export const errorCode = (error: unknown): string | undefined => (error as NodeJS.ErrnoException | null)?.code;

/** Writes so that the target holds either the old or the new content whole, also after a power cut. */
export const writeFileAtomicStrict = (targetPath: string, content: string | Uint8Array): Promise<void> =>
  placeFile(targetPath, (temporary) => writeFlushed(temporary, content));

/** The same with the content of a flushed file that nobody changes any more: the two share it instead of copying. */
export const linkFileAtomicStrict = (targetPath: string, source: string): Promise<void> =>
  placeFile(targetPath, async (temporary) => {
    try {
      await fs.link(source, temporary);
    } catch {
      // Memory sticks and some network drives know no links.
      await writeFlushed(temporary, await fs.readFile(source));
    }
  });

async function placeFile(targetPath: string, fill: (temporary: string) => Promise<void>): Promise<void> {
  for (const delay of WRITE_RETRY_DELAYS_MS) {
    try {
      return await placeFileOnce(targetPath, fill);
    } catch (error) {
      if (!RETRYABLE_FS_ERROR_CODES.has(errorCode(error) ?? '')) throw error;
      await sleep(delay);
    }
  }
  await placeFileOnce(targetPath, fill);
}

async function placeFileOnce(targetPath: string, fill: (temporary: string) => Promise<void>): Promise<void> {
  const stamp = `${process.pid}-${Date.now()}`;
  const temporary = `${targetPath}.tmp-${stamp}-${Math.random().toString(36).slice(2, 8)}`;
  try {
    await fill(temporary).catch(async (error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
      await fs.mkdir(dirname(targetPath), { recursive: true });
      await fill(temporary);
    });
    await replaceFile(temporary, targetPath, `${targetPath}.bak-${stamp}`);
  } finally {
    // After a failure, and after a rename between two names of one file, which does nothing.
    await fs.unlink(temporary).catch(() => undefined);
  }
}

async function writeFlushed(path: string, content: string | Uint8Array): Promise<void> {
  const file = await fs.open(path, 'wx');
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Some systems refuse to replace a file that another program reads, but let it be moved aside. */
async function replaceFile(from: string, targetPath: string, aside: string): Promise<void> {
  try {
    await fs.rename(from, targetPath);
  } catch (refusal) {
    if (!RETRYABLE_FS_ERROR_CODES.has(errorCode(refusal) ?? '')) throw refusal;
    await fs.rename(targetPath, aside).catch(() => {
      throw refusal;
    });
    try {
      await fs.rename(from, targetPath);
    } catch (error) {
      await fs.rename(aside, targetPath).catch(() => undefined);
      throw error;
    }
    await fs.rm(aside, { force: true });
  }
}

/** Deletes a folder whose marker says that it is complete: the marker first, so that no remainder ever looks complete. */
export async function dropMarkedFolder(folder: string, marker: string): Promise<void> {
  await fs.rm(join(folder, marker), { force: true });
  await fs.rm(folder, { recursive: true, force: true });
}

/** Works on several items at once, since flushes that overlap share one wait for the disk. Nothing runs on after a failure. */
export async function forAll<T>(items: Iterable<T>, work: (item: T) => Promise<unknown>): Promise<void> {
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
  const workers = await Promise.allSettled(Array.from({ length: WRITES_AT_ONCE }, worker));
  const failure = workers.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
}
