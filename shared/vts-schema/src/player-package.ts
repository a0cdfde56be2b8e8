/** The player package: a work in a flat format, for players that don't know the authoring format. */
import { z } from 'zod';
import { CinematicIntensitySchema, CinematicPresetSchema } from './ploq/cinematic-fx.ts';
import { freeMap, VariableValueSchema } from './ploq/reading.ts';
import { EndingTypeSchema } from './ploq/scene.ts';

const percent = z.int().min(0).max(100);

export const VtsManifestSchema = z.object({
  vtsVersion: z.string(),
  runtimeVersion: z.string(),
  gameId: z.string(),
  title: z.string(),
  description: z.string(),
  orientation: z.enum(['portrait', 'landscape']),
  /** Empty when the work has no entry scene. */
  startNodeId: z.string(),
  cover: z.string(),
  poster: z.string(),
  genres: z.array(z.string()),
  language: z.string(),
  estimatedMinutes: z.number(),
  ageRating: z.string(),
  contentMode: z.enum(['single_player', 'multi_player']),
  /** Features without which a player refuses the package. */
  requiredCapabilities: z.array(z.string()),
  /** Features without which a player still plays the work. */
  optionalCapabilities: z.array(z.string()).default([]),
  /** System permissions, such as "record", that a player may ask for when it opens the work. */
  permissions: z.array(z.string()).default([]),
});
export type VtsManifest = z.infer<typeof VtsManifestSchema>;

const VtsVariableSchema = z.object({
  type: z.enum(['boolean', 'number', 'string']),
  defaultValue: VariableValueSchema,
  description: z.string().optional(),
  cloudSync: z.boolean(),
  /** For number variables only. */
  minValue: z.number().optional(),
  maxValue: z.number().optional(),
});
export type VtsVariable = z.infer<typeof VtsVariableSchema>;

export const VtsVariablesSchema = freeMap(VtsVariableSchema);
export type VtsVariables = z.infer<typeof VtsVariablesSchema>;

const VtsItemSchema = z.object({
  id: z.string(),
  type: z.enum(['item', 'clue']),
  name: z.string(),
  description: z.string(),
  icon: z.string(),
  overlayConfig: z
    .object({ image: z.string(), canInspect3D: z.boolean().optional(), hintText: z.string().optional() })
    .optional(),
});
export const VtsItemsSchema = z.object({ items: z.array(VtsItemSchema) });
export type VtsItems = z.infer<typeof VtsItemsSchema>;

const VtsEndingSchema = z.object({
  id: z.string(),
  type: z.enum(['true_ending', 'bad_ending', 'hidden_ending', 'normal_ending']),
  title: z.string(),
  description: z.string(),
  cover: z.string(),
  rarityPercentHint: z.number().optional(),
});
export const VtsEndingsSchema = z.object({ endings: z.array(VtsEndingSchema) });
export type VtsEndings = z.infer<typeof VtsEndingsSchema>;

export const VtsAssetsSchema = z.object({
  baseCdnUrl: z.string(),
  videos: freeMap(z.object({ hlsUrl: z.string(), md5: z.string(), size: z.number() })),
  images: freeMap(z.string()),
  audios: freeMap(z.string()),
});
export type VtsAssets = z.infer<typeof VtsAssetsSchema>;

const VtsTransitionSchema = z.object({
  nextNodeId: z.string(),
  seekTime: z.number().optional(),
  transitionAnimation: z.enum(['fade_black', 'cross_dissolve', 'seek_directly', 'none']).optional(),
});
export type VtsTransition = z.infer<typeof VtsTransitionSchema>;

const VtsEffectSchema = z.object({
  type: z.enum([
    'setVariable',
    'addVariable',
    'mulVariable',
    'divVariable',
    'addClue',
    'addItem',
    'removeItem',
    'unlockEnding',
    'openOverlay',
    'closeOverlay',
    'jumpNode',
    'pauseVideo',
    'resumeVideo',
    'seekVideo',
    'saveCheckpoint',
    'toast',
    'sfx',
  ]),
  /** The name of the variable that the effect changes; `value` is the operand. */
  key: z.string().optional(),
  value: VariableValueSchema.optional(),
  itemId: z.string().optional(),
  clueId: z.string().optional(),
  endingId: z.string().optional(),
  overlayId: z.string().optional(),
  nodeId: z.string().optional(),
  seekTime: z.number().optional(),
  text: z.string().optional(),
  sound: z.string().optional(),
});
export type VtsEffect = z.infer<typeof VtsEffectSchema>;

