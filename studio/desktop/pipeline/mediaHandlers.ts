import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { dropOwn } from '../project/authorFiles.ts';
import { staysInProject } from '../project/projectFs.ts';
import type { ProjectServices } from '../project/services.ts';
import type { PageJobs } from '../pageJobs.ts';
import type { DesktopRuntime } from '../runtime/index.ts';
import { cancelActiveExport, cancelledBy } from './buildCancellation.ts';
import { findHardwareAccelerators, setMediaResources } from './ffmpegProgram.ts';
import { applyMediaPerformance } from './mediaPerformance.ts';
import {
  getProjectThumbnail,
  getVideoCoverArtifact,
  getVideoSegmentArtifact,
  isVisionFrameQuality,
  sampleVisionFrames,
} from './projectMedia.ts';
import { globalThumbnailQueue } from './thumbnailQueue.ts';
import { cancelRunningBatches, executeBatch } from './transcodeBatch.ts';

export function registerPerformanceIpc({ channels }: DesktopRuntime): void {
  channels.handle('performance:apply', (_, wanted) => {
    globalThumbnailQueue.setMaxConcurrency(applyMediaPerformance(wanted).thumbnailConcurrency);
    return { ok: true as const };
  });
}

const QUIET_AFTER_START_MS = 10_000;

/** Finds the hardware encoder before an author needs it, after a pause for the first page and work to load. */
export async function prepareMediaEngine(): Promise<void> {
  await sleep(QUIET_AFTER_START_MS, undefined, { ref: false });
  await findHardwareAccelerators();
}

/** Refuses files outside the project, which a story from elsewhere could name. */
async function ownMedium(projectRoot: string, path: string, label: string): Promise<string> {
  const source = resolve(projectRoot, path);
  if (!(await staysInProject(projectRoot, source))) throw new Error(`${label} 越出允许的作品目录`);
  return source;
}

export function registerMediaHandlers(runtime: DesktopRuntime, { guard }: ProjectServices, jobs: PageJobs): void {
  const { channels } = runtime;
  setMediaResources(runtime.app.resourcesFolder);
  channels.handle('project:probe-hardware', () => findHardwareAccelerators());

  channels.handle('project:extract-video-frame', async (_, projectRoot, videoPath, outputPath, options = {}) => {
    const root = await guard.assertWritableProjectPath(projectRoot, '截取视频封面');
    const video = await ownMedium(root, videoPath, '视频源文件');
    await guard.assertWritableProjectPath(resolve(root, outputPath), '封面输出路径');
    return getVideoCoverArtifact(root, video, outputPath, options);
  });
  channels.handle('project:slice-video-segment', (from, projectRoot, videoPath, outputPath, options, jobId) =>
    jobs.run(from, jobId, async (signal) => {
      const root = await guard.assertWritableProjectPath(projectRoot, '切分视频片段');
      const video = await ownMedium(root, videoPath, '视频源文件');
      await guard.assertWritableProjectPath(resolve(root, outputPath), '切片输出路径');
      return getVideoSegmentArtifact(root, video, options, cancelledBy(signal));
    }),
  );
  channels.handle('project:sample-vision-frames', async (_, projectRoot, videoPath, timestamps, quality = 'hd') => {
    const root = await guard.assertWritableProjectPath(projectRoot, '视频点抽帧');
    const video = await ownMedium(root, videoPath, '视频源文件');
    return sampleVisionFrames(root, video, timestamps, isVisionFrameQuality(quality) ? quality : 'hd');
  });

  channels.handle('project:transcode-batch', async (from, request) => {
    const projectRoot = await guard.assertWritableProjectPath(request.projectRoot, '转码工程');
    const sources = request.items.map(({ sourcePath }) => resolve(projectRoot, sourcePath.replaceAll('\\', '/')));
    await guard.assertWritableProjectPaths(sources, '转码源文件');
    const checkTarget = (path: string) => guard.assertWritableProjectPath(path, '转码输出文件');
    // Checks the target folder before hours of converting.
    if (request.outputMode === 'target_dir') {
      await guard.assertWritableProjectPath(resolve(projectRoot, request.targetDir ?? ''), '转码输出目录');
    }
    return executeBatch({ ...request, projectRoot }, from, checkTarget);
  });
  channels.handle('project:cancel-transcode', () => {
    cancelActiveExport();
    cancelRunningBatches();
  });

  channels.handle('project:get-or-generate-thumbnail', async (_, projectRoot, assetPath, options = {}) => {
    const root = await guard.assertWritableProjectPath(projectRoot, '缩略图缓存');
    await ownMedium(root, assetPath, '缩略图源文件');
    return getProjectThumbnail(root, assetPath, options);
  });
  channels.handle('project:cancel-thumbnails', (_, projectRoot) =>
    projectRoot ? globalThumbnailQueue.cancelByProject(projectRoot) : globalThumbnailQueue.cancelAll(),
  );
  /** Deletes the folder in which older versions kept thumbnails. */
  channels.handle('project:clear-thumbnail-cache', async (_, projectRoot) => {
    globalThumbnailQueue.cancelByProject(projectRoot);
    const root = await guard.assertWritableProjectPath(projectRoot, '清理缩略图缓存');
    return dropOwn(root, '.HV/cache/thumbnails').then(
      () => true,
      () => false,
    );
  });
}
