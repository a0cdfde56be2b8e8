// Converts the media that an author picked, one after another, and puts the results where the author chose.
import { copyFile, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import type {
  TranscodeBatchItem,
  TranscodeBatchRequest,
  TranscodeBatchResult,
  TranscodeProgress,
} from '../bridge/records.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import { CancelSource, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import {
  transcodeBuildVideo,
  VIDEO_TRANSCODE_ALPHA_OPERATION,
  VIDEO_TRANSCODE_OPERATION,
  videoArtifactCacheOptions,
} from './buildVideo.ts';
import { compareConversion, noteConversion } from './conversions.ts';
import type { TranscodeResult } from './ffmpegJob.ts';
import { findHardwareAccelerators } from './ffmpegProgram.ts';
import { getOrCreateMediaArtifact, publishMediaArtifact, statIfExists } from './mediaArtifacts.ts';
import { resolveImageArtifactShape, transcodeAudio, transcodeImage } from './mediaJobs.ts';
import { resolveVideoTranscodeOptions } from './videoOptions.ts';
import { probeBuildVideo } from './videoStream.ts';
import { messageOf } from '../unknownValues.ts';

type Report = (progress: Pick<TranscodeProgress, 'stage' | 'percent' | 'fps' | 'speed' | 'detail'>) => void;

/** Throws if the page may not write to the path. */
type CheckTarget = (path: string) => Promise<unknown>;

interface Job {
  operation: string;
  extension: string;
  /** Part of the result's cache key, with the source's content. */
  options: object;
  run: (outputPath: string) => Promise<TranscodeResult>;
}

const runningBatches = new Set<CancelSource>();

export const cancelRunningBatches = (): void => runningBatches.forEach(({ cancel }) => cancel());

const savedPercent = (original: number, optimized: number): number =>
  original > 0 ? Math.round(((original - optimized) / original) * 100) : 0;

/** Converts one item after another. If one fails, the others go on. */
export async function executeBatch(
  request: TranscodeBatchRequest,
  sender: DesktopWindow,
  checkTarget: CheckTarget,
): Promise<TranscodeBatchResult> {
  const batch = new Batch(request, checkTarget);
  runningBatches.add(batch.cancellation);
  try {
    const { recommendedEncoder: hardwareEncoder, gpuDescription } = await findHardwareAccelerators();
    for (const [index, item] of request.items.entries()) {
      const currentFile = item.sourcePath.replaceAll('\\', '/');
      const place = { current: index + 1, total: request.items.length, currentFile, hardwareEncoder };
      await batch.take({ ...item, sourcePath: currentFile }, (progress) => {
        if (!sender.isDestroyed) sender.send('project:transcode-progress', { ...place, ...progress });
      });
    }
    const { results, failures, totalOriginalSize } = batch;
    const totalOptimizedSize = results.reduce((sum, { optimizedSize }) => sum + optimizedSize, 0);
    return {
      success: failures.length === 0,
      results,
      failures,
      totalOriginalSize,
      totalOptimizedSize,
      totalSavedPercent: savedPercent(totalOriginalSize, totalOptimizedSize),
      hardwareAccel: gpuDescription || hardwareEncoder,
    };
  } finally {
    runningBatches.delete(batch.cancellation);
  }
}

class Batch {
  readonly cancellation = new CancelSource();
  readonly results: TranscodeBatchResult['results'] = [];
  readonly failures: TranscodeBatchResult['failures'] = [];
  /** Items that failed count too. */
  totalOriginalSize = 0;
  readonly #sources: string[];

  constructor(
    private readonly request: TranscodeBatchRequest,
    private readonly checkTarget: CheckTarget,
  ) {
    this.#sources = request.items.map(({ sourcePath }) => this.#resolve(sourcePath));
  }

  async take(item: TranscodeBatchItem, report: Report): Promise<void> {
    report({ stage: 'probing', percent: 5 });
    try {
      this.results.push(await this.#convert(item, report));
      report({ stage: 'done', percent: 100 });
    } catch (error) {
      const detail = messageOf(error);
      this.failures.push({ sourcePath: item.sourcePath, error: detail });
      report({ stage: 'error', percent: 100, detail });
    }
  }

  #resolve(path: string): string {
    return resolve(this.request.projectRoot, path.replaceAll('\\', '/'));
  }

  async #convert(item: TranscodeBatchItem, report: Report): Promise<TranscodeBatchResult['results'][number]> {
    const source = this.#resolve(item.sourcePath);
    const originalSize = (await stat(source)).size;
    this.totalOriginalSize += originalSize;

