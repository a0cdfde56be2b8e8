// Finds ffmpeg, and what it can do on this machine. Each ability is tested once, in the background, and then cached.
import { execFile } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import type { HardwareProbeResult } from '../bridge/records.ts';

interface Run {
  program: string;
  args: string[];
  timeoutMs: number;
}
interface Outcome {
  succeeded: boolean;
  output: string;
}
/** A probe: it yields each program run that it needs, and is given the outcome. */
export type Enquiry<T> = Generator<Run, T, Outcome>;

function askedOnce<T>(enquire: () => Enquiry<T>): () => Promise<T> {
  let answer: Promise<T> | undefined;
  return () => (answer ??= answerInBackground(enquire()));
}

async function answerInBackground<T>(enquiry: Enquiry<T>): Promise<T> {
  let step = enquiry.next();
  while (!step.done) {
    const { program, args, timeoutMs } = step.value;
    const outcome = await new Promise<Outcome>((resolve) => {
      const child = execFile(program, args, { timeout: timeoutMs, windowsHide: true }, (error, output) =>
        resolve({ succeeded: !error, output }),
      );
      child.stdin?.end();
    });
    step = enquiry.next(outcome);
  }
  return step.value;
}

// The program

let resources = '/';
export const setMediaResources = (folder: string): void => void (resources = folder);

/**
 * Every place where ffmpeg may be, the best first. The search path is read here, since some systems would look into the
 * current folder first. That may be a work from elsewhere, whose programs must never run.
 */
export function ffmpegPlaces(resourcesFolder: string): string[] {
  const name = process.platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  const within = (folder: string, ...places: string[]) => places.map((place) => join(folder, place, name));
  return [
    ...within(resourcesFolder, 'ffmpeg', 'ffmpeg/bin', '.'),
    ...(process.env.PATH ?? '')
      .split(delimiter)
      .filter(isAbsolute)
      .flatMap((folder) => within(folder, '.')),
  ];
}

let ffmpegPath: string | undefined;
export const findFfmpeg = (): string | undefined =>
  (ffmpegPath ??= ffmpegPlaces(resources).find((path) => existsSync(path) && statSync(path).isFile()));

const INSTALL_COMMANDS: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'winget install Gyan.FFmpeg',
  darwin: 'brew install ffmpeg',
};

/** Throws with instructions to install ffmpeg if there is none. */
export function getFfmpegPath(): string {
  const path = findFfmpeg();
  if (path) return path;
  const command = INSTALL_COMMANDS[process.platform] ?? 'sudo apt install ffmpeg';
  throw new Error(`未找到 FFmpeg，无法处理视频和音频。请安装后重新启动 Studio：${command}`);
}

// What ffmpeg can do

/** The timeout is long, since a wrong answer would be cached until the studio ends. */
const LISTING = { args: ['-encoders'], timeoutMs: 30_000 };

const findListed = (name: string, listing = LISTING) =>
  askedOnce(function* (): Enquiry<boolean> {
    const program = findFfmpeg();
    // Without ffmpeg, pictures are made by `sharp`, which can write WebP.
    if (!program) return true;
    const { output } = yield { program, ...listing };
    return output.includes(name);
  });

export const findLibwebpSupport = findListed('libwebp');
export const findToneMapping = findListed('zscale', { ...LISTING, args: ['-filters'] });

/** In order of preference. `hwaccel` is the decoder that goes with the encoder. */
const HARDWARE_ENCODERS: { encoder: string; hwaccel?: string; gpuDescription: string }[] = [
  { encoder: 'h264_nvenc', hwaccel: 'cuda', gpuDescription: 'NVIDIA NVENC (CUDA 硬件加速)' },
  { encoder: 'h264_nvenc', hwaccel: 'd3d11va', gpuDescription: 'NVIDIA NVENC (DirectX 11 硬件加速)' },
  { encoder: 'h264_nvenc', gpuDescription: 'NVIDIA NVENC 硬件加速' },
  { encoder: 'h264_qsv', hwaccel: 'qsv', gpuDescription: 'Intel QuickSync (QSV 硬件加速)' },
  { encoder: 'h264_qsv', gpuDescription: 'Intel QuickSync 硬件加速' },
  { encoder: 'h264_amf', hwaccel: 'd3d11va', gpuDescription: 'AMD AMF (DirectX 11 硬件加速)' },
  { encoder: 'h264_amf', gpuDescription: 'AMD AMF 硬件加速' },
  { encoder: 'h264_videotoolbox', hwaccel: 'videotoolbox', gpuDescription: 'Apple Silicon VideoToolbox 硬件加速' },
  { encoder: 'h264_videotoolbox', gpuDescription: 'Apple VideoToolbox 硬件加速' },
];

const SOFTWARE_ONLY: HardwareProbeResult = {
  recommendedEncoder: 'libx264',
  recommendedHwaccel: 'none',
  availableEncoders: [],
  gpuDescription: 'CPU 软件编解码 (libx264)',
  hasGpuAcceleration: false,
};

/** Tests an encoder with a moment of black: ffmpeg also lists encoders that the machine can't run. */
function* testEncoderAvailable(program: string, encoder: string, hwaccel?: string): Enquiry<boolean> {
  const source = ['-f', 'lavfi', '-i', 'color=c=black:s=256x256:d=0.04'];
  const args = [...(hwaccel ? ['-hwaccel', hwaccel] : []), ...source, '-c:v', encoder, '-f', 'null', '-'];
  return (yield { program, args, timeoutMs: 4000 }).succeeded;
}

export function* enquireHardware(program = findFfmpeg()): Enquiry<HardwareProbeResult> {
  if (!program) return SOFTWARE_ONLY;
  const { output: listing } = yield { program, ...LISTING };
  const software = listing.includes('libx264') ? ['libx264'] : [];
  for (const { encoder, hwaccel, gpuDescription } of HARDWARE_ENCODERS) {
    if (!listing.includes(encoder) || !(yield* testEncoderAvailable(program, encoder, hwaccel))) continue;
    return {
      recommendedEncoder: encoder,
      recommendedHwaccel: hwaccel ?? 'auto',
      availableEncoders: [encoder, ...software],
      gpuDescription,
      hasGpuAcceleration: true,
    };
  }
  return { ...SOFTWARE_ONLY, availableEncoders: software };
}

export const findHardwareAccelerators = askedOnce(enquireHardware);
