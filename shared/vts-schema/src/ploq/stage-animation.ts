/** Settings that only some entities have: dragging, Lottie and PAG playback, polygons and their flowing glow. */
import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';
import { clampedNumber } from './reading.ts';

const seconds = () => clampedNumber(0, 7200);

const StageReboundModeSchema = z.enum(['none', 'on_miss', 'always']);

const StageReboundSpeedSchema = z.enum(['slow', 'normal', 'fast', 'instant']);

/** The target of a dragged entity. Placed like an entity: centre offset and size are fractions of the layout box. */
export const StageTargetZoneSchema = z.object({
  enabled: z.boolean().default(true),
  x: clampedNumber(-0.5, 0.5).default(0.3),
  y: clampedNumber(-0.5, 0.5).default(0),
  w: clampedNumber(0, 1).default(0.18),
  h: clampedNumber(0, 1).default(0.065),
  snapOnOverlap: z.boolean().default(true),
  overlapThreshold: clampedNumber(0.1, 1).default(0.5),
});

/** Resistance while an entity is dragged outside the corridor between start and target. */
export const StageDampingConfigSchema = z.object({
  enabled: z.boolean().default(false),
  intensity: clampedNumber(1, 10).default(5),
  corridorHalfWidth: clampedNumber(0.001, 0.5).default(0.008),
  maxStretch: clampedNumber(0.01, 5).default(3),
});

/** How a dragged entity turns. Its pivot is given in entity widths and heights from its own centre. */
export const StageRadialPivotSchema = z.preprocess(
  migrateTurn,
  z.object({
    pivotX: clampedNumber(-5, 5).default(-0.5),
    pivotY: clampedNumber(-5, 5).default(0),
    direction: z.enum(['clockwise', 'counter_clockwise']).default('clockwise'),
    maxAngleDeg: clampedNumber(1, 360).default(90),
    startAngleDeg: clampedNumber(-360, 360).default(0),
    targetAngleDeg: clampedNumber(-360, 360).default(90),
    allowReverse: z.boolean().default(true),
  }),
);

/**
 * Older works have only the target angle. Some were saved since, with the defaults "clockwise" and 90° beside a target
 * that is negative, or too far for them.
 */
function migrateTurn(raw: unknown): unknown {
  if (!isPlainObject(raw) || raw.targetAngleDeg === undefined) return raw;
  const turn = Number(raw.targetAngleDeg) - Number(raw.startAngleDeg ?? 0);
  const derived = { ...(turn < 0 && { direction: 'counter_clockwise' }), ...(turn && { maxAngleDeg: Math.abs(turn) }) };
  const isNegative = raw.direction === 'clockwise' && turn < 0 && Number(raw.targetAngleDeg) < 0;
  const isMisread = (raw.maxAngleDeg ?? 90) === 90 && (isNegative || Math.abs(turn) > 90);
  return isMisread ? { ...raw, ...derived } : { ...derived, ...raw };
}

export const StageDraggableConfigSchema = z
  .object({
    enabled: z.boolean().default(false),
    type: z.enum(['translate', 'rotate']).default('translate'),
    targetZone: StageTargetZoneSchema.optional(),
    damping: StageDampingConfigSchema.optional(),
    radialPivot: StageRadialPivotSchema.optional(),
    reboundMode: StageReboundModeSchema.default('on_miss'),
    reboundSpeed: StageReboundSpeedSchema.default('normal'),
    /** Older works describe the rebound with this field and the next one. */
    reboundOnRelease: z.boolean().default(true),
    reboundDurationSec: clampedNumber(0, 5).default(0.25),
  })
  .overwrite((drag) =>
    drag.reboundMode === 'on_miss' && !drag.reboundOnRelease ? { ...drag, reboundMode: 'none' } : drag,
  );
export type StageDraggableConfig = z.infer<typeof StageDraggableConfigSchema>;

export const StagePlayModeSchema = z.enum(['standard', 'segmented_loop', 'frozen_init']);
export type StagePlayMode = z.infer<typeof StagePlayModeSchema>;

export const StageEndBehaviorSchema = z.enum(['freeze_last_frame', 'freeze_first_frame', 'freeze_at_time', 'loop']);
export type StageEndBehavior = z.infer<typeof StageEndBehaviorSchema>;

/** An intro that plays once, and the part that repeats after it. */
export const StageSegmentedConfigSchema = z.object({
  introEndSec: seconds().default(1),
  loopStartSec: seconds().default(1),
  loopEndSec: seconds().default(5),
});
export type StageSegmentedConfig = z.infer<typeof StageSegmentedConfigSchema>;