    const { operation, options, extension, run } = await planJob(source, item, this.cancellation, report);
    let hitCache = true;
    const generate = (outputPath: string) => {
      if (this.cancellation.isCancelled) throw new Error(TRANSCODE_CANCELLED);
      hitCache = false;
      return run(outputPath);
    };
    const { projectRoot } = this.request;
    const artifact = await getOrCreateMediaArtifact(projectRoot, source, operation, options, extension, generate);

    const wanted = this.#targetOf(item, source, artifact.path);
    await this.checkTarget(wanted);
    await this.#refuseSource(wanted);
    report({ stage: 'copying', percent: 99 });
    const [kept, earlier] = [new Set<string>(), new Set<string>()];
    const targetPath = await publishMediaArtifact(artifact.path, wanted, async (path) => {
      const found = await compareConversion(projectRoot, source, path);
      if (found !== 'same') kept.add(path);
      if (found === 'earlier') earlier.add(path);
      return found === 'same';
    });
    // Without this note, the next conversion gets a number instead of replacing this file.
    await noteConversion(projectRoot, source, targetPath).catch((error: unknown) =>
      console.warn('[TranscodeEngine] 转码记录未能保存:', error),
    );

    const optimizedSize = (await stat(targetPath)).size;
    const { durationMs, usedEncoder } = artifact.result;
    return {
      sourcePath: item.sourcePath,
      targetPath,
      keptPaths: [...kept],
      earlierPaths: [...earlier],
      originalSize,
      optimizedSize,
      savedPercent: savedPercent(originalSize, optimizedSize),
      durationMs,
      usedEncoder,
      hitCache,
    };
  }

  #targetOf({ customTargetPath }: TranscodeBatchItem, source: string, artifactPath: string): string {
    const { outputMode, targetDir } = this.request;
    if (customTargetPath) return this.#resolve(customTargetPath);
    if (outputMode === 'sibling_copy') {
      return join(dirname(source), `${basename(source, extname(source))}.optimized${extname(artifactPath)}`);
    }
    if (outputMode !== 'target_dir') return join(this.#resolve('assets/generated'), basename(artifactPath));
    if (!targetDir) throw new Error('target_dir requires targetDir');
    return join(this.#resolve(targetDir), basename(artifactPath));
  }

  /** Refuses to overwrite a source, also under another name: a link, or other letter case. */
  async #refuseSource(targetPath: string): Promise<void> {
    const target = await statIfExists(targetPath);
    const isTarget = async (source: string) => {
      if (source === targetPath) return true;
      const state = target && (await statIfExists(source));
      return state ? state.dev === target.dev && state.ino === target.ino : false;
    };
    if ((await Promise.all(this.#sources.map(isTarget))).includes(true)) {
      throw new Error('Output must not overwrite a source file');
    }
  }
}

async function copyAsItIs(source: string, output: string): Promise<TranscodeResult> {
  await copyFile(source, output);
  return { success: true, usedEncoder: 'copy', outputSize: (await stat(output)).size, durationMs: 0 };
}

async function planJob(source: string, item: TranscodeBatchItem, token: CancelSource, report: Report): Promise<Job> {
  if (item.mediaKind === 'video') {
    const video = resolveVideoTranscodeOptions(item.videoOptions);
    const format = await probeBuildVideo(source, token);
    return {
      operation: format.hasAlpha ? VIDEO_TRANSCODE_ALPHA_OPERATION : VIDEO_TRANSCODE_OPERATION,
      extension: format.hasAlpha ? '.webm' : '.mp4',
      options: await videoArtifactCacheOptions(video, format),
      run: (output) =>
        transcodeBuildVideo(
          source,
          output,
          video,
          format,
          ({ percent, fps, speed }) => report({ stage: 'transcoding', percent, fps, speed }),
          token,
        ),
    };
  }
  const halfWay = (run: Job['run']) => (output: string) => {
    report({ stage: 'transcoding', percent: 50 });
    return run(output);
  };
  if (item.mediaKind === 'image') {
    const { quality = 80, maxDimension = 1920 } = item.imageOptions ?? {};
    const options = { format: 'webp', quality, maxDimension } as const;
    const shape = await resolveImageArtifactShape(source);
    if (!shape)
      return {
        operation: 'copy',
        extension: extname(source),
        options: {},
        run: (output) => copyAsItIs(source, output),
      };
    const { operation, targetExt: extension } = shape;
    return { operation, extension, options, run: halfWay((output) => transcodeImage(source, output, options, token)) };
  }
  const { format, bitrate, sampleRate, channels } = item.audioOptions ?? {};
  const options = {
    format: format || 'aac',
    bitrate: bitrate || '128k',
    sampleRate: sampleRate || 44_100,
    channels: channels || 2,
  };
  return {
    operation: 'audio-v6',
    extension: format === 'mp3' ? '.mp3' : '.m4a',
    options,
    run: halfWay((output) => transcodeAudio(source, output, options, token)),
  };
}
