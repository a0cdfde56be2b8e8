// Reads what a film is like, and plans its conversion so that phones, web views and desktops all play the result.
import { type BuildCancelToken, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import { runFfmpeg } from './ffmpegJob.ts';
import { findToneMapping } from './ffmpegProgram.ts';
import { stateOf } from './sourceDigests.ts';

export interface VideoStream {
  fps?: number;
  /** Set for a film without a steady rate: the rate to convert it to. */
  evenFps?: number;
  /** In pixels, after rotation. */
  width?: number;
  height?: number;
  hasAlpha?: boolean;
  /** Set for transparent films in VP8 or VP9, whose transparency ffmpeg's own decoders drop. */
  decoder?: string;
  soundTracks?: number;
  isMono?: boolean;
  isInterlaced?: boolean;
  /** The transfer curve of an HDR film, if this ffmpeg can convert it for ordinary screens. */
  hdrCurve?: string;
  /** The colour matrix to assume for a film that names none. */
  assumedMatrix?: 'bt601' | 'bt709';
}

interface Probe {
  state: string;
  stream: VideoStream;
  /** Set if ffmpeg finds no picture, as in a sound file. */
  problem?: string;
}

/** Caches probes by path. Otherwise the export of an unchanged work would mostly wait for ffmpeg. */
const probed = new Map<string, Probe>();

/** Reads what a film is like. Throws if ffmpeg finds no picture. */
export async function probeBuildVideo(inputPath: string, cancelToken?: BuildCancelToken): Promise<VideoStream> {
  const { stream, problem } = await probe(inputPath, cancelToken);
  if (problem) throw new Error(problem);
  return stream;
}

export const probeVideoStream = (inputPath: string): Promise<VideoStream> =>
  probe(inputPath).then(
    ({ stream }) => stream,
    () => ({}),
  );

async function probe(inputPath: string, cancelToken?: BuildCancelToken): Promise<Probe> {
  const state = await stateOf(inputPath);
  const known = probed.get(inputPath);
  if (known?.state === state) return known;

  // Without an output ffmpeg describes the file and ends with a failure.
  const { log } = await runFfmpeg(['-hide_banner', '-i', inputPath], cancelToken);
  if (cancelToken?.isCancelled) throw new Error(TRANSCODE_CANCELLED);
  const problem = videoLine(log) ? undefined : `无法读取视频流: ${inputPath}\n${log.slice(-500)}`;
  const found = { state, stream: await describeStream(log), problem };
  if (log.includes('At least one output file')) probed.set(inputPath, found);
  return found;
}

async function describeStream(log: string): Promise<VideoStream> {
  const line = videoLine(log);
  const size = parseDimensionsFromFfmpegOutput(log);
  const hasAlpha = /\b(?:(?:yuva|gbrap|rgba|bgra)\w*|argb|abgr)\b/i.test(line) || /alpha_mode\s*:\s*1\b/i.test(log);
  const decoder = /Video: vp9\b/.test(line) ? 'libvpx-vp9' : /Video: vp8\b/.test(line) ? 'libvpx' : undefined;
  const fps = parseFpsFromFfmpegOutput(log);
  return {
    fps,
    evenFps: findEvenFps(line, fps),
    ...size,
    hasAlpha,
    decoder: hasAlpha ? decoder : undefined,
    soundTracks: log.match(/Stream.*Audio:/g)?.length ?? 0,
    isMono: /Audio:.*, (?:mono|1 channels)/.test(/Stream.*Audio:.*/.exec(log)?.[0] ?? ''),
    isInterlaced: /(?:top|bottom)[a-z ]* first/.test(line),
    hdrCurve: !hasAlpha && (await findToneMapping()) ? /arib-std-b67|smpte2084/.exec(line)?.[0] : undefined,
    // Transparent films become WebM, for which browsers assume the matrix that WebM and RGB films have already.
    assumedMatrix: hasAlpha && (decoder || !line.includes('yuva')) ? undefined : assumeMatrix(line, size.height),
  };
}

/**
 * Guesses the colour matrix of a film that names none. Browsers assume BT.601 for the full range of values ("pc"), which
 * webcams write. ffmpeg converts RGB with BT.601.
 */
function assumeMatrix(line: string, height = 0): VideoStream['assumedMatrix'] {
  if (/, (?:gbr|0?rgb|0?bgr|pal8)/.test(line)) return 'bt601';
  if (/bt709|bt2020|smpte170m|bt470bg[,)]/.test(line)) return undefined;
  if (/Video: (?:mjpeg|vp9|av1)\b|\(pc(?:, [a-z ]+)?\)/.test(line)) return 'bt601';
  // For other films browsers go by the stored lines, and phones store an upright film lying on its side.
  const { height: storedLines = 0 } = parseDimensionsFromFfmpegOutput(line);
  return storedLines >= 720 ? 'bt709' : height >= 720 ? 'bt601' : undefined;
}

