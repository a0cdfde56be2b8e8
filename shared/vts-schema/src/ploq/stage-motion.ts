/** The animation settings of receivers: transitions, lasting states, programmed motions and press feedback. */
import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';
import { clampedNumber } from './reading.ts';

/** The built-in animations. Players show the first one for any unknown name. */
export const STAGE_ANIMATION_PRESETS = ['squash', 'fade_in', 'pulse', 'wobble', 'flip', 'shake'] as const;

export const StageExitAnimationPresetSchema = z.enum([
  'none',
  'fade_out',
  'scale_down',
  'slide_down',
  'slide_up',
  'pop_out',
]);

/** Changes the entity's look to these values and then back to its own. */
const StageVisualTransitionSchema = z.object({
  fontColor: z.string().optional().describe('目标文字色（过渡后回原色）'),
  backgroundColor: z.string().optional().describe('目标底色（过渡后回原色）'),
  opacity: clampedNumber(0, 1).optional().describe('目标透明度（过渡后回原值）'),
  durationSec: clampedNumber(0.05, 10).default(0.3).describe('单程过渡时长（秒）'),
});
export type StageVisualTransition = z.infer<typeof StageVisualTransitionSchema>;

/** Changes of an entity's look that last until its state is reset. */
const StageEntityStateSchema = z.object({
  scale: clampedNumber(0.1, 3).optional().describe('相对基础尺寸的缩放倍率（保持型，非一次性动画）'),
  opacity: clampedNumber(0, 1).optional().describe('透明度覆写'),
  fontColor: z.string().optional().describe('文字色覆写'),
  backgroundColor: z.string().optional().describe('底色覆写'),
  fontSize: clampedNumber(1, 200).optional().describe('字号覆写'),
  dx: clampedNumber(-1, 1).optional().describe('水平位置偏移（归一化中心偏移增量）'),
  dy: clampedNumber(-1, 1).optional().describe('垂直位置偏移（归一化中心偏移增量）'),
});
export type StageEntityState = z.infer<typeof StageEntityStateSchema>;

/** The properties a motion may animate. x, y, fontSize and blur are in pixels, rotation in degrees. */
const STAGE_MOTION_CHANNELS = [
  'scale',
  'scaleX',
  'scaleY',
  'x',
  'y',
  'rotation',
  'opacity',
  'backgroundColor',
  'fontColor',
  'borderColor',
  'fontSize',
  'blur',
] as const;
const StageMotionChannelSchema = z.enum(STAGE_MOTION_CHANNELS);
export type StageMotionChannel = z.infer<typeof StageMotionChannelSchema>;

const ChannelValueSchema = z.union([z.number(), z.string()]);

const StageMotionChannelTargetSchema = z.object({
  from: ChannelValueSchema.optional(),
  to: ChannelValueSchema.optional(),
  /** Pairs of a progress from 0 to 1 and the value there. */
  keyframes: z.array(z.tuple([ChannelValueSchema, ChannelValueSchema])).optional(),
});
export type StageMotionChannelTarget = z.infer<typeof StageMotionChannelTargetSchema>;

type MotionChannelsInput = Partial<Record<StageMotionChannel, z.input<typeof StageMotionChannelTargetSchema>>>;

/** Reports an unknown channel as an invalid key, so loading drops the step, action or receiver that contains it. */
const MotionChannelsSchema = z.preprocess<unknown, z.ZodType<MotionChannelsInput>, MotionChannelsInput>(
  (channels, context) => {
    for (const key of isPlainObject(channels) ? Object.keys(channels) : []) {
      const issues = StageMotionChannelSchema.safeParse(key).error?.issues;
      if (issues) context.issues.push({ code: 'invalid_key', origin: 'record', issues, input: key, path: [key] });
    }
    return channels;
  },
  z.partialRecord(StageMotionChannelSchema, StageMotionChannelTargetSchema),
);

const StageMotionSpringSchema = z.object({
  stiffness: clampedNumber(1, 2000).default(320),
  damping: clampedNumber(0, 200).default(22),
  mass: clampedNumber(0.1, 10).default(1),
});
export type StageMotionSpring = z.infer<typeof StageMotionSpringSchema>;

/** What happens when a motion ends: its last values stay, it runs back to the start, or the entity is reset at once. */
const StageMotionFillSchema = z.enum(['hold', 'reverse', 'none']);

/**
 * How a motion starts while another one runs: from the current values, from its own start, or not at all. Keyframes
 * never start from the current values.
 */
const StageMotionInterruptSchema = z.enum(['blend', 'restart', 'ignore']);

export const StageMotionLeafSpecSchema = z.object({
  id: z.string().optional(),
  kind: z.enum(['tween', 'spring']).default('tween'),
  /** "self" or the id of another entity of the same stage. */
  target: z.string().default('self'),
  channels: MotionChannelsSchema.describe(`键只能是 ${STAGE_MOTION_CHANNELS.join('、')}`).prefault({}),
  spring: StageMotionSpringSchema.optional(),
  durationSec: clampedNumber(0.01, 60).default(0.3),
  easing: z.string().optional(),
  fill: StageMotionFillSchema.default('none'),
  interrupt: StageMotionInterruptSchema.default('blend'),
  loop: z
    .object({
      count: clampedNumber(1, 1000, { int: true }).default(1),
      yoyo: z.boolean().default(false),
    })
    .optional(),
});
export type StageMotionLeafSpec = z.infer<typeof StageMotionLeafSpecSchema>;

/** A single motion, or a timeline that starts several at given times. */
export const StageMotionSpecSchema = z.object({
  ...StageMotionLeafSpecSchema.shape,
  kind: z.enum(['tween', 'spring', 'timeline']).default('tween'),
  steps: z.array(z.object({ atSec: clampedNumber(0, 3600), spec: StageMotionLeafSpecSchema })).optional(),
});
export type StageMotionSpec = z.infer<typeof StageMotionSpecSchema>;

export const StagePressFeedbackSchema = z.object({
  scale: clampedNumber(0.1, 3).default(0.92),
  backgroundColor: z.string().optional(),
  spring: StageMotionSpringSchema.optional(),
  repeat: z
    .object({
      enabled: z.boolean().default(false),
      intervalMs: clampedNumber(10, 60000, { int: true }).default(200),
    })
    .optional(),
});
export type StagePressFeedback = z.infer<typeof StagePressFeedbackSchema>;

/** Fields that receivers and their action items share. Each payload's description names its action type. */
export const stageAnimationParamFields = {
  animationAxis: z.enum(['x', 'y', 'both']).optional().describe('shake 位移轴：x 水平 / y 垂直 / both 双向（缺省 x）'),
  animationAmplitudePx: clampedNumber(0, 200).optional().describe('shake 位移振幅（px，缺省 10）'),
  animationIterations: clampedNumber(1, 20, { int: true }).optional().describe('动画循环次数（缺省 1）'),
  animationEasing: z.string().optional().describe('缓动函数（CSS easing，缺省 ease-in-out）'),
  visualTransition: StageVisualTransitionSchema.optional().describe('animate_visual 的过渡载荷'),
  entityState: StageEntityStateSchema.optional().describe('set_entity_state 的持久状态覆写载荷'),
  motionSpec: StageMotionSpecSchema.optional().describe(
    'play_motion 的动作规格载荷：tween 补间 / spring 弹簧 / timeline 时间轴编排',
  ),
  pressFeedback: StagePressFeedbackSchema.optional().describe(
    'press_feedback 高层语义载荷（写入期展开为标准 MotionSpec）',
  ),
};
