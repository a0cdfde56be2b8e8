// "build/desktop" holds one application's folder, the newest, and the installers.
import { basename, join } from 'node:path';
import { readEntries } from '../../project/folderEntries.ts';
import { dropMade, finishReplacing, isMadeFor, markMade, replaceMade } from '../../project/madeFiles.ts';
import { copyNumber, findFreePath, pathExists } from '../../project/projectFs.ts';
import { dropRemains } from '../../project/wholeFiles.ts';
import { dirSize } from '../shippedFiles.ts';

/** Answers where the application went: beside the last one, where that is being played or was made by somebody else. */
export async function publishOutputDir(staging: string, folder: string, name: string, workId: string): Promise<string> {
  const put = async (target: string) => {
    await markMade(staging, workId, basename(target));
    await replaceMade([{ staged: staging, target }]);
    return target;
  };
  await finishReplacing(folder);
  const putBeside = async () => put(await findFreePath(folder, name, true, copyNumber));
  const usual = join(folder, name);
  return (await isMadeFor(workId, usual)) ? put(usual).catch(putBeside) : putBeside();
}

/** Of the earlier applications of this work only what somebody has put beside them stays. */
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
