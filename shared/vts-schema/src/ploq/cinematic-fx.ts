/** Cinematic effects of a node: visual effects over the picture, each at a certain moment. */
import { z } from 'zod';

export const CinematicPresetSchema = z.enum([
  'none',
  'fade',
  'dipBlack',
  'shake',
  'flash',
  'blurScrim',
  'vignette',
  'grain',
  'desaturate',
  'heartbeat',
]);
export type CinematicPreset = z.infer<typeof CinematicPresetSchema>;

export const CinematicIntensitySchema = z.enum(['s', 'm', 'l']);
export type CinematicIntensity = z.infer<typeof CinematicIntensitySchema>;

export const CinematicClipSchema = z.object({
  preset: CinematicPresetSchema.default('none'),
  intensity: CinematicIntensitySchema.default('m'),
  /** If absent, the player chooses the duration. */
  durationMs: z.int().min(80).max(2000).optional(),
});
export type CinematicClip = z.infer<typeof CinematicClipSchema>;

/** The effects of an interaction node or a theme, one for each moment of an interaction. */
export const CinematicFxSchema = z.object({
  enter: CinematicClipSchema.optional(),
  /** While the interaction waits for the viewer. */
  idle: CinematicClipSchema.optional(),
  /** While the viewer answers by speaking or typing. */
  listening: CinematicClipSchema.optional(),
  /** While the time is running out. */
  urgency: CinematicClipSchema.optional(),
  /** When the viewer has chosen. */
  hit: CinematicClipSchema.optional(),
  exit: CinematicClipSchema.optional(),
});
export type CinematicFx = z.infer<typeof CinematicFxSchema>;

export const SceneCinematicFxSchema = CinematicFxSchema.pick({ enter: true, exit: true });

export const EMPTY_CINEMATIC_FX: CinematicFx = Object.freeze({});

export function isCinematicClipActive(clip?: CinematicClip | null): clip is CinematicClip {
  return clip != null && clip.preset !== 'none';
}

/** Finds the effects of an interaction node: the theme's, unless the node doesn't inherit them. */
export function resolveCinematicFx(
  themeFx: CinematicFx | null | undefined,
  nodeFx: CinematicFx | null | undefined,
  inheritThemeFx?: boolean,
): CinematicFx {
  return (inheritThemeFx === false ? nodeFx : themeFx) ?? EMPTY_CINEMATIC_FX;
}
