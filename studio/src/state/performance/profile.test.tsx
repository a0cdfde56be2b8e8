import { afterEach, expect, test, vi } from 'vitest';
import { getThumbnailUrl } from '../media/thumbnails.ts';
import { projectSaveController } from '../saving/saveController.ts';
import { classifyCpu, classifyGpu, classifyRam, probeBrowserGpu } from './hardware.ts';
import { BALANCED_KNOBS, ECO_KNOBS, getPerfState, QUALITY_KNOBS, setPerfState } from './knobs.ts';
import {
  applyPresetWithCpuGuard,
  deriveKnobs,
  initPerfProfile,
  pushToConsumers,
  resetPerfProfile,
  setPerfKnob,
  setPerfMode,
} from './profile.ts';

const STORAGE_KEY = 'vantoro.perf-profile.v1';
const workstation = {
  hasDedicatedGpu: true,
  gpuModel: 'GeForce RTX 4070',
  vramMb: 12288,
  totalRamGb: 32,
  cpuCores: 12,
  tier: 'dedicated',
  softwareRendering: false,
};

const initial = getPerfState();
afterEach(() => {
  resetPerfProfile();
  setPerfState(initial);
  pushToConsumers(initial.knobs);
  localStorage.clear();
});

test('the machine decides what is decoded, how often is saved and how much is kept', () => {
  const machine = (model: string, tier: 'dedicated' | 'integrated', cores: number, ramGb: number) => ({
    gpuClass: classifyGpu(model, tier, false),
    cpuClass: classifyCpu(cores),
    ramClass: classifyRam(ramGb),
  });
  expect(deriveKnobs(machine('RTX', 'dedicated', 8, 16))).toEqual(QUALITY_KNOBS);
  expect(deriveKnobs(machine('Intel UHD', 'integrated', 4, 8))).toEqual(BALANCED_KNOBS);
  const weak = machine('Google SwiftShader', 'dedicated', 2, 4);
  const pace = { saveDelayMs: 8000, transcodeThreads: 2, cloudDownloadConcurrency: 1 };
  expect(deriveKnobs(weak)).toEqual({ ...ECO_KNOBS, thumbnails: 'light', firstFrame: 'mount', ...pace });
  expect(applyPresetWithCpuGuard(QUALITY_KNOBS, weak)).toEqual({ ...QUALITY_KNOBS, ...pace });
  expect([classifyRam(15.9), classifyRam(7), classifyRam(Number.NaN), classifyCpu(0)]).toEqual([
    'normal',
    'tight',
    'normal',
    'normal',
  ]);
  expect(probeBrowserGpu()).toMatchObject({ hasDedicatedGpu: false });
});

test('choices are kept, out of range ones brought in; a failing graphics driver eases the automatic mode', async () => {
  let degrade = () => undefined as void;
  const apply = vi.fn<(settings: object) => Promise<unknown>>(async () => ({ ok: true }));
  vi.stubGlobal('vantoroDesktop', {
    getHardwareProfile: async () => workstation,
    onGpuCompositingDegraded: (listener: () => void) => void (degrade = listener),
    performance: { apply },
  });
  const setDelay = vi.spyOn(projectSaveController, 'setDelayMs');
  localStorage.setItem(STORAGE_KEY, '{"mode":"custom","knobs":{"saveDelayMs":5000}}');
  await initPerfProfile();
  expect(getPerfState()).toMatchObject({
    mode: 'custom',
    knobs: { ...QUALITY_KNOBS, saveDelayMs: 5000 },
    hasCustomKnobs: true,
    dims: { gpuClass: 'dedicated', source: 'desktop' },
  });
  expect(setDelay).toHaveBeenLastCalledWith(5000);
  expect(apply).toHaveBeenLastCalledWith({ thumbnailConcurrency: 2, transcodeThreads: 0 });

  setPerfKnob('thumbnailWidth', 1000);
  setPerfKnob('cloudDownloadConcurrency', Number.NaN);
  const custom = { ...QUALITY_KNOBS, saveDelayMs: 5000, thumbnailWidth: 720, cloudDownloadConcurrency: 1 };
  expect(JSON.parse(localStorage.getItem(STORAGE_KEY)!)).toEqual({ mode: 'custom', knobs: custom });
  const thumbnail = () => getThumbnailUrl(null, 'https://cdn/rain.png');
  expect(await thumbnail()).toBe('https://cdn/rain.png');
  setPerfMode('eco');
  expect(await thumbnail()).toBe('');
  degrade();
  expect(getPerfState()).toMatchObject({ mode: 'eco', hasCustomKnobs: true, dims: { gpuClass: 'dedicated' } });
  setPerfMode('custom');
  expect(getPerfState().knobs).toEqual(custom);

  resetPerfProfile();
  degrade();
  expect(getPerfState()).toMatchObject({
    knobs: {
      ...ECO_KNOBS,
      thumbnails: 'light',
      firstFrame: 'mount',
      thumbnailCacheSize: 500,
      firstFrameCacheSize: 300,
    },
    hasCustomKnobs: false,
  });

  localStorage.setItem(STORAGE_KEY, '{"mode":"turbo"}');
  await initPerfProfile();
  expect(getPerfState().mode).toBe('auto');
});
