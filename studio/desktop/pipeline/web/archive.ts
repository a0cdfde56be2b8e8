// Delivers the website as one archive. A folder that the author has chosen also gets the website itself, ready to run.
import { mkdir, mkdtemp, rmdir, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { packFolder } from '../../archive.ts';
import { createQueues } from '../../bridge/queue.ts';
import type { WebArchive } from '../../bridge/records.ts';
import {
  archiveMark,
  finishReplacing,
  isFreeFor,
  isOlderExport,
  markMade,
  placeNotes,
  replaceMade,
} from '../../project/madeFiles.ts';
import { copyNumber, isPathInsideRoot } from '../../project/projectFs.ts';
import { readMain, workIdIn } from '../../project/storyFiles.ts';
import { dropRemains, dropUnfinished, unfinishedIn } from '../../project/wholeFiles.ts';
import { distFolder } from '../buildCache.ts';
import { checkAbort } from '../packagingJobs.ts';
import { copyFiles, listShippedFiles, safeTitle, withSlashes } from '../shippedFiles.ts';
import { assertWebExportIdle } from './publish.ts';
import { validateWebExport } from './validate.ts';

/** One delivery at a time for each output folder. */
const deliveries = createQueues();

const outputOf = (projectRoot: string, chosenFolder: string | undefined): string =>
  resolve(chosenFolder ?? join(projectRoot, 'build'));

/** Finds paths for archive and website. In a chosen folder, they are free or hold this work's last export. */
async function openDelivery(projectRoot: string, distDir: string, title: string, chosenFolder: string | undefined) {
  const output = outputOf(projectRoot, chosenFolder);
  if (isPathInsideRoot(distDir, output)) throw new Error('Web 输出位置不能在构建 dist 目录内部。');
  await mkdir(output, { recursive: true });
  await finishReplacing(output);
  const workId = workIdIn(await readMain(projectRoot)) ?? '';
  const name = safeTitle(title.replaceAll('%', '_'), '未命名影游');
  const placesOf = (n: number) => {
    const given = n === 1 ? name : name + copyNumber(n);
    return { given, zipPath: join(output, `${given}-web.zip`), delivery: join(output, `${given}-Web独立播放版`) };
  };
  // An archive of an older studio isn't marked. It belongs to this work if the website beside it does.
  const isFree = async ({ zipPath, delivery }: ReturnType<typeof placesOf>) =>
    (await isFreeFor(workId, delivery)) &&
    ((await isFreeFor(workId, zipPath)) || (await isOlderExport(workId, delivery)));
  let n = 1;
  while (chosenFolder && !(await isFree(placesOf(n)))) n++;
  const { given, zipPath, delivery } = placesOf(n);
  const notesOn = (renamed: string[]) => placeNotes(name, given, renamed);
  return { workId, zipPath, delivery: chosenFolder && delivery, notesOn };
}

/** Checks that the website can be delivered, before the films are converted for an hour. */
export async function assertWebZipDeliverable(
  projectRoot: string,
  title: string,
  chosenFolder?: string,
): Promise<void> {
  const output = outputOf(projectRoot, chosenFolder);
  return deliveries(output, async () => {
    const { delivery } = await openDelivery(projectRoot, await distFolder(projectRoot), title, chosenFolder);
    // Only creating something there tells on all systems whether a folder is writable.
    await rmdir(await mkdtemp(join(output, '.tmp-')));
    if (delivery) await assertWebExportIdle(delivery);
  });
}

export async function packageProjectWebZip(
  projectRoot: string,
  distDir: string,
  title = '',
  chosenFolder?: string,
  signal?: AbortSignal,
): Promise<WebArchive> {
  const output = outputOf(projectRoot, chosenFolder);
  const [staging, stagedZip] = [unfinishedIn(output), unfinishedIn(output)];

  const deliver = async (): Promise<WebArchive> => {
    const open = () => openDelivery(projectRoot, distDir, title, chosenFolder);
    const { workId } = await open();
    await validateWebExport(distDir);
    const files = await listShippedFiles(distDir, 'web');
    // Archive and folder are written side by side. If one fails, the other is waited for before the clean-up.
    const writes = await Promise.allSettled([
      packFolder(distDir, stagedZip, signal, files, archiveMark(workId)),
      chosenFolder && copyFiles(distDir, files, staging, signal),
    ]);
    checkAbort(signal);
    for (const write of writes) if (write.status === 'rejected') throw write.reason;
    const { size } = await stat(stagedZip);
    // Meanwhile another studio may have put something there, or the author may have started the delivered website.
    const { zipPath, delivery, notesOn } = await open();
    if (delivery) {
      await markMade(staging, workId, basename(delivery));
      await assertWebExportIdle(delivery);
    }
    checkAbort(signal);
    const renamed = await replaceMade([
      ...(delivery ? [{ staged: staging, target: delivery }] : []),
      { staged: stagedZip, target: zipPath },
    ]);
    const folder = delivery && withSlashes(delivery);
    const fileName = basename(zipPath);
    return {
      success: true,
      zipPath: withSlashes(zipPath),
      fileName,
      sizeBytes: size,
      notes: notesOn(renamed),
      ...(folder && { folder }),
    };
  };

  return deliveries(output, async () => {
    await dropRemains(output);
    try {
      return await deliver();
    } finally {
      // What can't be deleted now is deleted by an export on another day.
      for (const path of [staging, stagedZip]) await dropUnfinished(path).catch(() => undefined);
    }
  });
}