/** ffmpeg's line about a film's picture. Music may hold a cover, which is none. */
export const videoLine = (log: string): string => /Stream.*Video:(?!.*attached pic).*/.exec(log)?.[0] ?? '';

export function parseFpsFromFfmpegOutput(log: string): number | undefined {
  const fps = Number((/([\d.]+)\s+fps\b/.exec(videoLine(log)) ?? /([\d.]+)\s+tbr\b/.exec(log))?.[1]);
  return fps > 0 && fps <= 1000 ? fps : undefined;
}

/**
 * Finds a rate for a film that has no steady one, such as a phone's or a browser's recording. Without it ffmpeg repeats
 * frames to match the shortest distance between two ("tbr"), up to 1000 a second, which phones can't play. Older
 * versions also end such a film with its last frame, even if that stands for seconds.
 */
function findEvenFps(line: string, fps?: number): number | undefined {
  const [, number, thousands] = /([\d.]+)(k?) tbr\b/.exec(line) ?? [];
  const finest = Number(number) * (thousands ? 1000 : 1);
  if (!finest || (fps && finest < fps * 1.01)) return undefined;
  // Interlaced films count their half pictures.
  const isDoubled = fps && Math.abs(finest / fps - 2) < 0.02;
  return isDoubled ? fps : Math.min(finest, 60);
}

/** The size after turning: phones store an upright film lying on its side, with a note to turn it. */
export function parseDimensionsFromFfmpegOutput(log: string): { width?: number; height?: number } {
  const [, width, height] = /\b(\d{2,5})x(\d{2,5})\b/.exec(videoLine(log))?.map(Number) ?? [];
  if (!width || !height) return {};
  const turned = Number(/rotation of (-?[\d.]+) degrees/.exec(log)?.[1] ?? 0);
  return Math.abs(Math.round(turned)) % 180 === 90 ? { width: height, height: width } : { width, height };
}

/** Seconds. */
export function parseDurationFromFfmpegOutput(log: string): number | undefined {
  const [, hours, minutes, seconds] = /Duration:\s*(\d+):(\d+):(\d+(?:\.\d+)?)/.exec(log)?.map(Number) ?? [];
  return hours === undefined ? undefined : hours * 3600 + minutes! * 60 + seconds!;
}

const MISSED_SECONDS = 0.5;
/** Fewer frames that can't be decoded are a short fault in a film that is otherwise whole. */
const MANY_FRAMES = 25;

