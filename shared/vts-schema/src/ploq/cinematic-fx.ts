/** Cinematic effects of a node: short looks laid over the picture at its moments. */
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
  /** Absent leaves the duration to the player. */
  durationMs: z.int().min(80).max(2000).optional(),
});
export type CinematicClip = z.infer<typeof CinematicClipSchema>;

/** The moments of an interaction, for interaction nodes and themes. */
export const CinematicFxSchema = z.object({
  enter: CinematicClipSchema.optional(),
  /** Waiting for the player. */
  idle: CinematicClipSchema.optional(),
  /** Working on what the player said or wrote. */
  listening: CinematicClipSchema.optional(),
  /** Time is running out. */
  urgency: CinematicClipSchema.optional(),
  /** The choice is made. */
  hit: CinematicClipSchema.optional(),
  exit: CinematicClipSchema.optional(),
});
export type CinematicFx = z.infer<typeof CinematicFxSchema>;

export const SceneCinematicFxSchema = CinematicFxSchema.pick({ enter: true, exit: true });

/** No effects, shared by everyone who has none. */
export const EMPTY_CINEMATIC_FX: CinematicFx = Object.freeze({});

export function isCinematicClipActive(clip?: CinematicClip | null): clip is CinematicClip {
  return clip != null && clip.preset !== 'none';
}

/** An interaction node's effects in force: the theme's, unless the node has left them. */
export function resolveCinematicFx(
  themeFx: CinematicFx | null | undefined,
  nodeFx: CinematicFx | null | undefined,
  inheritThemeFx?: boolean,
): CinematicFx {
  return (inheritThemeFx === false ? nodeFx : themeFx) ?? EMPTY_CINEMATIC_FX;
}