/** The value of a motion stream that sets the animation's time. */
export const StageMotionMappingSchema = z.enum(['progress', 'angle', 'x_axis', 'y_axis']);

/** What an animation does after a motion stream has stopped controlling it. */
export const StageTakeoverEndBehaviorSchema = z.enum(['freeze_current', 'resume_playback', 'play_to_end']);

/** The part of an animation that a motion stream scrubs. An end of -1 means the end of the animation. */
export const StageScrubTimeRangeSchema = z.object({
  startSec: seconds().default(0),
  endSec: clampedNumber(-1, 7200).default(-1),
});

export const StageAnimatedPropsSchema = z.object({
  format: z.enum(['lottie', 'pag']).default('lottie'),
  assetId: z.string().default(''),
  playMode: StagePlayModeSchema.default('standard'),
  autoplay: z.boolean().default(true),
  speed: clampedNumber(0.1, 5).default(1),
  endBehavior: StageEndBehaviorSchema.default('loop'),
  freezeTimeSec: seconds().default(0),
  segmentedConfig: StageSegmentedConfigSchema.optional(),
  /** A continuous signal, or the id of a draggable entity, that scrubs the animation. */
  listenMotionSignal: z.string().default(''),
  motionMapping: StageMotionMappingSchema.default('progress'),
  scrubTimeRange: StageScrubTimeRangeSchema.optional(),
  takeoverEndBehavior: StageTakeoverEndBehaviorSchema.default('freeze_current'),
  variableBinding: z
    .object({ variableName: z.string(), min: z.number().default(0), max: z.number().default(100) })
    .optional(),
});
export type StageAnimatedProps = z.infer<typeof StageAnimatedPropsSchema>;

/** A vertex as a fraction of the entity's own box, measured from its top left corner. */
const StagePolygonPointSchema = z.object({
  id: z.string(),
  name: z.string().default(''),
  x: clampedNumber(0, 1).default(0),
  y: clampedNumber(0, 1).default(0),
});
export type StagePolygonPoint = z.infer<typeof StagePolygonPointSchema>;

export const DEFAULT_STAGE_POLYGON_POINTS: readonly Readonly<StagePolygonPoint>[] = [
  { id: 'pt_1', name: '左上', x: 0, y: 0 },
  { id: 'pt_2', name: '右上', x: 1, y: 0 },
  { id: 'pt_3', name: '右下', x: 1, y: 1 },
  { id: 'pt_4', name: '左下', x: 0, y: 1 },
];

/** The polygon's shape at a time of the stage. Between two visible keyframes the shape is interpolated. */
const PolygonKeyframeSchema = z.object({
  time: seconds().default(0),
  visible: z.boolean().default(true),
  points: z.array(StagePolygonPointSchema).default([]),
});
export type PolygonKeyframe = z.infer<typeof PolygonKeyframeSchema>;

const PolygonBakeMetaSchema = z.object({
  refTimeSec: seconds().default(0),
  scopeStartSec: seconds().default(0),
  scopeEndSec: seconds().default(0),
  sampleFps: clampedNumber(1, 60, { int: true }).default(15),
});

const FlowEffectTypeSchema = z.enum([
  'laser_circuit',
  'neon_pulse',
  'shimmer_sweep',
  'orbit_particles',
  'energy_shield',
  'inward_rings',
  'vertical_scan',
  'radar_fan',
  'outline_draw',
  'alternating_edges',
  'wave_curtain',
  'ripple_fill',
  'electric_arc',
  'vertex_rays',
  'tile_wave',
]);

export const FlowGlowConfigSchema = z.object({
  enabled: z.boolean().default(true),
  effectType: FlowEffectTypeSchema.default('laser_circuit'),
  presetId: z.string().optional(),
  primaryColor: z.string().default('#38bdf8'),
  secondaryColor: z.string().default('#818cf8'),
  strokeWidth: clampedNumber(1, 20).default(2.5),
  glowRadius: clampedNumber(0, 30).default(6),
  speed: clampedNumber(0.2, 5).default(1.5),
  fillOpacity: clampedNumber(0, 1).default(0.12),
});
export type FlowGlowConfig = z.infer<typeof FlowGlowConfigSchema>;

export const StagePolygonConfigSchema = z.object({
  points: z.array(StagePolygonPointSchema).prefault(() => DEFAULT_STAGE_POLYGON_POINTS.map((point) => ({ ...point }))),
  lockPoints: z.boolean().default(false),
  /** The vertex selected in the editor. */
  activePointId: z.string().default(''),
  glowEffect: FlowGlowConfigSchema.optional(),
  keyframes: z.array(PolygonKeyframeSchema).optional(),
  bakeMeta: PolygonBakeMetaSchema.optional(),
});
