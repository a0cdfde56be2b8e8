/** How a stage behaves: gestures emit signals, receivers answer them with actions, outputs lead back into the story. */
import { z } from 'zod';
import { clampedNumber, freeMap, VariableValueSchema } from './reading.ts';
import {
  FlowGlowConfigSchema,
  StageEndBehaviorSchema,
  StageMotionMappingSchema,
  StagePlayModeSchema,
  StageScrubTimeRangeSchema,
  StageSegmentedConfigSchema,
  StageTakeoverEndBehaviorSchema,
} from './stage-animation.ts';
import { STAGE_ANIMATION_PRESETS, StageExitAnimationPresetSchema, stageAnimationParamFields } from './stage-motion.ts';

/** The built-in signals of stage, media and countdown. COUNTDOWN_PROGRESS is a continuous stream from 1 to 0. */
export const STAGE_SYSTEM_SIGNALS = {
  COUNTDOWN_START: 'SYS:COUNTDOWN_START',
  COUNTDOWN_TICK: 'SYS:COUNTDOWN_TICK',
  COUNTDOWN_PROGRESS: 'SYS:COUNTDOWN_PROGRESS',
  COUNTDOWN_END: 'SYS:COUNTDOWN_END',
  STAGE_ENTER: 'SYS:STAGE_ENTER',
  MEDIA_START: 'SYS:MEDIA_START',
  MEDIA_END: 'SYS:MEDIA_END',
} as const;

const STAGE_LISTEN_SOURCE_TYPES = [
  'signal',
  'stage_enter',
  'time_elapsed',
  'time_video',
  'variable',
  'media_start',
  'media_end',
  'countdown_start',
  'countdown_tick',
  'countdown_progress',
  'countdown_end',
] as const;
const StageListenSourceTypeSchema = z.enum(STAGE_LISTEN_SOURCE_TYPES);
export type StageListenSourceType = z.infer<typeof StageListenSourceTypeSchema>;

const STAGE_EMITTER_EVENTS = [
  'click',
  'double_click',
  'hold',
  'hold_stream',
  'press',
  'release',
  'drag_move',
  'drag_reach_target',
  'drag_release',
  'anim_start',
  'anim_complete',
  'entity_enter',
  'entity_exit',
] as const;
const StageEmitterEventSchema = z.enum(STAGE_EMITTER_EVENTS);
export type StageEmitterEvent = z.infer<typeof StageEmitterEventSchema>;

/** "append", "backspace", "truncate" and "length" work on the value as text. */
const StageVariableMutationOperatorSchema = z.enum([
  'set',
  'add',
  'sub',
  'mul',
  'div',
  'append',
  'backspace',
  'truncate',
  'length',
]);
export type StageVariableMutationOperator = z.infer<typeof StageVariableMutationOperatorSchema>;

const StageVariableMutationSchema = z.object({
  variableName: z.string(),
  operator: StageVariableMutationOperatorSchema.default('add'),
  value: VariableValueSchema.default(1),
});

export const StageSignalEmitterSchema = z.object({
  id: z.string().optional(),
  event: StageEmitterEventSchema.default('click'),
  signalName: z.string().default(''),
  delaySec: clampedNumber(0, 7200).default(0),
  /** How often "hold_stream" repeats. */
  intervalMs: clampedNumber(10, 60000, { int: true }).default(100),
  mutation: StageVariableMutationSchema.optional(),
});
export type StageSignalEmitter = z.infer<typeof StageSignalEmitterSchema>;

export const StageVariableConditionSchema = z.object({
  id: z.string().optional(),
  variableName: z.string().default(''),
  operator: z.enum(['==', '!=', '>', '>=', '<', '<=']).default('=='),
  compareType: z.enum(['value', 'variable']).default('value'),
  compareValue: VariableValueSchema.default(0),
  compareVariable: z.string().default(''),
});
export type StageVariableCondition = z.infer<typeof StageVariableConditionSchema>;

