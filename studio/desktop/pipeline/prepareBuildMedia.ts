// Chooses the conversion for each media file of a build.
import { extname } from 'node:path';
import { mediaKindOf } from '../bridge/mediaKinds.ts';
import type { BuildMediaOptions } from '../bridge/records.ts';
import type { BuildCancelToken } from './buildCancellation.ts';
import {
  transcodeBuildVideo,
  VIDEO_TRANSCODE_ALPHA_OPERATION,
  VIDEO_TRANSCODE_OPERATION,
  videoArtifactCacheOptions,
} from './buildVideo.ts';
import type { TranscodeResult } from './ffmpegJob.ts';
import { getOrCreateMediaArtifact } from './mediaArtifacts.ts';
import { LARGEST_WEBP, resolveImageArtifactShape, transcodeAudio, transcodeImage } from './mediaJobs.ts';
import { resolveVideoTranscodeOptions } from './videoOptions.ts';
import { probeBuildVideo, probeVideoStream } from './videoStream.ts';

type Notify = (message: string) => void;

export interface PreparedBuildMedia {
  targetExt: string;
  /** The source's own ending, for files that are copied as they are. */
  rawExt: string;
  /** Part of the build cache's key, with the source digest. */
  cacheOptions: Record<string, unknown>;
  /** Returns nothing when the source itself is to be copied. */
  process(projectRoot: string, notify: Notify): Promise<BuildArtifact | undefined>;
}
export interface BuildArtifact {
  path: string;
  result: { usedEncoder: string };
}

export type PrepareBuildMedia = (
  sourcePath: string,
  relativePath: string,
  options: BuildMediaOptions,
  cancelToken: BuildCancelToken,
) => Promise<PreparedBuildMedia>;

interface MediaJob {
  targetExt: string;
  operation: string;
  options: object;
  /** Takes no cancel token: a conversion that has begun is finished, and the next export finds it in the cache. */
  run(outputPath: string, notify: Notify): Promise<TranscodeResult>;
}

/** The cache options of a file that is not converted. */
export const asItIs = (ending: string) => ({ mediaKind: 'other', targetExt: ending, operation: 'audio-v2' });

/** The latest export's progress callback for each conversion, which a cancelled export may have begun. */
const listeners = new Map<string, Notify>();

export const prepareBuildMedia: PrepareBuildMedia = async (sourcePath, relativePath, options, cancelToken) => {
  const rawExt = extname(relativePath).toLowerCase();
  const mediaKind = mediaKindOf(relativePath);
  const job = await JOBS[mediaKind](sourcePath, relativePath, options, cancelToken);
  if (!job) {
    return {
      targetExt: rawExt,
      rawExt,
      cacheOptions: asItIs(rawExt),
      async process(_projectRoot, notify) {
        notify('正在打包资源...');
        return undefined;
      },
    };
  }
  const { targetExt, operation } = job;
  return {
    targetExt,
    rawExt,
    cacheOptions: { mediaKind, targetExt, operation, ...job.options },
    async process(projectRoot, notify) {
      const conversion = JSON.stringify([sourcePath, operation, job.options]);
      listeners.set(conversion, notify);
      let hasRun = false;
      const generate = (outputPath: string) => {
        hasRun = true;
        return job.run(outputPath, (message) => listeners.get(conversion)?.(message));
      };
      try {
        const made = await getOrCreateMediaArtifact(
          projectRoot,
          sourcePath,
          operation,
          job.options,
          targetExt,
          generate,
        );
        if (!hasRun) notify(`[缓存复用] ${relativePath}`);
        return made;
      } finally {
        listeners.delete(conversion);
      }
    },
  };
};

type PlanJob = (...source: Parameters<PrepareBuildMedia>) => Promise<MediaJob | null>;

const JOBS: Record<ReturnType<typeof mediaKindOf>, PlanJob> = {
  async video(sourcePath, relativePath, wanted, cancelToken) {
    // Browsers record voices as WebM files too.
    const { width, soundTracks } = await probeVideoStream(sourcePath);
    if (!width && soundTracks) return JOBS.audio(sourcePath, relativePath, wanted, cancelToken);
    const format = await probeBuildVideo(sourcePath, cancelToken);
    const { hasAlpha } = format;
    const video = resolveVideoTranscodeOptions({
      preset: wanted.preset,
      resolution: wanted.videoResolution,
      videoBitrate: wanted.videoBitrate,
      cq: wanted.videoCq,
      maxFps: wanted.videoMaxFps,
      level: wanted.videoLevel,
      tailPadSec: wanted.videoTailPads?.[relativePath],
    });
    const options = await videoArtifactCacheOptions(video, format);
    const encoder = hasAlpha ? 'VP9 Alpha (CPU)' : options.encoder;
    return {
      targetExt: hasAlpha ? '.webm' : '.mp4',
      operation: hasAlpha ? VIDEO_TRANSCODE_ALPHA_OPERATION : VIDEO_TRANSCODE_OPERATION,
      options,
      run(outputPath, notify) {
        notify(
          hasAlpha
            ? '[透明视频转码] VP9 WebM 保留 Alpha (CPU)'
            : `[视频转码] 压制 H.264 GOP ${video.gopSeconds}s (${encoder})`,
        );
        return transcodeBuildVideo(sourcePath, outputPath, video, format, ({ percent }) =>
          notify(`[视频转码 ${percent}%] ${encoder}`),
        );
      },
    };
  },

  async image(sourcePath, relativePath, { imageQuality: quality = 80, imageMaxDimension, fullSizePictures }) {
    const shape = await resolveImageArtifactShape(sourcePath);
    if (!shape) return null;
    const { animated, targetExt, operation } = shape;
    const usualWidth = imageMaxDimension ?? (/cover|thumb/i.test(relativePath) ? 720 : 1920);
    const maxDimension = fullSizePictures?.includes(relativePath) ? LARGEST_WEBP : usualWidth;
    const options = { format: 'webp', quality, maxDimension } as const;
    return {
      targetExt,
      operation,
      options,
      run(outputPath, notify) {
        const still = `[图片优化] ${targetExt === '.webp' ? 'WebP' : 'JPEG'} (${quality}%)`;
        notify(animated ? '[动图转码] GIF 全帧保留（tk 全平台可动）' : still);
        return transcodeImage(sourcePath, outputPath, options);
      },
    };
  },

  async audio(sourcePath, _relativePath, { audioBitrate }) {
    const options = { format: 'aac', bitrate: audioBitrate || '128k', sampleRate: 44_100, channels: 2 } as const;
    return {
      targetExt: '.m4a',
      operation: 'audio-v6',
      options,
      run(outputPath, notify) {
        notify(`[音频标准化] 转换为 AAC (${options.bitrate}, 44.1k)`);
        return transcodeAudio(sourcePath, outputPath, options);
      },
    };
  },

  other: async () => null,
};
