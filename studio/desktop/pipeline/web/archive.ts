// Delivers the website as one archive, and in a folder of the author's choice also ready to run.
import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, rmdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { packFolder } from '../../archive.ts';
import { createQueues } from '../../bridge/queue.ts';
import type { WebArchive } from '../../bridge/records.ts';
import { isPathInsideRoot } from '../../project/projectFs.ts';
import { distFolder } from '../buildCache.ts';
import { checkAbort } from '../packagingJobs.ts';
import { copyFiles, listShippedFiles, safeTitle, withSlashes } from '../shippedFiles.ts';
import { assertWebExportIdle, publishWebExport } from './publish.ts';
import { validateWebExport } from './validate.ts';
import { messageOf } from '../../unknownValues.ts';

const STAGING_PREFIX = '.web-export-';
/** By output folder: whatever a run finds staged there was left by a studio that was ended. */
const deliveries = createQueues();

function deliveryOf(projectRoot: string, title: string, chosenFolder: string | undefined) {
  const output = resolve(chosenFolder ?? join(projectRoot, 'build'));
  const name = safeTitle(title.replaceAll('%', '_'), '未命名影游');
  return {
    output,
    fileName: `${name}-web.zip`,
    delivery: chosenFolder && join(output, `${name}-Web独立播放版`),
  };
}

/** Pages ask it before the films are converted, which can take an hour. */
export function assertWebZipDeliverable(projectRoot: string, title: string, chosenFolder?: string): Promise<void> {
  const { output, delivery } = deliveryOf(projectRoot, title, chosenFolder);
  return deliveries(output, async () => {
    await openOutput(output, await distFolder(projectRoot));
    // Only a try tells on all systems whether a folder takes files.
    await rmdir(await mkdtemp(join(output, '.tmp-')));
    if (delivery) await assertWebExportIdle(delivery);
  });
}

async function openOutput(output: string, distDir: string): Promise<void> {
  if (isPathInsideRoot(distDir, output)) throw new Error('Web 输出位置不能在构建 dist 目录内部。');
  await mkdir(output, { recursive: true });
}

export function packageProjectWebZip(
  projectRoot: string,
  distDir: string,
  title = '',
  chosenFolder?: string,
  signal?: AbortSignal,
): Promise<WebArchive> {
  const { output, fileName, delivery } = deliveryOf(projectRoot, title, chosenFolder);
  const zipPath = join(output, fileName);
  const token = randomUUID();
  const staging = join(output, STAGING_PREFIX + token);
  const stagedZip = `${staging}.zip`;
  const replacement = (staged: string, target: string) => ({ staged, target, backup: `${target}.backup-${token}` });

  const deliver = async (): Promise<WebArchive> => {
    if (delivery) await assertWebExportIdle(delivery);
    await validateWebExport(distDir);
    const files = await listShippedFiles(distDir, 'web');
    // Archive and folder are written side by side. When one fails, the other is waited for, so that neither still
    // writes.
    const writes = await Promise.allSettled([
      packFolder(distDir, stagedZip, signal, files),
      delivery && copyFiles(distDir, files, staging, signal),
    ]);
    checkAbort(signal);
    for (const write of writes) if (write.status === 'rejected') throw write.reason;
    const { size } = await stat(stagedZip);
    // The author may have started the delivered website in the meantime.
    if (delivery) await assertWebExportIdle(delivery);
    checkAbort(signal);
    await publishWebExport([...(delivery ? [replacement(staging, delivery)] : []), replacement(stagedZip, zipPath)]);
    const folder = delivery && withSlashes(delivery);
    return { success: true, zipPath: withSlashes(zipPath), fileName, sizeBytes: size, ...(folder && { folder }) };
  };

  return deliveries(output, async () => {
    await openOutput(output, distDir);
    await removeStaged(output);
    const [outcome] = await Promise.allSettled([deliver()]);
    const errors = await removeStaged(output);
    const failures: unknown[] = outcome.status === 'rejected' ? [outcome.reason] : [];
    if (errors.length > 0) {
      const reason = messageOf(failures[0] ?? 'Web 导出临时文件清理失败');
      throw new AggregateError([...failures, ...errors], `${reason}；临时文件未能完全清理：${staging}, ${stagedZip}`);
    }
    if (outcome.status === 'rejected') throw outcome.reason;
    return outcome.value;
  });
}

/** Answers why some could not be removed. */
async function removeStaged(output: string): Promise<unknown[]> {
  const staged = (await readdir(output)).filter((name) => name.startsWith(STAGING_PREFIX));
  const removals = await Promise.allSettled(staged.map((name) => rm(join(output, name), { recursive: true })));
  return removals.flatMap((removal): unknown[] => (removal.status === 'rejected' ? [removal.reason] : []));
}
