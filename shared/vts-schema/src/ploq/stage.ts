/** A stage: the interactive layer over a video, an ending or the loading screen, and the entities placed on it. */
import { z } from 'zod';
import { clampedNumber } from './reading.ts';
import { StageAnimatedPropsSchema, StageDraggableConfigSchema, StagePolygonConfigSchema } from './stage-animation.ts';
import {
  StageLocalVariableSchema,
  StageOutputSchema,
  StageSignalEmitterSchema,
  StageSignalReceiverSchema,
  StageTriggerBindingSchema,
  StageVariableConditionSchema,
} from './stage-behaviour.ts';

/** The layout box of an entity: the device screen, the frame of the background, or a canvas entity. */
const StageAnchorModeSchema = z.enum(['device', 'reference', 'canvas']);
export type StageAnchorMode = z.infer<typeof StageAnchorModeSchema>;

/** Size (`w`, `h`) and offset of the centre from the layout box's centre (`x`, `y`), as fractions of that box. */
export const StageTransformSchema = z.object({
  x: clampedNumber(-0.5, 0.5).default(0),
  y: clampedNumber(-0.5, 0.5).default(0),
  w: clampedNumber(0, 1).default(0.16),
  h: clampedNumber(0, 1).default(0.06),
  rotation: clampedNumber(0, 360).default(0),
  lockAspectRatio: z.boolean().default(true),
  /** In logical pixels. Used only while `lockAspectRatio` is false. */
  fixedSize: z.object({ width: z.number().min(0), height: z.number().min(0) }).optional(),
});
export type StageTransform = z.infer<typeof StageTransformSchema>;

const sliceInset = () => clampedNumber(0, 500).default(12);

export const StageVisualConfigSchema = z.object({
  text: z.string().default(''),
  fontSize: clampedNumber(8, 72).default(14),
  fontColor: z.string().default('#f1f5f9'),
  fontWeight: z.enum(['normal', 'medium', 'bold']).default('normal'),
  textAlign: z.enum(['left', 'center', 'right']).default('center'),
  backgroundType: z.enum(['none', 'color', 'gradient', 'image']).default('none'),
  backgroundColor: z.string().default('#1e293b'),
  gradientColorEnd: z.string().default('#0f172a'),
  gradientAngle: clampedNumber(0, 360).default(90),
  backgroundAssetId: z.string().default(''),
  /** Absent means "asset". */
  backgroundSourceType: z.enum(['asset', 'variable']).optional(),
  backgroundVariableName: z.string().optional(),
  imageFit: z.enum(['cover', 'contain', 'fill', 'nine_slice']).default('contain'),
  nineSlice: z
    .object({ top: sliceInset(), right: sliceInset(), bottom: sliceInset(), left: sliceInset() })
    .prefault({}),
  borderRadius: clampedNumber(0, 2000).default(4),
  borderWidth: clampedNumber(0, 100).default(0),
  borderColor: z.string().default('#38bdf8'),

  // A theme's option style has these settings too. All are optional, since defaults would change older buttons.
  padding: clampedNumber(0, 500).optional(),
  lineClamp: clampedNumber(0, 100, { int: true }).optional(),
  backgroundFit: z.enum(['cover', 'contain', 'fill', 'repeat', 'center']).optional(),
  borderAssetId: z.string().optional(),
  borderSlice: clampedNumber(0, 500).optional(),
  shadowColor: z.string().optional(),
  shadowBlur: clampedNumber(0, 200).optional(),
  shadowX: clampedNumber(-100, 100).optional(),
  shadowY: clampedNumber(-100, 100).optional(),
  hoverBorderColor: z.string().optional(),
  hoverShadowColor: z.string().optional(),
  hoverShadowBlur: clampedNumber(0, 200).optional(),
  clickSoundAssetId: z.string().optional(),

  glowColor: z.string().default(''),
  opacity: clampedNumber(0, 1).default(1),
  blur: clampedNumber(0, 100).default(0),
  /** If true, lengths scale with the layout box, unless the size is fixed. If false, they are screen pixels. */
  normalizeVisual: z.boolean().default(true),
});
export type StageVisualConfig = z.infer<typeof StageVisualConfigSchema>;

const StageCanvasPresetRatioSchema = z.enum(['9:19.5', '16:9', '9:16', '4:3', '3:4', '1:1', '21:9', '19.5:9', 'free']);
export type StageCanvasPresetRatio = z.infer<typeof StageCanvasPresetRatioSchema>;

export const StageCanvasConfigSchema = z.object({
  aspectRatio: StageCanvasPresetRatioSchema.default('16:9'),
  /** In degrees. The rotation of the canvas's transform takes precedence. */
  orientation: z.enum(['0', '90', '180', '270']).default('0'),
});

export const StageSystemTextKeySchema = z.enum([
  'ending.headline',
  'ending.subtext',
  'ending.retry',
  'ending.starmap',
  'loading.message',
  'loading.button',
]);
export type StageSystemTextKey = z.infer<typeof StageSystemTextKeySchema>;

/** Where an entity's text comes from. With the source "none" it is the `text` of its visual. */
export const StageDataBindingSchema = z.object({
  sourceType: z.enum(['none', 'global_var', 'local_var', 'system_text']).default('none'),
  systemTextKey: StageSystemTextKeySchema.optional(),
  variableName: z.string().default(''),
  prefixText: z.string().default(''),
  suffixText: z.string().default(''),
});
export type StageDataBinding = z.infer<typeof StageDataBindingSchema>;

