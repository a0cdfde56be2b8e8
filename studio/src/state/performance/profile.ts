/**
 * Adapts the studio's background work to the hardware. The GPU class sets how much is decoded and animated. The CPU
 * class sets how often the work is saved, how many threads convert media and how many files are downloaded at once. The
 * memory class sets how large caches are.
 */
import { isPlainObject } from '#schema';
import { parseJson } from '#studio/platform/parseJson.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { setCloudDownloadConcurrency } from '../downloads/store.ts';
import { setFirstFramePerfConfig } from '../media/firstFrames.ts';
import { setThumbnailPerfConfig } from '../media/thumbnails.ts';
import { clampSaveDelay, projectSaveController } from '../saving/saveController.ts';
import { detectHardwareDimensions } from './hardware.ts';
import {
  BALANCED_KNOBS,
  clampConcurrency,
  ECO_KNOBS,
  getPerfState,
  type HardwareDimensions,
  type PerfKnobs,
  type PerfMode,
  type PerfPreset,
  PRESET_KNOBS,
  QUALITY_KNOBS,
  setPerfState,
} from './knobs.ts';

const PERF_MODES: readonly PerfMode[] = ['auto', 'quality', 'balanced', 'eco', 'custom'];
const STORAGE_KEY = 'vantoro.perf-profile.v1';

// From hardware to knobs

function pick<K extends keyof PerfKnobs>(knobs: PerfKnobs, ...names: K[]): Pick<PerfKnobs, K> {
  return Object.fromEntries(names.map((name) => [name, knobs[name]])) as Pick<PerfKnobs, K>;
}

const DECODING: Record<HardwareDimensions['gpuClass'], Partial<PerfKnobs>> = {
  dedicated: {},
  integrated: pick(
    BALANCED_KNOBS,
    'thumbnails',
    'thumbnailWidth',
    'thumbnailQuality',
    'firstFrameWidth',
    'hoverPreview',
    'flowGlowPreview',
  ),
  // First frames and thumbnails stay on, since the main process makes most of them.
  software: {
    ...pick(
      ECO_KNOBS,
      'thumbnailWidth',
      'thumbnailQuality',
      'thumbnailConcurrency',
      'firstFrameWidth',
      'firstFrameConcurrency',
      'hoverPreview',
      'nodeHoverPlay',
      'flowGlowPreview',
    ),
    ...pick(BALANCED_KNOBS, 'thumbnails'),
  },
};
const FULL_PACE = { saveDelayMs: 3000, transcodeThreads: 0, cloudDownloadConcurrency: 3 };
const PACE: Record<HardwareDimensions['cpuClass'], typeof FULL_PACE> = {
  strong: FULL_PACE,
  normal: FULL_PACE,
  weak: { saveDelayMs: 8000, transcodeThreads: 2, cloudDownloadConcurrency: 1 },
};
const CACHES: Record<HardwareDimensions['ramClass'], Partial<PerfKnobs>> = {
  ample: { thumbnailCacheSize: 500, firstFrameCacheSize: 300 },
  normal: { thumbnailCacheSize: 300, firstFrameCacheSize: 150 },
  tight: { thumbnailCacheSize: 120, firstFrameCacheSize: 80 },
};

type HardwareClasses = Pick<HardwareDimensions, 'gpuClass' | 'cpuClass' | 'ramClass'>;

export function deriveKnobs({ gpuClass, cpuClass, ramClass }: HardwareClasses): PerfKnobs {
  return { ...QUALITY_KNOBS, ...DECODING[gpuClass], ...PACE[cpuClass], ...CACHES[ramClass] };
}

/** Applies a preset, but keeps the values for this CPU class: a preset must not overload a weak processor. */
export function applyPresetWithCpuGuard(preset: PerfKnobs, dims: HardwareClasses | null): PerfKnobs {
  return { ...preset, ...(dims && PACE[dims.cpuClass]) };
}

const RANGES = {
  thumbnailWidth: [120, 720],
  thumbnailQuality: [30, 100],
  thumbnailConcurrency: [1, 4],
  thumbnailCacheSize: [30, 1000],
  firstFrameWidth: [120, 720],
  firstFrameConcurrency: [1, 4],
  firstFrameCacheSize: [20, 600],
  cloudDownloadConcurrency: [1, 6],
  transcodeThreads: [0, 16],
} as const;

