// "build/desktop" holds the folder of the newest application, and the installers.
import { join } from 'node:path';
import { readEntries } from '../../project/folderEntries.ts';
import {
  dropMade,
  finishReplacing,
  isFreeFor,
  isMadeFor,
  markMade,
  placeNotes,
  replaceMade,
} from '../../project/madeFiles.ts';
import { copyNumber, pathExists } from '../../project/projectFs.ts';
import { dropRemains } from '../../project/wholeFiles.ts';
import { dirSize } from '../shippedFiles.ts';

/** Replaces the last application. If that can't be moved, or isn't this work's, the new one gets a numbered name. */
export async function publishOutputDir(staging: string, folder: string, name: string, workId: string) {
  await finishReplacing(folder);
  for (let n = 1; ; n++) {
    const given = n === 1 ? name : name + copyNumber(n);
    const outputDir = join(folder, given);
    if (!(await isFreeFor(workId, outputDir))) continue;
    const isTaken = await pathExists(outputDir);
    try {
      await markMade(staging, workId, given);
      const renamed = await replaceMade([{ staged: staging, target: outputDir }]);
      return { outputDir, notes: placeNotes(name, given, renamed) };
    } catch (error) {
      if (!isTaken) throw error;
    }
  }
}

/** Deletes earlier applications of this work, but no files that somebody has added or changed there. */
export async function cleanupOutputDirs(root: string, kept: string, workId: string) {
  const result = { removed: 0, failed: 0, freedBytes: 0 };
  await dropRemains(root);
  for (const entry of await readEntries(root)) {
    const folder = join(root, entry.name);
    if (folder.normalize() === kept.normalize() || !entry.isDirectory() || !(await isMadeFor(workId, folder))) continue;
    try {
      const bytes = await dirSize(folder);
      await dropMade(folder);
      result.removed++;
      result.freedBytes += bytes - ((await pathExists(folder)) ? await dirSize(folder) : 0);
    } catch {
      result.failed++;
    }
  }
  return result;
}
