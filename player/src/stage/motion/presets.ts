/** The ready-made animations that authors pick by name, written as ordinary motions. */
import type { StageAnimationParams } from '#core';
import {
  type STAGE_ANIMATION_PRESETS,
  StageMotionLeafSpecSchema,
  type StageMotionChannel,
  type StageMotionLeafSpec,
  type StageVisualTransition,
} from '#schema';

/**
 * Multiplies how far the presets that use it depart from rest. presetMotion takes 1 for a name
 * that is not listed.
 */
const STRENGTHS: Partial<Record<string, number>> = { subtle: 0.5, normal: 1, strong: 1.6, intense: 2.4 };

/** Values by progress, from 0 to 1. */
type Keyframes = Record<number, number>;
type Channels = Partial<Record<StageMotionChannel, Keyframes>>;
type Preset = (strength: number, params: StageAnimationParams) => Channels;

/** Swings that grow weaker towards the end. */
const swings = (reach: number): Keyframes => ({
  0: 0,
  0.15: -reach,
  0.35: reach * 0.85,
  0.55: -reach * 0.55,
  0.75: reach * 0.3,
  0.9: -reach * 0.12,
  1: 0,
});

/**
 * The two axes change by opposite amounts: at strength 1, scaleX peaks at 1.14 while scaleY dips
 * to 0.86. Unknown preset names also play this one.
 */
const squash: Preset = (strength) => ({
  scaleX: { 0: 1, 0.3: 1 + 0.14 * strength, 0.6: 1 - 0.06 * strength, 1: 1 },
  scaleY: { 0: 1, 0.3: 1 - 0.14 * strength, 0.6: 1 + 0.06 * strength, 1: 1 },
});

/**
 * The prefix exit_ has meaning beyond the name: presetMotion then holds the last value, and Mover
 * marks the entity as leaving, so that endExit can clear the animation. A new exit must carry it.
 */
const PRESETS: Record<(typeof STAGE_ANIMATION_PRESETS)[number], Preset> & Record<string, Preset> = {
  squash,
  fade_in: () => ({ opacity: { 0: 0, 1: 1 } }),
  pulse: (strength) => ({ scale: { 0: 1, 0.5: 1 + 0.12 * strength, 1: 1 } }),
  wobble: (strength) => ({ rotation: swings(7 * strength) }),
  /** A full turn around the vertical axis. */
  flip: () => ({
    scaleX: Object.fromEntries(Array.from({ length: 17 }, (_, i) => [i / 16, Math.cos((i / 8) * Math.PI)])),
  }),
  // The default axis moves x alone, and an axis that is neither x nor y moves both. With 10 px at
  // strength 1.6, the first swing reaches -16 and the next 13.6, in the author's pixels.
  shake(strength, { axis = 'x', amplitudePx = 10 }) {
    const path = swings(amplitudePx * strength);
    return { ...(axis !== 'y' && { x: path }), ...(axis !== 'x' && { y: path }) };
  },
  exit_fade_out: () => ({ opacity: { 0: 1, 1: 0 } }),
  exit_scale_down: () => ({ opacity: { 0: 1, 1: 0 }, scale: { 0: 1, 1: 0.4 } }),
  exit_slide_down: () => ({ opacity: { 0: 1, 1: 0 }, y: { 0: 0, 1: 48 } }),
  exit_slide_up: () => ({ opacity: { 0: 1, 1: 0 }, y: { 0: 0, 1: -48 } }),
  // Opacity stays at 1 until 0.4, so the swelling to 1.14 at 0.35 is seen before the fade.
  exit_pop_out: () => ({ opacity: { 0: 1, 0.4: 1, 1: 0 }, scale: { 0: 1, 0.35: 1.14, 1: 0.2 } }),
};

export function presetMotion(
  name: string,
  intensity: string,
  durationSec: number,
  params: StageAnimationParams = {},
): StageMotionLeafSpec {
  // A plain lookup would also find inherited names such as toString; hasOwn sends those to squash
  // too.
  const preset = Object.hasOwn(PRESETS, name) ? PRESETS[name]! : squash;
  const channels = Object.entries(preset(STRENGTHS[intensity] ?? 1, params));
  // Object.entries turns each progress into a string and lists 0 and 1 before the fractions, so
  // the order of the pairs says nothing about progress.
  return StageMotionLeafSpecSchema.parse({
    channels: Object.fromEntries(
      channels.map(([channel, keyframes]) => [channel, { keyframes: Object.entries(keyframes) }]),
    ),
    durationSec,
    easing: params.easing ?? 'ease-in-out',
    interrupt: 'restart',
    // An entity that has left stays hidden until it is removed.
    fill: name.startsWith('exit_') ? 'hold' : 'none',
    ...(params.iterations && { loop: { count: params.iterations } }),
  });
}

/** Changes the entity to the given looks and back. */
export function transitionMotion({ durationSec, ...looks }: StageVisualTransition): StageMotionLeafSpec {
  // Looks that are present but undefined are dropped, or they would become channels without a
  // target.
  const channels = Object.entries(looks).filter(([, value]) => value !== undefined);
  return StageMotionLeafSpecSchema.parse({
    channels: Object.fromEntries(channels.map(([channel, to]) => [channel, { to }])),
    durationSec,
    easing: 'ease-in-out',
    fill: 'reverse',
  });
}
