// Converts films to H.264, which every target plays.
import type { BuildCancelToken } from './buildCancellation.ts';
import { formatFfmpegError, runJob, type TranscodeResult } from './ffmpegJob.ts';
import { findHardwareAccelerators } from './ffmpegProgram.ts';
import { readLength } from './mediaJobs.ts';
import {
  holdLastFrame,
  resolutionMaxSide,
  resolveVideoTranscodeOptions,
  videoPreset,
  type VideoTranscodeOptions,
} from './videoOptions.ts';
import {
  describeCutOff,
  EVEN_SIZE_FILTER,
  filmFilters,
  fitFilter,
  gopFramesFor,
  type H264Plan,
  parseDurationFromFfmpegOutput,
  PLAYED_TRACKS,
  planH264Compat,
  probeVideoStream,
  soundFilters,
  type VideoStream,
  WITHOUT_METADATA,
} from './videoStream.ts';

export interface VideoProgress {
  /** At most 99. */
  percent: number;
  fps?: number;
  speed?: string;
  stage: 'transcoding';
}

export interface EncoderIdentity {
  encoder: string;
  /** The accelerator that decodes the source. */
  decoder: string;
}

const SOFTWARE: EncoderIdentity = { encoder: 'libx264', decoder: 'none' };

export async function encoderIdentity(hwaccel: string): Promise<EncoderIdentity> {
  if (hwaccel === 'cpu') return SOFTWARE;
  if (hwaccel !== 'auto') return { encoder: `h264_${hwaccel}`, decoder: hwaccel === 'nvenc' ? 'cuda' : hwaccel };
  const { recommendedEncoder, recommendedHwaccel } = await findHardwareAccelerators();
  return { encoder: recommendedEncoder, decoder: recommendedHwaccel };
}

/** Converts a film, with the software encoder if the hardware one fails. Pass `known` if the source was read before. */
export async function transcodeVideo(
  inputPath: string,
  outputPath: string,
  options = resolveVideoTranscodeOptions(),
  onProgress?: (progress: VideoProgress) => void,
  cancelToken?: BuildCancelToken,
  known?: VideoStream,
): Promise<TranscodeResult> {
  const chosen = await encoderIdentity(options.hwaccel);
  const stream = known ?? (await probeVideoStream(inputPath));
  const run = async (identity: EncoderIdentity) => {
    const { result, log } = await runJob({
      args: buildArgs(inputPath, stream, options, identity),
      outputPath,
      encoder: identity.encoder,
      describeFailure: (status, log) => formatFfmpegError('视频转码', status, log),
      cancelToken,
      onOutput: onProgress && readProgress(onProgress),
    });
    const cutOff = result.success && describeCutOff(log, options.tailPadSec, await readLength(inputPath, log));
    return cutOff ? { ...result, success: false, error: cutOff } : result;
  };
  const first = await run(chosen);
  if (first.success || first.cancelled || chosen.encoder === SOFTWARE.encoder) return first;

  console.warn(`[TranscodeEngine] 硬件编码器 ${chosen.encoder} 失败，改用 libx264 软件编码:`, first.error);
  const second = await run(SOFTWARE);
  return {
    ...second,
    usedEncoder: second.success ? 'libx264 (fallback)' : 'libx264 (fallback failed)',
    durationMs: first.durationMs + second.durationMs,
  };
}

function readProgress(report: (progress: VideoProgress) => void): (part: string) => void {
  let opening = '';
  let total: number | undefined;
  return (part) => {
    // The line with the length may arrive in pieces.
    if (!total) total = parseDurationFromFfmpegOutput((opening = opening.slice(-100) + part));
    const [, hours, minutes, seconds] = /time=(\d+):(\d+):(\d+\.\d+)/.exec(part)?.map(Number) ?? [];
    if (!total || hours === undefined) return;
    const fps = /fps=\s*([\d.]+)/.exec(part)?.[1];
    report({
      percent: Math.min(99, Math.round(((hours * 3600 + minutes! * 60 + seconds!) / total) * 100)),
      fps: fps === undefined ? undefined : Number(fps),
      speed: /speed=\s*([\d.]+x)/.exec(part)?.[1],
      stage: 'transcoding',
    });
  };
}

