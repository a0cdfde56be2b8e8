// Makes covers, segments, thumbnails and single frames of a project's media while the author works.
import { readFile } from 'node:fs/promises';
import { join, basename, relative, resolve } from 'node:path';
import type { PublishedMedia, Thumbnail, VisionFrame, VisionFrames } from '../bridge/records.ts';
import { createQueue } from '../bridge/queue.ts';
import { type BuildCancelToken, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import { findFfmpeg } from './ffmpegProgram.ts';
import { getOrCreateMediaArtifact, isCancellation, publishMediaArtifact } from './mediaArtifacts.ts';
import {
  extractVideoFrame,
  type FrameOptions,
  type ImageTranscodeOptions,
  PICTURE,
  type SegmentOptions,
  sliceVideoSegment,
  stillEnding,
  transcodeImage,
} from './mediaJobs.ts';
import { globalThumbnailQueue } from './thumbnailQueue.ts';
import { messageOf } from '../unknownValues.ts';

/** Replaces a setting that isn't a number, since the settings go into ffmpeg's filter expressions. */
const numberOr = (value: unknown, fallback: number): number => (Number.isFinite(value) ? (value as number) : fallback);

type Wishes<T> = { [Name in keyof T]?: unknown };

// Covers and segments

/** Makes a cover from one frame. `requestedPath` decides only the format; the file is named after its cache key. */
export async function getVideoCoverArtifact(
  projectRoot: string,
  videoPath: string,
  requestedPath: string,
  wishes: Wishes<FrameOptions> = {},
): Promise<PublishedMedia> {
  const isWebp = /\.webp$/i.test(requestedPath);
  const options = {
    timeOffset: numberOr(wishes.timeOffset, 0.001),
    maxWidth: numberOr(wishes.maxWidth, 480),
    quality: numberOr(wishes.quality, isWebp ? 80 : 2),
  };
  const source = resolve(projectRoot, videoPath);
  const ending = isWebp ? '.webp' : '.jpg';
  const { path } = await getOrCreateMediaArtifact(projectRoot, source, 'frame-v2', options, ending, (output) =>
    extractVideoFrame(source, output, options),
  );
  return publishAuthoredArtifact(projectRoot, path, 'assets/images/covers');
}

export async function getVideoSegmentArtifact(
  projectRoot: string,
  videoPath: string,
  wishes: Wishes<SegmentOptions>,
  cancelToken?: BuildCancelToken,
): Promise<PublishedMedia> {
  const duration = numberOr(wishes.durationSec, 0);
  const options = {
    startTimeSec: Math.max(0, numberOr(wishes.startTimeSec, 0)),
    durationSec: duration > 0 ? duration : undefined,
    copyCodec: wishes.copyCodec === true,
  };
  const source = resolve(projectRoot, videoPath);
  const { path } = await getOrCreateMediaArtifact(
    projectRoot,
    source,
    'segment-v3',
    options,
    '.mp4',
    (output) => sliceVideoSegment(source, output, options, cancelToken),
    cancelToken,
  );
  if (cancelToken?.isCancelled) throw new Error(TRANSCODE_CANCELLED);
  return publishAuthoredArtifact(projectRoot, path, 'video/generated');
}

async function publishAuthoredArtifact(projectRoot: string, path: string, folder: string): Promise<PublishedMedia> {
  const place = await publishMediaArtifact(path, join(projectRoot, folder, basename(path)));
  return { success: true, outputPath: `${folder}/${basename(place)}` };
}

// Thumbnails

const noThumbnail = (why: Partial<Thumbnail>): Thumbnail => ({ success: false, thumbnailRelativePath: '', ...why });
const PROJECT_CLOSED = noThumbnail({ cancelled: true, error: 'PROJECT_CLOSED' });

/** Makes a thumbnail. Sources are read within the queue too, so the first thumbnails don't wait for all films. */
export async function getProjectThumbnail(
  projectRoot: string,
  assetPath: string,
  wishes: { width?: unknown; quality?: unknown } = {},
): Promise<Thumbnail> {
  const asset = assetPath.replaceAll('\\', '/').trim();
  if (!asset) return noThumbnail({ error: 'EMPTY_PATH' });
  const options: ImageTranscodeOptions = {
    format: 'webp',
    maxDimension: numberOr(wishes.width, 360),
    quality: numberOr(wishes.quality, 80),
  };
  const source = resolve(projectRoot, asset);
  const make = async (cancelToken: Parameters<typeof transcodeImage>[3]): Promise<Thumbnail> => {
    try {
      const ending = await stillEnding();
      const { path, result } = await getOrCreateMediaArtifact(
        projectRoot,
        source,
        PICTURE.test(source) ? 'image-v2' : 'film-still',
        options,
        ending,
        (output) => transcodeImage(source, output, options, cancelToken),
        cancelToken,
      );
      const { duration, width, height } = result;
      const thumbnailRelativePath = relative(projectRoot, path).replaceAll('\\', '/');
      return { success: true, thumbnailRelativePath, duration, width, height };
    } catch (error) {
      if (isCancellation(error)) return PROJECT_CLOSED;
      return noThumbnail({ error: messageOf(error), isFfmpegMissing: !findFfmpeg() });
    }
  };
  const key = `${source}:${options.maxDimension}:${options.quality}`;
  return globalThumbnailQueue.enqueue(key, make, projectRoot, PROJECT_CLOSED, PICTURE.test(source));
}

// Frames for the assistant to look at

const VISION_FRAME_QUALITY_PRESETS = {
  original: { maxWidth: 1920, jpegQuality: 2 },
  hd: { maxWidth: 1280, jpegQuality: 3 },
  sd: { maxWidth: 854, jpegQuality: 5 },
};
export type VisionFrameQuality = keyof typeof VISION_FRAME_QUALITY_PRESETS;
export const isVisionFrameQuality = (value: unknown): value is VisionFrameQuality =>
  typeof value === 'string' && Object.hasOwn(VISION_FRAME_QUALITY_PRESETS, value);

const MAX_FRAMES_PER_CALL = 12;
/** Makes one frame for the assistant at a time, so that pages stay fast. */
const withThrottle = createQueue();

/** The first twelve different times in seconds, rounded to hundredths, the earliest first. */
function normalizeFrameTimestamps(raw: unknown): number[] {
  const times = new Set<number>();
  for (const item of Array.isArray(raw) ? (raw as unknown[]) : []) {
    const seconds = typeof item === 'object' && item !== null ? Number.NaN : Number(item);
    if (seconds >= 0 && seconds < Infinity) times.add(Math.round(seconds * 100) / 100);
    if (times.size === MAX_FRAMES_PER_CALL) break;
  }
  return [...times].toSorted((a, b) => a - b);
}

export async function sampleVisionFrames(
  projectRoot: string,
  videoPath: string,
  timestamps: unknown,
  quality: VisionFrameQuality,
): Promise<VisionFrames> {
  const answer: VisionFrames = { success: false, quality, frames: [], failures: [] };
  const times = normalizeFrameTimestamps(timestamps);
  if (times.length === 0) {
    return { ...answer, error: '未提供有效的时间点：timestamps 需要 0 或正数秒（最多 12 个）' };
  }
  for (const timeSec of times) {
    try {
      answer.frames.push(await sampleOneFrame(projectRoot, videoPath, timeSec, quality));
    } catch (error) {
      answer.failures.push({ timeSec, error: (error instanceof Error && error.message) || String(error) });
    }
  }
  if (answer.frames.length > 0) return { ...answer, success: true };
  return { ...answer, error: '所有时间点均抽帧失败，请确认时间点在视频时长内' };
}

async function sampleOneFrame(
  projectRoot: string,
  videoPath: string,
  timeSec: number,
  quality: VisionFrameQuality,
): Promise<VisionFrame> {
  const { maxWidth, jpegQuality } = VISION_FRAME_QUALITY_PRESETS[quality];
  const options = { timeOffset: Math.max(timeSec, 0.001), maxWidth, quality: jpegQuality };
  const { path } = await withThrottle(() =>
    getOrCreateMediaArtifact(projectRoot, videoPath, 'vision-frame-v2', options, '.jpg', (output) =>
      extractVideoFrame(videoPath, output, options),
    ),
  );
  const image = await readFile(path);
  return { timeSec, dataUrl: `data:image/jpeg;base64,${image.toString('base64')}`, bytes: image.length };
}