export const StageMultiConditionSchema = z.object({
  matchType: z.enum(['all', 'any']).default('all'),
  conditions: z.array(StageVariableConditionSchema).default([]),
});
export type StageMultiCondition = z.infer<typeof StageMultiConditionSchema>;

const StageTriggerModeSchema = z.enum(['none', 'output', 'system']);

export const StageSystemActionTypeSchema = z.enum(['retry', 'starmap', 'restart']);
export type StageSystemActionType = z.infer<typeof StageSystemActionTypeSchema>;

/** What a click, or a reached drag target, does without any signal. */
export const StageTriggerBindingSchema = z.object({
  mode: StageTriggerModeSchema.default('none'),
  outputId: z.string().optional(),
  systemAction: StageSystemActionTypeSchema.optional(),
});

const STAGE_ACTION_TYPES = [
  'play_animation',
  'play_audio',
  'show_entity',
  'hide_entity',
  'toggle_visibility',
  'modify_variable',
  // The older name of "modify_variable"; loading renames it.
  'mutate_variable',
  'trigger_output',
  'emit_signal',
  'system_retry',
  'system_starmap',
  'system_restart',
  // The next five actions follow the continuous values of the signal that their receiver listens to.
  'takeover_animation',
  'stream_opacity',
  'stream_rotation',
  'stream_audio_pulse',
  'stream_audio_varispeed',
  'switch_play_mode',
  'switch_glow_preset',
  'mutate_glow_style',
  'trigger_glow_burst',
  'plugin_action',
  'animate_visual',
  'set_entity_state',
  'reset_entity_state',
  'play_motion',
  'press_feedback',
] as const;
const StageActionTypeSchema = z.enum(STAGE_ACTION_TYPES);
export type StageActionType = z.infer<typeof StageActionTypeSchema>;

/** Fields that receivers and their action items share, in two groups to keep the order of the stored fields. */
const playbackFields = {
  signalName: z.string().default(''),
  delaySec: clampedNumber(0, 7200).default(0),
  ...stageAnimationParamFields,
  targetPlayMode: StagePlayModeSchema.default('standard'),
  targetPlaySpeed: clampedNumber(0.1, 5).default(1),
  targetEndBehavior: StageEndBehaviorSchema.default('loop'),
  targetFreezeTimeSec: clampedNumber(0, 7200).default(0),
  targetSegmentedConfig: StageSegmentedConfigSchema.optional(),
  animationPreset: z
    .string()
    .describe(`${STAGE_ANIMATION_PRESETS.join('、')}；show_entity 还可用 none`)
    .default('squash'),
  animationIntensity: z.enum(['subtle', 'normal', 'strong', 'intense']).default('normal'),
  animationDuration: clampedNumber(0.05, 10).default(0.5),
  exitAnimationPreset: StageExitAnimationPresetSchema.default('fade_out'),
  exitDurationSec: clampedNumber(0.05, 5).default(0.3),
};
const targetFields = {
  targetOutputId: z.string().default(''),
  /** The chapter that "system_restart" goes to; 0 is the first. */
  targetChapterIndex: clampedNumber(0, 9999, { int: true }).default(0),
  /** Makes index 0 follow this chapter when chapters move. Without an id, 0 always means the start of the story. */
  targetChapterUnitId: z.string().optional(),
  targetGlowEffect: FlowGlowConfigSchema.optional(),
  glowBurstPreset: z.enum(['shockwave', 'sparkle', 'flash']).optional(),
  pluginId: z.string().optional(),
  pluginActionId: z.string().optional(),
  payload: freeMap(z.unknown()).optional(),
  variableMutation: StageVariableMutationSchema.optional(),
};

export const StageReceiverActionItemSchema = z.object({
  id: z.string().optional(),
  actionType: StageActionTypeSchema.default('play_animation'),
  ...playbackFields,
  audioAssetId: z.string().default(''),
  ...targetFields,
});
export type StageReceiverActionItem = z.infer<typeof StageReceiverActionItemSchema>;