const ConditionOperatorSchema = z.enum(['==', '!=', '>', '<', '>=', '<=', 'hasItem', 'hasClue', 'isEndingUnlocked']);

const VtsConditionSchema = z.object({
  type: z.enum(['variable', 'inventory', 'system']),
  key: z.string().optional(),
  operator: ConditionOperatorSchema,
  value: VariableValueSchema.optional(),
  itemId: z.string().optional(),
  endingId: z.string().optional(),
});
export type VtsCondition = z.infer<typeof VtsConditionSchema>;

/** Has no defaults, unlike the clip of the authoring format: a package must contain preset and intensity. */
const VtsCinematicClipSchema = z.object({
  preset: CinematicPresetSchema,
  intensity: CinematicIntensitySchema,
  /** Milliseconds; absent means the player's own duration for the preset. */
  durationMs: z.int().min(80).max(2000).optional(),
});

const VtsCinematicFxSchema = z.object({
  enter: VtsCinematicClipSchema.optional(),
  idle: VtsCinematicClipSchema.optional(),
  listening: VtsCinematicClipSchema.optional(),
  urgency: VtsCinematicClipSchema.optional(),
  hit: VtsCinematicClipSchema.optional(),
  exit: VtsCinematicClipSchema.optional(),
});
export type VtsCinematicFx = z.infer<typeof VtsCinematicFxSchema>;

const VtsSceneCinematicFxSchema = VtsCinematicFxSchema.pick({ enter: true, exit: true });
export type VtsSceneCinematicFx = z.infer<typeof VtsSceneCinematicFxSchema>;

const VtsHandleSchema = z.object({
  id: z.string(),
  /** Seconds into the scene video. */
  timestamp: z.number(),
  label: z.string().optional(),
  /** Seconds of video after `timestamp` that loop behind an interaction without its own video; 0 shows a still. */
  loopDuration: z.number().min(0).optional(),
  /** Percent of the scene's own volume. */
  loopVolume: percent.optional(),
});

const VtsSceneNodeSchema = z.object({
  id: z.string(),
  type: z.literal('scene'),
  title: z.string(),
  video: z.object({ src: z.string(), duration: z.number(), loop: z.boolean().optional() }),
  subtitle: z.string().optional(),
  videoVolume: percent.optional(),
  handles: z.array(VtsHandleSchema).default([]),
  isEntry: z.boolean().optional(),
  endingType: EndingTypeSchema.optional(),
  endingId: z.string().optional(),
  fx: VtsSceneCinematicFxSchema.optional(),
});
export type VtsSceneNode = z.infer<typeof VtsSceneNodeSchema>;

const VtsOptionSchema = z.object({
  id: z.string(),
  text: z.string(),
  conditions: z.array(VtsConditionSchema).optional(),
  effects: z.array(VtsEffectSchema).optional(),
  transition: VtsTransitionSchema.optional(),
});
export type VtsOption = z.infer<typeof VtsOptionSchema>;

const VtsInteractionNodeSchema = z.object({
  id: z.string(),
  type: z.literal('interaction'),
  prompt: z.string(),
  label: z.string().optional(),
  slugline: z.string().optional(),
  options: z.array(VtsOptionSchema),
  /** The video that plays while the viewer decides. */
  video: z.object({ src: z.string(), duration: z.number().optional(), loop: z.boolean().optional() }).optional(),
  videoVolume: percent.optional(),
  bgm: z.object({ audioId: z.string(), loop: z.boolean(), volume: percent }).optional(),
  /** Absent means false: nodes of older packages have their own layout and music. */
  inheritTheme: z.boolean().optional(),
  inheritThemeBgm: z.boolean().optional(),
  /** The effects to play: the theme's or the node's own. */
  fx: VtsCinematicFxSchema.optional(),
});
export type VtsInteractionNode = z.infer<typeof VtsInteractionNodeSchema>;

export const VtsNodeSchema = z.discriminatedUnion('type', [VtsSceneNodeSchema, VtsInteractionNodeSchema]);
export type VtsNode = z.infer<typeof VtsNodeSchema>;

export const VtsStorySchema = z.object({ nodes: freeMap(VtsNodeSchema) });
export type VtsStory = z.infer<typeof VtsStorySchema>;
