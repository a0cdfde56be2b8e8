/** Branches of older nodes: "standard" buttons or "advanced" canvases. Opening a work moves them onto the stage. */
import { z } from 'zod';
import { InteractionLayoutOverrideSchema, InteractionLayoutSchema, OPTION_STYLE_FIELDS } from './interaction-layout.ts';
import { clampedNumber } from './reading.ts';
import { PloqConditionSchema, PloqVariableEffectSchema } from './stage-behaviour.ts';

/** Centre and size, as fractions of the canvas. */
const piecePlace = (width: number, height: number) => ({
  x: clampedNumber(-0.5, 0.5).default(0),
  y: clampedNumber(-0.5, 0.5).default(0),
  w: clampedNumber(0, 1).default(width),
  h: clampedNumber(0, 1).default(height),
  rotation: clampedNumber(0, 360).default(0),
  lockAspectRatio: z.boolean().default(true),
});

export const AdvancedImageEntitySchema = z.object({
  type: z.literal('image'),
  entityId: z.string(),
  assetId: z.string().default(''),
  ...piecePlace(0.2, 0.2),
  optionClickSound: z.string().default(''),
});

type OptionStyleField = (typeof OPTION_STYLE_FIELDS)[number];
const optionStyleShape = Object.fromEntries(
  OPTION_STYLE_FIELDS.map((field) => [field, InteractionLayoutSchema.shape[field]]),
) as Pick<typeof InteractionLayoutSchema.shape, OptionStyleField>;

export const AdvancedButtonEntitySchema = z.object({
  type: z.literal('button'),
  entityId: z.string(),
  ...piecePlace(0.16, 0.06),
  ...optionStyleShape,
  optionFontSize: clampedNumber(8, 64).default(14),
});
export type AdvancedButtonEntity = z.infer<typeof AdvancedButtonEntitySchema>;

const AdvancedEntitySchema = z.discriminatedUnion('type', [AdvancedImageEntitySchema, AdvancedButtonEntitySchema]);
export type AdvancedEntity = z.infer<typeof AdvancedEntitySchema>;

const AdvancedBranchCanvasSchema = z.object({
  entities: z.array(AdvancedEntitySchema).default([]),
  canvasMode: z.enum(['free', 'letterbox']).default('letterbox'),
  bgType: z.enum(['image', 'video']).default('image'),
  bgImageAssetId: z.string().default(''),
  bgVideoAssetId: z.string().default(''),
  /** Width over height of the reference background; 0 if unknown. */
  bgNaturalRatio: z.number().default(0),
  /** What positions are relative to: the device box ("container") or the visible background ("image"). */
  coordinateMode: z.enum(['container', 'image']).default('container'),
  devicePresetId: z.string().default('pc-16-9'),
  orientation: z.enum(['landscape', 'portrait']).default('landscape'),
});
export type AdvancedBranchCanvas = z.infer<typeof AdvancedBranchCanvasSchema>;

/** All conditions must hold for the option to be offered; the effects apply when it is chosen. */
const consequences = {
  requiredConditions: z.array(PloqConditionSchema).default([]),
  variableEffects: z.array(PloqVariableEffectSchema).default([]),
};

export const StandardPloqOptionSchema = z.object({
  type: z.literal('standard'),
  id: z.string(),
  text: z.string(),
  ...consequences,
  /** If false, the fields of `layoutOverride` replace those of the inherited layout. */
  inheritLayout: z.boolean().default(true),
  layoutOverride: InteractionLayoutOverrideSchema.default({}),
});
export type StandardPloqOption = z.infer<typeof StandardPloqOptionSchema>;

export const AdvancedPloqOptionSchema = z.object({
  type: z.literal('advanced'),
  id: z.string(),
  text: z.string().default(''),
  ...consequences,
  advanced: AdvancedBranchCanvasSchema.prefault({}),
});
export type AdvancedPloqOption = z.infer<typeof AdvancedPloqOptionSchema>;

/** The oldest options have no type and are standard ones. */
export const PloqOptionSchema = z.preprocess(
  (option) =>
    typeof option === 'object' && option !== null && !('type' in option) ? { ...option, type: 'standard' } : option,
  z.discriminatedUnion('type', [StandardPloqOptionSchema, AdvancedPloqOptionSchema]),
);
export type PloqOption = z.infer<typeof PloqOptionSchema>;
