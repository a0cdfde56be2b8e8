// Downloads a cloud draft's media into its folder. After an interruption, the next call goes on where this one stopped.
import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { LocalizeRequest, LocalizeResult } from '../bridge/templateRecords.ts';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { errorCode } from '../project/strictWrite.ts';
import { moveIfFree, writeWhole } from '../project/wholeFiles.ts';
import { type RemoteAsset, runConcurrent, type TemplateSource } from './fetching.ts';
import { markerSaver, readMarker } from './marker.ts';
import { type OnProgress, ProgressReport } from './progress.ts';
import { resolveTemplateTarget } from './safePaths.ts';
import { messageOf } from '../unknownValues.ts';

export async function localizeDraft(
  source: TemplateSource,
  { projectRoot, onlyPaths, requestId }: LocalizeRequest,
  cancel: AbortController,
  progress: OnProgress,
): Promise<LocalizeResult> {
  const marker = await readMarker(projectRoot);
  const saveMarker = markerSaver(projectRoot, marker);
  const wanted = onlyPaths && new Set(onlyPaths);
  const entries = Object.entries(marker.assets);
  const pending = entries.filter(([path, { downloaded }]) => !downloaded && (wanted?.has(path) ?? true));
  const report = new ProgressReport(progress, marker.templateId, requestId);
  report.totalBytes = pending.reduce((sum, [, { size }]) => sum + size, 0);

  const failures: LocalizeResult['failures'] = [];
  await runConcurrent(pending, cancel, async ([path, asset]) => {
    try {
      await report.follow(path, asset.size, async (onBytes) => {
        const target = await resolveTemplateTarget(projectRoot, path);
        if (!(await liesThere(asset, target, path))) {
          await writeWhole(
            dirname(target),
            (file) => source.downloadAsset(asset, file, cancel.signal, onBytes),
            (whole) => {
              if (!moveIfFree(whole, target)) throw nameTaken(path);
            },
          );
        }
        asset.downloaded = true;
        await saveMarker();
      });
    } catch (error) {
      asset.downloaded = false;
      if (cancel.signal.aborted) throw error;
      failures.push({ path, error: messageOf(error) });
    }
  });
  const states = entries.map(([path, { downloadUrl, downloaded }]) => [path, { downloadUrl, downloaded }] as const);
  return { assets: Object.fromEntries(states), failures };
}

/** Whether an earlier run has downloaded the file already. Throws if the author has another file of that name. */
async function liesThere({ size, sha256 }: RemoteAsset, target: string, path: string): Promise<boolean> {
  const found = await lstat(target).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
  if (!found) return false;
  if (found.isFile() && found.size === size && (await computeFileSha256(target)) === sha256) return true;
  throw nameTaken(path);
}

const nameTaken = (path: string): Error => new Error(`已有内容不同的同名文件，请移走后重试: ${path}`);
