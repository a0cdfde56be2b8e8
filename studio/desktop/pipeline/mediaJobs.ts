// The jobs for pictures, sound, single frames and segments of films. Each writes one file.
import { open, readFile, stat, writeFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { sniffAnimatedRaster } from '#core/media/animatedRaster.ts';
import type { BuildCancelToken } from './buildCancellation.ts';
import { formatFfmpegError, runFfmpeg, runJob, type TranscodeResult } from './ffmpegJob.ts';
import { findHardwareAccelerators, findLibwebpSupport } from './ffmpegProgram.ts';
import {
  decoding,
  describeCutOff,
  EVEN_SIZE_FILTER,
  filmFilters,
  gopFramesFor,
  isDamagedMp4,
  parseDimensionsFromFfmpegOutput,
  parseDurationFromFfmpegOutput,
  parseTimeFromFfmpegOutput,
  PLAYED_TRACKS,
  planH264Compat,
  probeVideoStream,
  scaleFilter,
  soundFilters,
  stillFilter,
  videoLine,
  WITHOUT_METADATA,
} from './videoStream.ts';

/** For a single frame, one thread is fastest: more threads would decode frames that aren't needed. */
const FIRST_FRAME = ['-threads', '1'];

const describeBriefly = (label: string) => (status: number | null, log: string) =>
  `${label} (${status}): ${log.slice(-200)}`;

// Pictures

export interface ImageTranscodeOptions {
  /** The extension of the output decides which format is really written. */
  format: 'webp';
  /** 0 to 100. */
  quality?: number;
  maxDimension?: number;
}

interface ImageArtifactShape {
  animated: boolean;
  targetExt: '.gif' | '.webp' | '.jpg';
  operation: 'image-animated-gif' | 'image-v2' | 'image-v3';
}

/**
 * What a picture is converted to: GIF if it is animated, else WebP or JPEG. Null for animated pictures that are copied,
 * since every target plays them: ffmpeg can't read WebP, and a GIF has no soft edges or shadows.
 */
export async function resolveImageArtifactShape(imagePath: string): Promise<ImageArtifactShape | null> {
  const header = await readMediaHeader(imagePath).catch(() => new Uint8Array());
  const animated = sniffAnimatedRaster(header);
  if (animated && (isWebp(header) || isTranslucentPng(header))) return null;
  if (animated) return { animated, targetExt: '.gif', operation: 'image-animated-gif' };
  // Older studios let damaged JPEGs through.
  return { animated, targetExt: await stillEnding(), operation: isJpeg(header) ? 'image-v3' : 'image-v2' };
}

/** Goes by the content, since chats save WebP stickers under other extensions too. */
const isWebp = (header: Uint8Array): boolean => Buffer.from(header).toString('latin1', 8, 12) === 'WEBP';

const isJpeg = (header: Uint8Array): boolean => header[0] === 0xff && header[1] === 0xd8;

/** Reads the colour type from the first block of a PNG: 4 and 6 have an alpha channel. */
const isTranslucentPng = (header: Uint8Array): boolean => header[0] === 0x89 && [4, 6].includes(header[25]!);

export const stillEnding = async (): Promise<'.webp' | '.jpg'> => ((await findLibwebpSupport()) ? '.webp' : '.jpg');

export async function readMediaHeader(path: string, length = 8192): Promise<Uint8Array> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Names such as "50%discount.png", which ffmpeg takes for a series of numbered pictures. */
const NUMBERED = /%\d*d.*\.(?:png|jpe?g|bmp|webp)$/is;
const ONE_FILE = ['-f', 'image2', '-pattern_type', 'none'];

const FILM = /\.(?:mp4|m4v|mov|webm|mkv|avi)$/i;
/** A picture counts as black if its brightest spot is no brighter than this. Black itself is 16, white 235. */
const DARKEST_PICTURE = 48;
/** Filters that scale a picture and log its highest brightness, measured on a copy to keep the transparency. */
const andLook = (scale: string): string =>
  `[0:v]${scale},split[picture][copy];[copy]scale=64:-2,format=yuv420p,signalstats,metadata=print:key=lavfi.signalstats.YMAX,nullsink`;
const isBlack = (log: string): boolean => Number(/YMAX=(\d+)/.exec(log)?.[1] ?? 255) <= DARKEST_PICTURE;

/** Matches the log of a damaged or cut-off JPEG. A missing end mark isn't enough: some whole JPEGs lack it too. */
const DAMAGED_PICTURE = /overread \d|error y=/;

/** An opaque film that begins black gives the 25th frame that isn't black, from its first ten seconds. */
const OPENING = ['-t', '10'];
const LATER = 'select=gte(n\\,24)';
const AFTER_BLACK = `format=yuv420p,signalstats,metadata=select:key=lavfi.signalstats.YMAX:value=${DARKEST_PICTURE}:function=greater,${LATER}`;

export const PICTURE = /\.(?:jpe?g|png|webp|gif)$/i;
/** The WebP format allows no more pixels a side, so longer pictures, such as scrolled comics, are made smaller. */
export const LARGEST_WEBP = 16_383;

/**
 * Scales a still with `sharp`, which starts faster than ffmpeg. The result is upright and in screen colours (sRGB).
 * Null for pictures that are left to ffmpeg.
 */
async function scaleStill(
  source: string,
  output: string,
  { quality, maxDimension }: ImageTranscodeOptions,
): Promise<TranscodeResult | null> {
  if (!PICTURE.test(source) || extname(output) === '.gif') return null;
  const startedAt = performance.now();
  const { default: sharp } = await import('sharp');
  try {
    const picture = sharp(await readFile(source));
    const { width, height, format } = await picture.metadata();
    // Browsers turn a photo as its metadata say, except for WebP.
    const scaled = await (format === 'webp' ? picture : picture.rotate())
      .resize({ width: maxDimension, height: LARGEST_WEBP, fit: 'inside', withoutEnlargement: true })
      .toFormat(extname(output) === '.webp' ? 'webp' : 'jpeg', { quality })
      .toBuffer();
    await writeFile(output, scaled);
    const durationMs = performance.now() - startedAt;
    return { success: true, usedEncoder: 'sharp', outputSize: scaled.length, durationMs, width, height };
  } catch {
    // ffmpeg reads more formats, and explains why a picture can't be read.
    return null;
  }
}

/** Converts a picture, or a still from a film, to a limited width. Also returns the source's size and length. */
export async function transcodeImage(
  inputPath: string,
  outputPath: string,
  { quality = 80, maxDimension = 1920 }: ImageTranscodeOptions,
  cancelToken?: BuildCancelToken,
): Promise<TranscodeResult> {
  const still = await scaleStill(inputPath, outputPath, { format: 'webp', quality, maxDimension });
  if (still) return still;
  const isAnimated = /\.gif$/i.test(outputPath);
  const [encoder, encoding]: [string, string[]] = isAnimated
    ? ['gif', ['-loop', '0']]
    : (await findLibwebpSupport()) && /\.webp$/i.test(outputPath)
      ? ['libwebp', ['-frames:v', '1', '-c:v', 'libwebp', '-quality', String(quality)]]
      : ['mjpeg', ['-frames:v', '1', '-c:v', 'mjpeg', '-q:v', String(jpegScale(quality))]];
  const run = (reading: string[], ...filter: string[]) =>
    runJob({
      args: ['-y', ...reading, '-i', inputPath, ...filter, ...encoding],
      outputPath,
      encoder,
      describeFailure: (status, output) => formatFfmpegError('图片转码', status, output),
      cancelToken,
    });
  const takePicture = () =>
    run([...FIRST_FRAME, ...(NUMBERED.test(inputPath) ? ONE_FILE : [])], '-vf', scaleFilter(maxDimension));
  const takeFromFilm = async () => {
    const stream = await probeVideoStream(inputPath);
    const reading = [...FIRST_FRAME, ...decoding(stream)];
    const filter = stillFilter(stream, maxDimension);
    const first = await run(reading, '-filter_complex', andLook(filter), '-map', '[picture]');
    if (!first.result.success || !isBlack(first.log)) return first;
    // `AFTER_BLACK` would remove the film's transparency.
    const choice = stream.hasAlpha ? LATER : AFTER_BLACK;
    const later = await run([...reading, ...OPENING], '-vf', `${filter},${choice}`);
    // A film that stays black, or ends before it has faded in, gets its first frame after all.
    return later.result.success || later.result.cancelled ? later : run(reading, '-vf', filter);
  };
  const { result, log } = await (isAnimated
    ? run([], '-filter_complex', palettedGif(maxDimension))
    : FILM.test(inputPath)
      ? takeFromFilm()
      : takePicture());
  if (!result.success) return result;
  if (!FILM.test(inputPath) && DAMAGED_PICTURE.test(log)) {
    return { ...result, success: false, error: '文件不完整或已损坏，请重新复制，或用其他软件另存后再导入。' };
  }
  return { ...result, duration: parseDurationFromFfmpegOutput(log), ...parseDimensionsFromFfmpegOutput(log) };
}

const palettedGif = (maxWidth: number): string =>
  `[0:v] ${scaleFilter(maxWidth)}:flags=bicubic,split [a][b];[a] palettegen=stats_mode=diff [p];` +
  '[b][p] paletteuse=dither=bayer:bayer_scale=3';

/** ffmpeg's own scale for JPEG: 2 is the best, 31 the worst. */
const jpegScale = (quality: number): number => Math.min(31, Math.max(2, Math.round((100 - quality) / 5) || 3));

// Frames

export interface FrameOptions {
  /** Seconds. */
  timeOffset?: number;
  maxWidth?: number;
  /** 0 to 100 for WebP; for JPEG on ffmpeg's scale from 2, the best, to 31. */
  quality?: number;
}

export async function extractVideoFrame(
  inputPath: string,
  outputPath: string,
  { timeOffset = 0.001, maxWidth = 480, quality }: FrameOptions,
): Promise<TranscodeResult> {
  const isWebp = /\.webp$/i.test(outputPath);
  const encoding = isWebp ? ['-c:v', 'libwebp', '-quality', String(quality ?? 80)] : ['-q:v', String(quality ?? 2)];
  const stream = await probeVideoStream(inputPath);
  const reading = ['-ss', String(timeOffset), ...decoding(stream), '-i', inputPath];
  const { result } = await runJob({
    args: ['-y', ...reading, '-frames:v', '1', '-vf', stillFilter(stream, maxWidth), ...encoding],
    outputPath,
    encoder: isWebp ? 'libwebp' : 'mjpeg',
    describeFailure: describeBriefly('FFmpeg frame extraction failed'),
  });
  return result;
}

// Sound

export interface AudioTranscodeOptions {
  format?: 'aac' | 'mp3';
  bitrate?: string;
  sampleRate?: number;
  channels?: number;
}

export async function transcodeAudio(
  inputPath: string,
  outputPath: string,
  options: AudioTranscodeOptions,
  cancelToken?: BuildCancelToken,
): Promise<TranscodeResult> {
  const encoder = options.format === 'mp3' ? 'libmp3lame' : 'aac';
  const soundOnly = ['-map', '0:a:0', '-vn', '-sn', '-dn'];
  const encoding = ['-c:a', encoder, '-b:a', options.bitrate || '128k'];
  const { sampleRate = 44_100, channels = 2 } = options;
  const shape = ['-ar', String(sampleRate), '-ac', String(channels)];
  const filters = channels === 1 ? [] : soundFilters(await probeVideoStream(inputPath));
  const { result, log } = await runJob({
    args: ['-y', '-i', inputPath, ...soundOnly, ...filters, ...encoding, ...shape, ...WITHOUT_METADATA],
    outputPath,
    encoder,
    describeFailure: (status, output) => formatFfmpegError('音频转码', status, output),
    cancelToken,
  });
  const cutOff = result.success && describeCutOff(log, 0, await readLength(inputPath, log));
  return cutOff ? { ...result, success: false, error: cutOff } : result;
}

/** A size in a WAV or AVI header that is at least this large counts as a placeholder. */
const UNKNOWN_SIZE = 0x7f_ff_00_00;

/**
 * Length in seconds by the file's header, 0 if that has none. ffmpeg's length counts the time before a late start, and
 * what an Opus file tells players to skip. A cut-off OGG file looks like a shorter recording.
 */
export async function readLength(path: string, log: string): Promise<number> {
  if (isDamagedMp4(log)) {
    // The header's length is that of the longest track, which may be one of subtitles.
    const track = videoLine(log) ? '0:V:0' : '0:a:0';
    const copy = await runFfmpeg(['-i', path, '-map', track, '-c', 'copy', '-f', 'null', '-']);
    return parseTimeFromFfmpegOutput(copy.log) ?? 0;
  }
  const start = Number(/Duration:.* start: ([\d.]+)/.exec(log)?.[1] ?? 0);
  const head = Buffer.from(await readMediaHeader(path));
  const opus = head.indexOf('OpusHead');
  const skipped = opus < 0 ? 0 : head.readUInt16LE(opus + 10) / 48_000;
  const length = Math.max(0, (parseDurationFromFfmpegOutput(log) ?? 0) - start - skipped);
  if (!length || !/Estimating duration|Input #0, avi/.test(log)) return length;
  const size = head.toString('latin1', 0, 4) === 'RIFF' ? head.readUInt32LE(4) : UNKNOWN_SIZE;
  return size < UNKNOWN_SIZE ? (length * size) / (await stat(path)).size : 0;
}

// Segments of films

export interface SegmentOptions {
  startTimeSec: number;
  /** Without it, the segment goes to the end of the film. */
  durationSec?: number;
  /** Copies the stream: quick and without loss, but the copy can only begin at a key frame. */
  copyCodec?: boolean;
  maxFps?: number;
  level?: string;
}

export async function sliceVideoSegment(
  inputPath: string,
  outputPath: string,
  { startTimeSec, durationSec = 0, copyCodec = false, maxFps, level }: SegmentOptions,
  cancelToken?: BuildCancelToken,
): Promise<TranscodeResult> {
  const encoder = copyCodec ? 'copy' : (await findHardwareAccelerators()).recommendedEncoder;
  const stretch = ['-ss', String(Math.max(0, startTimeSec)), '-i', inputPath, ...PLAYED_TRACKS];
  if (durationSec > 0) stretch.push('-t', String(durationSec));
  const encoding = copyCodec
    ? ['-c', 'copy']
    : await encodeH264(inputPath, encoder, startTimeSec > 0, { maxFps, levelOverride: level });
  const { result, log } = await runJob({
    args: ['-y', ...stretch, ...encoding],
    outputPath,
    encoder,
    describeFailure: describeBriefly('FFmpeg slice failed'),
    cancelToken,
  });
  if (!result.success) return result;
  const rest = (await readLength(inputPath, log)) - startTimeSec;
  const cutOff = describeCutOff(log, 0, durationSec > 0 ? Math.min(durationSec, rest) : rest);
  return cutOff ? { ...result, success: false, error: cutOff } : result;
}

async function encodeH264(
  inputPath: string,
  encoder: string,
  isCut: boolean,
  wishes: { maxFps?: number; levelOverride?: string },
): Promise<string[]> {
  const stream = await probeVideoStream(inputPath);
  const { profile, level, effectiveFps, needsFpsCap } = planH264Compat(stream, wishes);
  // A cut between two frames leaves a gap before the next one, which ffmpeg would fill by showing that frame twice.
  const sizing = isCut ? [`setpts=PTS-min(STARTPTS\\,1/${effectiveFps}/TB)`] : [];
  if (needsFpsCap) sizing.push(`fps=${effectiveFps}`);
  if (((stream.width ?? 0) | (stream.height ?? 0)) & 1) sizing.push(EVEN_SIZE_FILTER);
  const filters = filmFilters(stream, sizing);
  const keyFrames = gopFramesFor(1, effectiveFps);
  return [
    ...(filters.length > 0 ? ['-vf', filters.join(',')] : []),
    ...`-c:v ${encoder} -profile:v ${profile} -level:v ${level} -pix_fmt yuv420p`.split(' '),
    ...`-g ${keyFrames} -keyint_min ${keyFrames}`.split(' '),
    ...'-c:a aac -b:a 128k -ar 44100 -ac 2'.split(' '),
    ...soundFilters(stream),
    ...(encoder.includes('nvenc') ? ['-forced-idr', '1'] : []),
  ];
}
