import type { CinematicIntensity, CinematicPreset } from '#schema';

export interface CinematicPresetSpec {
  /** Whether the effect covers or changes the film. */
  target: 'surface' | 'screen';
  /** Whether the effect lasts, instead of playing once. */
  continuous: boolean;
  defaultDurationMs: number;
  /** The strength at each level; for "desaturate" it is the saturation that remains. */
  intensity: Readonly<Record<CinematicIntensity, number>>;
}

type Preset = Exclude<CinematicPreset, 'none'>;

const once = (
  target: CinematicPresetSpec['target'],
  defaultDurationMs: number,
  s: number,
  m: number,
  l: number,
): CinematicPresetSpec => ({ target, continuous: false, defaultDurationMs, intensity: { s, m, l } });

const lasting = (target: CinematicPresetSpec['target'], s: number, m: number, l: number): CinematicPresetSpec => ({
  target,
  continuous: true,
  defaultDurationMs: 0,
  intensity: { s, m, l },
});

/** The cinematic effects that a node can play, in the order of the pickers. */
export const PRESET_SPECS: Readonly<Record<Preset, CinematicPresetSpec>> = {
  fade: once('surface', 260, 0.45, 0.7, 1),
  dipBlack: once('surface', 320, 0.7, 0.9, 1),
  flash: once('surface', 140, 0.25, 0.45, 0.7),
  shake: once('screen', 200, 3, 6, 10),
  blurScrim: lasting('screen', 4, 10, 20),
  vignette: lasting('surface', 0.35, 0.55, 0.78),
  grain: lasting('surface', 0.04, 0.07, 0.11),
  desaturate: lasting('screen', 0.7, 0.4, 0),
  heartbeat: lasting('screen', 1.008, 1.018, 1.032),
};

export function listCinematicPresets(): Preset[] {
  return Object.keys(PRESET_SPECS) as Preset[];
}

export function isContinuousPreset(preset: string): boolean {
  return Object.hasOwn(PRESET_SPECS, preset) && PRESET_SPECS[preset as Preset].continuous;
}

/** Whether a point lies in a rectangle, edges included. Undefined without a rectangle or a finite point. */
export function rectContains(
  rect: { left: number; top: number; right: number; bottom: number } | null | undefined,
  x: number,
  y: number,
): boolean | undefined {
  if (!rect || !Number.isFinite(x) || !Number.isFinite(y)) return undefined;
  return rect.left <= x && x <= rect.right && rect.top <= y && y <= rect.bottom;
}
