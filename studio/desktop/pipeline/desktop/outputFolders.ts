// "build/desktop" holds one application's folder, the newest, and the installers.
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { readEntries } from '../../project/folderEntries.ts';
import { copyNumber, pathExists } from '../../project/projectFs.ts';
import { renameWithRetries } from '../../project/strictWrite.ts';
import { dirSize } from '../shippedFiles.ts';
import { HOST_MANIFEST } from './host.ts';

const LAST_NUMBER = 98;
const UNFINISHED = /^\.(?:staging|nsis)-\d+/;

/** Answers where the folder went: beside the old one, when that is being played and cannot be moved. */
export async function publishOutputDir(staging: string, final: string): Promise<string> {
  // Moved aside rather than removed, so that nothing half removed ever bears the name.
  const aside = `${staging}-old`;
  const wasMoved = await renameWithRetries(final, aside).then(
    () => true,
    () => false,
  );
  let target = final;
  for (let number = 2; await pathExists(target); number++) {
    if (number > LAST_NUMBER) throw new Error(`产物名冲突过多，请先清理：${dirname(final)}`);
    target = final + copyNumber(number);
  }
  try {
    await renameWithRetries(staging, target);
  } catch (error) {
    if (wasMoved) await renameWithRetries(aside, final);
    throw error;
  }
  return target;
}

/** Deletes only what packagings have made: what they left unfinished, and applications with the host's mark. */
export async function cleanupOutputDirs(root: string, kept: string) {
  const result = { removed: 0, failed: 0, freedBytes: 0 };
  for (const entry of await readEntries(root)) {
    const folder = join(root, entry.name);
    if (!entry.isDirectory() || folder.normalize() === kept.normalize()) continue;
    if (!UNFINISHED.test(entry.name) && !(await pathExists(join(folder, HOST_MANIFEST)))) continue;
    try {
      const bytes = await dirSize(folder);
      await rm(folder, { recursive: true });
      result.removed++;
      result.freedBytes += bytes;
    } catch {
      result.failed++;
    }
  }
  return result;
}