/** ffmpeg's arguments without the output's path. */
export function buildArgs(
  inputPath: string,
  stream: VideoStream,
  options: VideoTranscodeOptions,
  { encoder, decoder }: EncoderIdentity,
): string[] {
  const maxSide = resolutionMaxSide(options.resolution);
  const plan = planH264Compat(stream, { maxSide, maxFps: options.maxFps, levelOverride: options.level });
  const filters = [...composeVideoFilterChain(maxSide, stream, plan), ...holdLastFrame(options)];
  const keyFrames = gopFramesFor(options.gopSeconds, plan.effectiveFps);
  // Key frames at scene changes, besides the regular ones, are only for films that are watched straight through.
  const [shortest, sceneCut] =
    options.preset === 'linear_drama' ? [gopFramesFor(1, plan.effectiveFps), 40] : [keyFrames, 0];
  return [
    '-y',
    ...(decoder === 'none' || decoder === 'auto' ? [] : ['-hwaccel', decoder]),
    '-i',
    inputPath,
    ...PLAYED_TRACKS,
    ...(filters.length > 0 ? ['-vf', filters.join(',')] : []),
    ...words`-c:v ${encoder} -profile:v ${plan.profile} -level:v ${plan.level}`,
    ...(options.videoBitrate ? byBitrate(encoder, options.videoBitrate) : byQuality(encoder, options)),
    ...words`-pix_fmt yuv420p -g ${keyFrames} -keyint_min ${shortest} -sc_threshold ${sceneCut}`,
    ...(encoder.includes('nvenc') ? ['-forced-idr', '1'] : []),
    ...words`-c:a aac -b:a ${options.audioBitrate} -ar 44100 -ac 2`,
    ...soundFilters(stream, options.tailPadSec),
    ...WITHOUT_METADATA,
    ...(options.faststart ? ['-movflags', '+faststart'] : []),
  ];
}

/** Splits a line into arguments. An inserted value stays one argument, also with blanks. */
export const words = (texts: TemplateStringsArray, ...values: (string | number)[]): string[] =>
  texts.flatMap((text, index) => [
    ...text.split(' ').filter(Boolean),
    ...values.slice(index, index + 1).map((value) => String(value)),
  ]);

function composeVideoFilterChain(maxSide: number | undefined, stream: VideoStream, plan: H264Plan): string[] {
  const { width = 0, height = 0 } = stream;
  return filmFilters(stream, [
    ...(maxSide ? [fitFilter(maxSide, stream)] : []),
    ...((width | height) & 1 ? [EVEN_SIZE_FILTER] : []),
    ...(plan.needsFpsCap ? [`fps=${plan.effectiveFps}`] : []),
  ]);
}

const ADAPTIVE = words`-spatial_aq 1 -temporal_aq 1`;

function byBitrate(encoder: string, bitrate: string): string[] {
  const leading = /m$/i.test(bitrate) ? Number.parseFloat(bitrate) * 1000 : Number.parseInt(bitrate, 10);
  const kilobits = Number.isNaN(leading) ? 3000 : leading;
  const [max, buffer] = [`${Math.round(kilobits * 1.3)}k`, `${kilobits * 2}k`];
  if (encoder.includes('nvenc')) {
    return [...words`-preset p4 -rc:v vbr -b:v ${bitrate} -maxrate:v ${max} -bufsize:v ${buffer}`, ...ADAPTIVE];
  }
  if (encoder.includes('qsv')) return words`-preset medium -b:v ${bitrate} -maxrate:v ${max} -bufsize ${buffer}`;
  if (encoder.includes('amf')) return words`-quality quality -rc vbr_peak -b:v ${bitrate} -maxrate ${max}`;
  if (encoder.includes('videotoolbox')) return ['-b:v', bitrate];
  return words`-preset fast -b:v ${bitrate} -maxrate ${max} -bufsize ${buffer}`;
}

function byQuality(encoder: string, { preset, cq }: VideoTranscodeOptions): string[] {
  const { maxRate, bufferSize } = videoPreset(preset);
  const [max, buffer] = [`${maxRate}k`, `${bufferSize}k`];
  if (encoder.includes('nvenc')) {
    return [...words`-preset p4 -rc:v vbr -cq ${cq} -b:v 0 -maxrate:v ${max} -bufsize:v ${buffer}`, ...ADAPTIVE];
  }
  if (encoder.includes('qsv')) return words`-preset medium -global_quality ${cq} -maxrate ${max} -bufsize ${buffer}`;
  if (encoder.includes('amf')) return words`-quality quality -rc cbr -maxrate ${max}`;
  if (encoder.includes('videotoolbox')) return words`-q:v ${Math.max(10, 100 - cq * 3)}`;
  return words`-preset fast -crf ${cq} -maxrate ${max} -bufsize ${buffer}`;
}