function sanitizeKnobs(knobs: PerfKnobs): PerfKnobs {
  const sane = { ...knobs, saveDelayMs: clampSaveDelay(knobs.saveDelayMs) };
  for (const name of Object.keys(RANGES) as (keyof typeof RANGES)[]) {
    const [min, max] = RANGES[name];
    sane[name] = clampConcurrency(knobs[name], min, max);
  }
  return sane;
}

/** The knobs of the custom mode, once the author has changed one. They stay in memory while a preset is active. */
let customKnobs: Partial<PerfKnobs> | null = null;

function resolveKnobs(mode: PerfMode, dims: HardwareClasses | null): PerfKnobs {
  const derived = dims ? deriveKnobs(dims) : { ...BALANCED_KNOBS };
  if (mode === 'custom') return customKnobs ? sanitizeKnobs({ ...derived, ...customKnobs }) : derived;
  return mode === 'auto' || !dims ? derived : applyPresetWithCpuGuard(PRESET_KNOBS[mode satisfies PerfPreset], dims);
}

/** Passes the knobs to modules that work without a view. Views read the knobs from the state. */
export function pushToConsumers(knobs: PerfKnobs): void {
  setThumbnailPerfConfig({
    enabled: knobs.thumbnails !== 'off',
    width: knobs.thumbnailWidth,
    quality: knobs.thumbnailQuality,
    cacheSize: knobs.thumbnailCacheSize,
  });
  setFirstFramePerfConfig({
    mode: knobs.firstFrame,
    width: knobs.firstFrameWidth,
    concurrency: knobs.firstFrameConcurrency,
    cacheSize: knobs.firstFrameCacheSize,
  });
  projectSaveController.setDelayMs(knobs.saveDelayMs);
  setCloudDownloadConcurrency(knobs.cloudDownloadConcurrency);
  const { thumbnailConcurrency, transcodeThreads } = knobs;
  globalThis.vantoroDesktop?.performance.apply({ thumbnailConcurrency, transcodeThreads }).catch(() => undefined);
}

// Start-up

export async function initPerfProfile(): Promise<void> {
  const stored = readChoice();
  customKnobs = stored.mode === 'custom' ? stored.knobs : null;
  const dims = await detectHardwareDimensions().catch(() => null);
  putInForce(stored.mode, dims);
  globalThis.vantoroDesktop?.onGpuCompositingDegraded(() => {
    const { dims: known, mode } = getPerfState();
    if (known && mode === 'auto') putInForce('auto', forceSoftwareGpu(known));
  });
}

const forceSoftwareGpu = (dims: HardwareDimensions): HardwareDimensions => ({
  ...dims,
  gpuClass: 'software',
  gpuModel: dims.gpuModel || 'Software Rendering',
});

function putInForce(mode: PerfMode, dims: HardwareDimensions | null): void {
  const knobs = resolveKnobs(mode, dims);
  setPerfState({ dims, mode, knobs, hasCustomKnobs: customKnobs !== null });
  pushToConsumers(knobs);
}

// The author's choice

export function setPerfMode(mode: PerfMode): void {
  putInForce(mode, getPerfState().dims);
  storeChoice(mode);
}

/** Changes one knob and switches to the custom mode. The other knobs keep their current values. */
export function setPerfKnob<K extends keyof PerfKnobs>(name: K, value: PerfKnobs[K]): void {
  customKnobs = sanitizeKnobs({ ...getPerfState().knobs, [name]: value });
  setPerfMode('custom');
}

export function resetPerfProfile(): void {
  customKnobs = null;
  setPerfMode('auto');
}

function readChoice(): { mode: PerfMode; knobs: Partial<PerfKnobs> | null } {
  const choice = parseJson(readStoredText(STORAGE_KEY));
  const { mode, knobs } = isPlainObject(choice) ? choice : {};
  return { mode: PERF_MODES.find((known) => known === mode) ?? 'auto', knobs: isPlainObject(knobs) ? knobs : null };
}

const storeChoice = (mode: PerfMode) =>
  storeText(STORAGE_KEY, JSON.stringify({ mode, knobs: customKnobs ?? undefined }));