/** What ffmpeg logs for a cut-off film. A whole one can seem cut off too, if other tracks are longer or time jumps. */
const CUT_FILM =
  /: partial file|\[avi.*Packet corrupt|\[flv.*Packet (?:corrupt|mismatch)|File ended prematurely|\[matroska.*(?:EBML|element)/;

/** Tells whether a large part of a complete MP4, MOV or M4A can't be decoded, as after a broken download. */
export function isDamagedMp4(log: string): boolean {
  const lost = log.matchAll(/Invalid data found.*(?:\s+Last message repeated (\d+))?/g);
  const count = [...lost].reduce((sum, [, again = 0]) => sum + 1 + Number(again), 0);
  return count >= MANY_FRAMES && log.includes('Input #0, mov') && !CUT_FILM.test(log);
}

/** The seconds that ffmpeg has written. */
export function parseTimeFromFfmpegOutput(log: string): number | undefined {
  const [, hours, minutes, seconds] = [...log.matchAll(/time=(\d+):(\d+):(\d+\.\d+)/g)].at(-1)?.map(Number) ?? [];
  return hours === undefined ? undefined : hours * 3600 + minutes! * 60 + seconds!;
}

/** Seconds of picture in the output. Its sound may go on, since some formats take any bytes for sound. */
function pictureLength(log: string): number {
  const frames = /.*frame= *(\d+)/s.exec(log)?.[1];
  const fps = /Output #0.*? ([\d.]+) fps/s.exec(log)?.[1];
  return frames && fps ? Number(frames) / Number(fps) : Infinity;
}

/** Returns an error message if the source is incomplete. ffmpeg converts what there is and reports success. */
export function describeCutOff(
  log: string,
  tailPadSec = 0,
  length = parseDurationFromFfmpegOutput(log),
): string | undefined {
  const end = parseTimeFromFfmpegOutput(log);
  const isDamaged = isDamagedMp4(log);
  const isCut = isDamaged || CUT_FILM.test(log);
  if (!length || end === undefined || (videoLine(log) && !isCut)) return undefined;
  const read = Math.max(0, (isDamaged ? Math.min(end, pictureLength(log)) : end) - tailPadSec);
  if (length - read <= MISSED_SECONDS) return undefined;
  const format = /Audio: (\w+)/.exec(log)?.[1];
  // Sounds in the containers of films may have chapters or lyrics that last longer.
  if (read && /Input #0, (?:mov|matroska)/.test(log) && !isCut) return undefined;
  if (!read && format && !isCut) return `无法解码这种格式（${format}），请另存为 MP3 或 WAV 后重新导入。`;
  return `文件不完整：应有 ${length.toFixed(1)} 秒，只能读出 ${read.toFixed(1)} 秒，请重新复制或导入该文件。`;
}

/** Picks the first video and sound track, as browsers do. ffmpeg would pick the sound with the most channels. */
export const PLAYED_TRACKS = ['-map', '0:V:0', '-map', '0:a:0?'];

/** Drops metadata: phones note where a film or memo was made, which its audience must not learn. */
export const WITHOUT_METADATA = ['-map_metadata', '-1'];

/** Narrower pictures keep their width. */
export const scaleFilter = (maxWidth: number): string => `scale='min(${maxWidth},iw)':-2`;

export const isUpright = ({ width = 0, height = 0 }: VideoStream): boolean => height > width;

/** "720p" means 1280 × 720 for landscape films, and 720 × 1280 for upright ones. */
export const fitFilter = (maxSide: number, stream: VideoStream): string =>
  isUpright(stream) ? `scale=-2:'min(${maxSide},ih)'` : scaleFilter(maxSide);

/** The filters of a film's picture: deinterlacing, then size, then colours, which are quicker on a small picture. */
export const filmFilters = (stream: VideoStream, sizing: string[], colours = videoColours(stream)): string[] => [
  ...(stream.isInterlaced ? ['bwdif=mode=send_frame:deint=interlaced'] : []),
  ...sizing,
  ...colours,
];

const toneMapping = (curve: string, matrix: string): string =>
  `setparams=color_primaries=bt2020:color_trc=${curve}:colorspace=bt2020nc,zscale=t=linear:npl=203,format=gbrpf32le,` +
  'zscale=p=bt709,tonemap=mobius:param=0.8:peak=5:desat=0,' +
  `zscale=t=bt709:m=${matrix}:r=tv,format=yuv420p`;

function videoColours({ hdrCurve, assumedMatrix, hasAlpha }: VideoStream): string[] {
  if (hdrCurve) return [toneMapping(hdrCurve, 'bt709')];
  if (!assumedMatrix) return [];
  // Marks the result as BT.709, since browsers take a small film without marks for BT.601.
  const marks = 'setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709';
  if (assumedMatrix === 'bt709') return [marks];
  return [
    'scale=in_color_matrix=bt601:out_color_matrix=bt709:out_range=tv',
    hasAlpha ? 'format=yuva420p' : 'format=yuv420p',
    marks,
  ];
}

/** The filters for a still: pictures need square pixels, and the colours of BT.601. */
export function stillFilter(stream: VideoStream, maxWidth: number): string {
  const { hdrCurve, assumedMatrix = 'auto' } = stream;
  const toBt601 = `scale=in_color_matrix=${assumedMatrix}:out_color_matrix=bt601`;
  const colours = hdrCurve ? toneMapping(hdrCurve, '170m') : toBt601;
  return filmFilters(stream, ['scale=iw*sar:ih', 'setsar=1', scaleFilter(maxWidth)], [colours]).join(',');
}

export const decoding = ({ decoder }: VideoStream): string[] => (decoder ? ['-c:v', decoder] : []);

/** Makes stereo from a single channel as loud as browsers play it. ffmpeg's own way is 3 dB quieter. */
export function soundFilters({ isMono }: VideoStream, tailPadSec = 0): string[] {
  const filters = [isMono && 'pan=stereo|c0=c0|c1=c0', tailPadSec > 0 && `apad=pad_dur=${tailPadSec}`].filter(Boolean);
  return filters.length > 0 ? ['-af', filters.join(',')] : [];
}

// H.264

/** H.264 needs an even width and height. */
export const EVEN_SIZE_FILTER = 'scale=trunc(iw/2)*2:trunc(ih/2)*2';

const ASSUMED_FPS = 25;
const ASSUMED_WIDTH = 1920;
const ASSUMED_HEIGHT = 1080;

/** The limits of H.264 levels: blocks of 16 × 16 pixels in a frame, and in a second. */
const LEVEL_LIMITS = [
  { idc: 30, maxFs: 1620, maxMbps: 40_500 },
  { idc: 31, maxFs: 3600, maxMbps: 108_000 },
  { idc: 32, maxFs: 5120, maxMbps: 216_000 },
  { idc: 40, maxFs: 8192, maxMbps: 245_760 },
  { idc: 42, maxFs: 8704, maxMbps: 522_240 },
  { idc: 50, maxFs: 22_080, maxMbps: 589_824 },
  { idc: 51, maxFs: 36_864, maxMbps: 983_040 },
  { idc: 52, maxFs: 36_864, maxMbps: 2_073_600 },
];

function requiredLevelIdc(width: number, height: number, fps: number): number {
  const frame = Math.max(1, Math.ceil(width / 16)) * Math.max(1, Math.ceil(height / 16));
  const rate = frame * Math.max(1, fps);
  return LEVEL_LIMITS.find(({ maxFs, maxMbps }) => maxFs >= frame && maxMbps >= rate)?.idc ?? 52;
}

const formatLevel = (idc: number): string => `${Math.floor(idc / 10)}.${idc % 10}`;

const isAboveZero = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;

/** The distance between key frames, in frames. */
export const gopFramesFor = (seconds: number | undefined, fps: number | undefined): number =>
  Math.max(1, Math.round((isAboveZero(seconds) ? seconds : 1) * (isAboveZero(fps) ? fps : ASSUMED_FPS)));

export interface H264Plan {
  profile: string;
  level: string;
  effectiveFps: number;
  needsFpsCap: boolean;
}

export interface H264Wishes {
  /** Pixels of the longer side. */
  maxSide?: number;
  /** 0 keeps the film's own rate. */
  maxFps?: number;
  levelOverride?: string;
}

export function planH264Compat(
  { width = ASSUMED_WIDTH, height = ASSUMED_HEIGHT, evenFps, fps = ASSUMED_FPS }: VideoStream,
  { maxSide = Infinity, maxFps = 30, levelOverride = 'auto' }: H264Wishes = {},
): H264Plan {
  const rate = evenFps ?? fps;
  const isTooFast = maxFps > 0 && rate > maxFps;
  const needsFpsCap = isTooFast || evenFps !== undefined;
  const effectiveFps = isTooFast ? maxFps : rate;
  const scale = Math.min(1, maxSide / Math.max(width, height));
  // Hardware encoders refuse a level that is too low for the picture, so the author's choice can only raise it.
  const chosenIdc = Math.round(Number(levelOverride) * 10) || 0;
  const level = formatLevel(Math.max(chosenIdc, requiredLevelIdc(width * scale, height * scale, effectiveFps)));
  return { profile: 'high', level, effectiveFps, needsFpsCap };
}
