/** The current performance limits. The performance profile sets them; expensive features read them. */
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

export interface PerfKnobs {
  thumbnails: 'off' | 'light' | 'full';
  thumbnailWidth: number;
  /** Percent. */
  thumbnailQuality: number;
  thumbnailConcurrency: number;
  thumbnailCacheSize: number;
  /** When a story node loads the first frame of its video: never, under the pointer, or at once. */
  firstFrame: 'off' | 'hover' | 'mount';
  firstFrameWidth: number;
  firstFrameConcurrency: number;
  firstFrameCacheSize: number;
  hoverPreview: 'off' | 'static' | 'video';
  nodeHoverPlay: boolean;
  flowGlowPreview: 'off' | 'hover' | 'auto';
  saveDelayMs: number;
  cloudDownloadConcurrency: number;
  /** The converter's threads; 0 lets it choose. */
  transcodeThreads: number;
}

export const QUALITY_KNOBS: PerfKnobs = {
  thumbnails: 'full',
  thumbnailWidth: 360,
  thumbnailQuality: 80,
  thumbnailConcurrency: 2,
  thumbnailCacheSize: 500,
  firstFrame: 'mount',
  firstFrameWidth: 480,
  firstFrameConcurrency: 2,
  firstFrameCacheSize: 300,
  hoverPreview: 'video',
  nodeHoverPlay: true,
  flowGlowPreview: 'auto',
  saveDelayMs: 3000,
  cloudDownloadConcurrency: 3,
  transcodeThreads: 0,
};

export const BALANCED_KNOBS: PerfKnobs = {
  ...QUALITY_KNOBS,
  thumbnails: 'light',
  thumbnailWidth: 280,
  thumbnailQuality: 70,
  thumbnailCacheSize: 300,
  firstFrameWidth: 320,
  firstFrameCacheSize: 150,
  hoverPreview: 'static',
  flowGlowPreview: 'hover',
};

export const ECO_KNOBS: PerfKnobs = {
  ...BALANCED_KNOBS,
  thumbnails: 'off',
  thumbnailWidth: 240,
  thumbnailQuality: 60,
  thumbnailConcurrency: 1,
  thumbnailCacheSize: 120,
  firstFrame: 'hover',
  firstFrameWidth: 240,
  firstFrameConcurrency: 1,
  firstFrameCacheSize: 80,
  nodeHoverPlay: false,
};

export const PRESET_KNOBS = { quality: QUALITY_KNOBS, balanced: BALANCED_KNOBS, eco: ECO_KNOBS } as const;
export type PerfPreset = keyof typeof PRESET_KNOBS;
export type PerfMode = 'auto' | PerfPreset | 'custom';

export function clampConcurrency(value: number, min: number, max: number): number {
  return Number.isFinite(value) ? Math.min(max, Math.max(min, Math.round(value))) : min;
}

export interface HardwareDimensions {
  gpuClass: 'dedicated' | 'integrated' | 'software';
  cpuClass: 'strong' | 'normal' | 'weak';
  ramClass: 'ample' | 'normal' | 'tight';
  gpuModel: string;
  vramMb: number;
  cpuCores: number;
  ramGb: number;
  source: 'desktop' | 'browser';
}

export interface PerfState {
  /** Null until the hardware is detected. */
  dims: HardwareDimensions | null;
  mode: PerfMode;
  knobs: PerfKnobs;
  /** Whether there are values that the author has set by hand. A restart in another mode than `custom` drops them. */
  hasCustomKnobs: boolean;
}

const store = createSignalStore<PerfState>({
  dims: null,
  mode: 'auto',
  knobs: BALANCED_KNOBS,
  hasCustomKnobs: false,
});

export const getPerfState = store.get;
export const setPerfState = (patch: Partial<PerfState>): void => store.set((state) => ({ ...state, ...patch }));
export const usePerfState = (): PerfState => useSignalStore(store);
