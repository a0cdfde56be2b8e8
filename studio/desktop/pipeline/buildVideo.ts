// Converts the films of builds and batches: ordinary ones to H.264, partly transparent ones to VP9.
import { stat } from 'node:fs/promises';
import { type BuildCancelToken, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import { formatFfmpegError, runFfmpeg, type TranscodeResult } from './ffmpegJob.ts';
import { readLength } from './mediaJobs.ts';
import { holdLastFrame, resolutionMaxSide, type VideoTranscodeOptions } from './videoOptions.ts';
import {
  decoding,
  describeCutOff,
  filmFilters,
  fitFilter,
  gopFramesFor,
  isUpright,
  PLAYED_TRACKS,
  soundFilters,
  type VideoStream,
  WITHOUT_METADATA,
} from './videoStream.ts';
import { encoderIdentity, transcodeVideo, type VideoProgress, words } from './videoTranscode.ts';

export const VIDEO_TRANSCODE_OPERATION = 'build-video-v5';
export const VIDEO_TRANSCODE_ALPHA_OPERATION = 'build-video-alpha-v4';

/**
 * The options by which the cache knows a converted film. They name the preferred encoder, even if the software encoder
 * had to take over.
 */
export async function videoArtifactCacheOptions(options: VideoTranscodeOptions, format: VideoStream) {
  const { hasAlpha = false, decoder = 'native', soundTracks = 0, width = 0, height = 0, assumedMatrix } = format;
  const maxSide = resolutionMaxSide(options.resolution) ?? Infinity;
  const isTooTall = isUpright(format) && height > maxSide;
  const isSmall = height * Math.min(1, maxSide / width) < 720;
  const hasLostColours = assumedMatrix === 'bt601' || (assumedMatrix && (hasAlpha || isSmall));
  const isRepaired = format.hdrCurve || format.isMono || format.isInterlaced || format.evenFps || hasLostColours;
  return {
    ...options,
    // Older studios converted repaired, tall or multi-track films differently. `edition` keeps those results unused.
    ...(isRepaired ? { edition: 3 } : (isTooTall || soundTracks > 1) && { edition: 2 }),
    hasAlpha,
    ...(hasAlpha
      ? { encoder: 'libvpx-vp9', decoder, alphaPolicy: 'yuva420p-libopus-cpu4' }
      : await encoderIdentity(options.hwaccel)),
  };
}

/** Converts a film. For a transparent one a failure is thrown, for an ordinary one it is returned in the result. */
export async function transcodeBuildVideo(
  inputPath: string,
  outputPath: string,
  options: VideoTranscodeOptions,
  format: VideoStream,
  onProgress?: (progress: VideoProgress) => void,
  cancelToken?: BuildCancelToken,
): Promise<TranscodeResult> {
  if (!format.hasAlpha) return transcodeVideo(inputPath, outputPath, options, onProgress, cancelToken, format);
  const begin = Date.now();
  const maxSide = resolutionMaxSide(options.resolution);
  const rate = format.evenFps && Math.min(format.evenFps, 30);
  const sizing = [...(maxSide ? [fitFilter(maxSide, format)] : []), ...(rate ? [`fps=${rate}`] : [])];
  const filters = [...filmFilters(format, sizing), ...holdLastFrame(options)];
  const args = [
    ...words`-y -hide_banner`,
    ...decoding(format),
    ...words`-i ${inputPath}`,
    ...PLAYED_TRACKS,
    ...(filters.length > 0 ? ['-vf', filters.join(',')] : []),
    ...soundFilters(format, options.tailPadSec),
    ...words`-c:v libvpx-vp9 -pix_fmt yuva420p -auto-alt-ref 0 -deadline good -cpu-used 4`,
    ...words`-crf ${options.cq} -b:v ${options.videoBitrate ?? 0} -g ${gopFramesFor(options.gopSeconds, rate ?? format.fps)}`,
    ...WITHOUT_METADATA,
    // The Opus encoder refuses most surround layouts.
    ...words`-c:a libopus -b:a ${options.audioBitrate} -ac 2 -f webm ${outputPath}`,
  ];
  onProgress?.({ percent: 0, stage: 'transcoding' });
  const { status, log } = await runFfmpeg(args, cancelToken);
  if (cancelToken?.isCancelled) throw new Error(TRANSCODE_CANCELLED);
  if (status !== 0) throw new Error(formatFfmpegError('视频转码', status, log));
  const cutOff = describeCutOff(log, options.tailPadSec, await readLength(inputPath, log));
  if (cutOff) throw new Error(cutOff);
  const { size } = await stat(outputPath);
  if (size === 0) throw new Error(`透明视频转码产物为空: ${inputPath}`);
  return { success: true, usedEncoder: 'libvpx-vp9 (alpha, CPU)', outputSize: size, durationMs: Date.now() - begin };
}