export const StageNumericInputSchema = z.object({
  sourceType: z.enum(['fixed', 'global_var', 'local_var']).default('fixed'),
  value: z.number().default(0),
  variableName: z.string().default(''),
});
export type StageNumericInput = z.infer<typeof StageNumericInputSchema>;

export const StageProgressConfigSchema = z.object({
  input: StageNumericInputSchema.prefault({}),
  /** The value at which the bar is full, or empty with `reverse`. */
  fullValue: StageNumericInputSchema.prefault({ value: 100 }),
  reverse: z.boolean().default(false),
  direction: z.enum(['left_to_right', 'right_to_left', 'bottom_to_top', 'top_to_bottom']).default('left_to_right'),
  /** Empty means the text colour of the visual. */
  fillColor: z.string().default(''),
  fillAssetId: z.string().default(''),
});
export type StageProgressConfig = z.infer<typeof StageProgressConfigSchema>;

export const StageVideoConfigSchema = z.object({
  sourceType: z.enum(['asset', 'variable']).default('asset'),
  assetId: z.string().default(''),
  variableName: z.string().default(''),
  posterAssetId: z.string().default(''),
  fit: z.enum(['cover', 'contain', 'fill']).default('cover'),
  muted: z.boolean().default(true),
  loop: z.boolean().default(true),
  autoplay: z.boolean().default(true),
});
export type StageVideoConfig = z.infer<typeof StageVideoConfigSchema>;

export const StageEntityTypeSchema = z.enum([
  'button',
  'image',
  'video',
  'lottie',
  'pag',
  'polygon',
  'qte',
  'counter',
  'canvas',
  'progress',
]);
export type StageEntityType = z.infer<typeof StageEntityTypeSchema>;

const referenceRatio = z.number().min(0).optional();

const UNNAMED_STICKER = '未命名贴片';

export const StageEntitySchema = z.object({
  id: z.string(),
  type: StageEntityTypeSchema.default('button'),
  name: z.string().default(UNNAMED_STICKER),
  anchorMode: StageAnchorModeSchema.default('reference'),
  /** Width divided by height of the background on which older works placed their buttons. */
  referenceRatio,
  anchorCanvasId: z.string().optional(),
  canvasConfig: StageCanvasConfigSchema.optional(),
  /** Entities with a higher number are drawn above others, and come first among the buttons that the theme places. */
  zIndex: z.number().default(10),
  isLocked: z.boolean().default(false),
  editorHidden: z.boolean().default(false),
  /** If true, the look follows the active theme. Only text and click sound are the entity's own. */
  styleInherit: z.boolean().optional(),
  /** "layout" lets the theme place the button; absent means "free". */
  layoutMode: z.enum(['layout', 'free']).optional(),
  // The former place, to which the entity returns when layout mode is switched off.
  freeTransform: StageTransformSchema.optional(),
  freeAnchor: z
    .object({ anchorMode: StageAnchorModeSchema, anchorCanvasId: z.string().optional(), referenceRatio })
    .optional(),
  /** Id of the entity with which this entity shares a row of the editor's timeline. */
  timelineTrackId: z.string().nullable().optional(),
  /** If true, clicks and touches go to the entities below. */
  ignoreEvents: z.boolean().default(false),
  defaultVisibility: z.enum(['visible', 'hidden', 'variable_match']).default('visible'),
  visibilityCondition: StageVariableConditionSchema.optional(),
  transform: StageTransformSchema.prefault({}),
  /** When the entity is shown, in seconds. -1 in `to` means no end. */
  timeWindow: z.object({ from: clampedNumber(0).default(0), to: clampedNumber(-1).default(-1) }).optional(),
  visual: StageVisualConfigSchema.prefault({}),
  progress: StageProgressConfigSchema.optional(),
  video: StageVideoConfigSchema.optional(),
  polygonConfig: StagePolygonConfigSchema.optional(),
  draggable: StageDraggableConfigSchema.optional(),
  animated: StageAnimatedPropsSchema.optional(),
  dataBinding: StageDataBindingSchema.prefault({}),
  emitters: z.array(StageSignalEmitterSchema).default([]),
  receivers: z.array(StageSignalReceiverSchema).default([]),
  triggerBinding: StageTriggerBindingSchema.prefault({}),
});
export type StageEntity = z.infer<typeof StageEntitySchema>;

/** A sticker's name, or an empty text if it has none. */
export const givenStickerName = ({ name }: Pick<StageEntity, 'name'>): string => (name === UNNAMED_STICKER ? '' : name);

export const UniversalStageDataSchema = z.object({
  version: z.literal(1).default(1),
  localVariables: z.array(StageLocalVariableSchema).default([]),
  entities: z.array(StageEntitySchema).default([]),
  /** The exits into the story graph. */
  outputs: z.array(StageOutputSchema).default([]),
  canvasMode: z.enum(['free', 'letterbox']).default('letterbox'),
  devicePresetId: z.string().optional(),
  deviceType: z.enum(['mobile', 'pc', 'tablet']).optional(),
  orientation: z.enum(['landscape', 'portrait']).optional(),
  baseWidth: z.number().optional(),
  baseHeight: z.number().optional(),
  /** Width divided by height of the background, stored so that it's known before the media loads; 0 if unknown. */
  bgNaturalRatio: z.number().default(0),
});
export type UniversalStageData = z.infer<typeof UniversalStageDataSchema>;
