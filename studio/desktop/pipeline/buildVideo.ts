// The one job for every film of a build or a batch: H.264 for ordinary films, VP9 for those that are partly transparent.
import { stat } from 'node:fs/promises';
import { type BuildCancelToken, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import { formatFfmpegError, runFfmpeg, type TranscodeResult } from './ffmpegJob.ts';
import { stateOf } from './sourceDigests.ts';
import { appendSilence, holdLastFrame, resolutionMaxSide, type VideoTranscodeOptions } from './videoOptions.ts';
import {
  describeCutOff,
  fitFilter,
  gopFramesFor,
  isUpright,
  parseDimensionsFromFfmpegOutput,
  parseFpsFromFfmpegOutput,
  PLAYED_TRACKS,
  videoLine,
  type VideoStream,
  WITHOUT_METADATA,
} from './videoStream.ts';
import { encoderIdentity, transcodeVideo, type VideoProgress, words } from './videoTranscode.ts';

export const VIDEO_TRANSCODE_OPERATION = 'build-video-v4';
export const VIDEO_TRANSCODE_ALPHA_OPERATION = 'build-video-alpha-v3';

export interface BuildVideoFormat extends VideoStream {
  hasAlpha: boolean;
  soundTracks: number;
  /** ffmpeg's own decoders for VP8 and VP9 drop the transparency. */
  decoder?: string;
}

/**
 * Formats of films, by path. An export of an unchanged work would spend most of its time on starting ffmpeg for each
 * film.
 */
const probed = new Map<string, { state: string; format: BuildVideoFormat }>();

export async function probeBuildVideo(inputPath: string, cancelToken?: BuildCancelToken): Promise<BuildVideoFormat> {
  const state = await stateOf(inputPath);
  const known = probed.get(inputPath);
  if (known?.state === state) return known.format;

  const log = await runBuildFfmpeg(['-hide_banner', '-i', inputPath], cancelToken, true);
  const line = videoLine(log);
  if (!line) throw new Error(`无法读取视频流: ${inputPath}\n${log.slice(-500)}`);
  const hasAlpha = /\b(?:(?:yuva|gbrap|rgba|bgra)\w*|argb|abgr)\b/i.test(line) || /alpha_mode\s*:\s*1\b/i.test(log);
  const decoder = /Video: vp9\b/.test(line) ? 'libvpx-vp9' : /Video: vp8\b/.test(line) ? 'libvpx' : undefined;
  const format = {
    hasAlpha,
    soundTracks: log.match(/Stream.*Audio:/g)?.length ?? 0,
    decoder: hasAlpha ? decoder : undefined,
    fps: parseFpsFromFfmpegOutput(log),
    ...parseDimensionsFromFfmpegOutput(log),
  };
  probed.set(inputPath, { state, format });
  return format;
}

/**
 * The options that name a converted film in the cache. They hold the encoder that the machine would use, even when the
 * software encoder stood in.
 */
export async function videoArtifactCacheOptions(options: VideoTranscodeOptions, format: BuildVideoFormat) {
  const { hasAlpha, decoder = 'native', soundTracks, height = 0 } = format;
  const isTooTall = isUpright(format) && height > (resolutionMaxSide(options.resolution) ?? Infinity);
  return {
    ...options,
    // Older studios converted such films in another way, so their results must not be found again.
    ...((isTooTall || soundTracks > 1) && { edition: 2 }),
    hasAlpha,
    ...(hasAlpha
      ? { encoder: 'libvpx-vp9', decoder, alphaPolicy: 'yuva420p-libopus-cpu4' }
      : await encoderIdentity(options.hwaccel)),
  };
}

/** A transparent film fails by throwing, an ordinary one in its result. */
export async function transcodeBuildVideo(
  inputPath: string,
  outputPath: string,
  options: VideoTranscodeOptions,
  format: BuildVideoFormat,
  onProgress?: (progress: VideoProgress) => void,
  cancelToken?: BuildCancelToken,
): Promise<TranscodeResult> {
  if (!format.hasAlpha) return transcodeVideo(inputPath, outputPath, options, onProgress, cancelToken, format);
  const begin = Date.now();
  const maxSide = resolutionMaxSide(options.resolution);
  const filters = [...(maxSide ? [fitFilter(maxSide, format)] : []), ...holdLastFrame(options)];
  const args = [
    ...words`-y -hide_banner`,
    ...(format.decoder ? ['-c:v', format.decoder] : []),
    ...words`-i ${inputPath}`,
    ...PLAYED_TRACKS,
    ...(filters.length > 0 ? ['-vf', filters.join(',')] : []),
    ...appendSilence(options),
    ...words`-c:v libvpx-vp9 -pix_fmt yuva420p -auto-alt-ref 0 -deadline good -cpu-used 4`,
    ...words`-crf ${options.cq} -b:v ${options.videoBitrate ?? 0} -g ${gopFramesFor(options.gopSeconds, format.fps)}`,
    ...WITHOUT_METADATA,
    // The Opus encoder refuses most surround layouts.
    ...words`-c:a libopus -b:a ${options.audioBitrate} -ac 2 -f webm ${outputPath}`,
  ];
  onProgress?.({ percent: 0, stage: 'transcoding' });
  const cutOff = describeCutOff(await runBuildFfmpeg(args, cancelToken), options.tailPadSec);
  if (cutOff) throw new Error(cutOff);
  const { size } = await stat(outputPath);
  if (size === 0) throw new Error(`透明视频转码产物为空: ${inputPath}`);
  return { success: true, usedEncoder: 'libvpx-vp9 (alpha, CPU)', outputSize: size, durationMs: Date.now() - begin };
}

async function runBuildFfmpeg(args: string[], cancelToken?: BuildCancelToken, isProbing = false): Promise<string> {
  if (cancelToken?.isCancelled) throw new Error(TRANSCODE_CANCELLED);
  const { status, log } = await runFfmpeg(args, cancelToken);
  if (cancelToken?.isCancelled) throw new Error(TRANSCODE_CANCELLED);
  const isDescribed = isProbing && status === 1 && log.includes('At least one output file must be specified');
  if (status === 0 || isDescribed) return log;
  throw new Error(formatFfmpegError('视频转码', status, log));
}