/** Listens to one source and runs its `actions`. If there are none, the receiver's own fields are the only action. */
export const StageSignalReceiverSchema = z.object({
  id: z.string().optional(),
  listenSourceType: StageListenSourceTypeSchema.default('signal'),
  listenSignal: z.string().default(''),
  /** A single condition, ignored once `variableConditions` names a variable. */
  variableCondition: StageVariableConditionSchema.optional(),
  variableConditions: StageMultiConditionSchema.optional(),
  timeThreshold: clampedNumber(0, 7200).default(0),
  timeOperator: z.enum(['>=', '==', '<=']).default('>='),
  actionType: StageActionTypeSchema.default('play_animation'),
  ...playbackFields,
  motionMapping: StageMotionMappingSchema.default('progress'),
  takeoverEndBehavior: StageTakeoverEndBehaviorSchema.default('freeze_current'),
  streamOpacityRange: z
    .object({ min: clampedNumber(0, 1).default(0), max: clampedNumber(0, 1).default(1) })
    .prefault({}),
  streamRotationRange: z.object({ startDeg: z.number().default(0), targetDeg: z.number().default(90) }).prefault({}),
  streamAudioSteps: clampedNumber(1, 100, { int: true }).default(10),
  /** A sound whose speed and pitch follow the drag. It pauses when nothing has moved for `decayMs`. */
  streamAudioVarispeedConfig: z
    .object({
      mode: z.enum(['loop_friction', 'scoped_progress']).default('loop_friction'),
      sensitivity: clampedNumber(0.1, 5).default(1),
      pitchRange: z
        .object({ min: clampedNumber(0.1, 1).default(0.5), max: clampedNumber(1, 4).default(2) })
        .prefault({}),
      decayMs: clampedNumber(10, 1000, { int: true }).default(120),
    })
    .prefault({}),
  scrubTimeRange: StageScrubTimeRangeSchema.optional(),
  audioAssetId: z.string().default(''),
  /** The sound for dragging backward; empty means `audioAssetId`. */
  reverseAudioAssetId: z.string().default(''),
  ...targetFields,
  actions: z.array(StageReceiverActionItemSchema).default([]),
});
export type StageSignalReceiver = z.infer<typeof StageSignalReceiverSchema>;

export const StageLocalVariableSchema = z.object({
  id: z.string().optional(),
  name: z.string(),
  label: z.string().optional(),
  type: z.enum(['string', 'number', 'boolean']).default('number'),
  defaultValue: VariableValueSchema.default(0),
  description: z.string().default(''),
  /** "extension" marks a result variable, which is removed once the view that declares it is no longer mounted. */
  source: z.enum(['author', 'extension']).optional(),
  extensionId: z.string().optional(),
  viewId: z.string().optional(),
});
export type StageLocalVariable = z.infer<typeof StageLocalVariableSchema>;

/** A condition on a variable, used by options and stage outputs. */
export const PloqConditionSchema = z.object({
  variableName: z.string(),
  operator: z.enum(['>=', '<=', '>', '<', '==', '!=']),
  value: VariableValueSchema,
});
export type PloqCondition = z.infer<typeof PloqConditionSchema>;

/** A change of a story variable, made when an option or a stage output is taken. */
export const PloqVariableEffectSchema = z.object({
  variableName: z.string(),
  operator: z.enum(['+', '-', '*', '/', '=']),
  value: VariableValueSchema,
});
export type PloqVariableEffect = z.infer<typeof PloqVariableEffectSchema>;

export const StageOutputSchema = z.object({
  id: z.string(),
  name: z.string(),
  requiredConditions: z.array(PloqConditionSchema).default([]),
  variableEffects: z.array(PloqVariableEffectSchema).default([]),
});
export type StageOutput = z.infer<typeof StageOutputSchema>;
