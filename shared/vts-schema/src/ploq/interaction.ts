/** Interaction nodes of the story graph: a question to the viewer, whose exits are the outputs of the node's stage. */
import { z } from 'zod';
import { BackgroundMusicSchema } from './background-music.ts';
import { CinematicFxSchema } from './cinematic-fx.ts';
import { InteractionLayoutSchema } from './interaction-layout.ts';
import { PloqOptionSchema } from './legacy-options.ts';
import { clampedNumber, freeMap } from './reading.ts';
import { PloqCanvasPositionSchema } from './scene.ts';
import { UniversalStageDataSchema } from './stage.ts';
import { PloqZoneMusicSchema } from './zone-music.ts';

export const PloqInteractionSchema = z.object({
  id: z.string(),
  unitId: z.string(),
  label: z.string(),
  number: z.string(),
  slugline: z.string(),
  summary: z.string().default(''),
  /** The question put to the viewer. */
  choicePrompt: z.string(),
  characters: z.array(z.string()).default([]),
  /** Filled by older versions only; opening a work moves them onto the stage. */
  options: z.array(PloqOptionSchema),
  canvasPosition: PloqCanvasPositionSchema.optional(),
  /** The time limit in seconds of real time. -1 waits forever; 0 takes an exit without showing the interaction. */
  timeoutSeconds: clampedNumber(-1, 120, { int: true }).default(-1),
  /** The video that plays while the viewer decides. */
  videoAssetId: z.string().default(''),
  videoVolume: clampedNumber(0, 100, { int: true }).default(100),
  /** With "after_video_ends", a choice takes effect only when the node's video has ended. */
  transitionTiming: z.enum(['immediate', 'after_video_ends']).default('immediate'),
  bgm: BackgroundMusicSchema.prefault({}),
  zoneMusic: PloqZoneMusicSchema.optional(),
  groupName: z.string().optional(),
  /** Always true: every interaction follows the active theme's layout. */
  inheritTheme: z.boolean().default(true),
  inheritThemeBgm: z.boolean().default(true),
  inheritThemeFx: z.boolean().default(true),
  /** Used by older versions only. */
  layout: InteractionLayoutSchema.prefault({}),
  fx: CinematicFxSchema.optional(),
  /** Data of extensions, by extension id. */
  ext: freeMap(z.unknown()).default({}),
  stage: UniversalStageDataSchema.optional(),
  /** Stages that the author restyled for one plugin, by plugin id. */
  pluginStages: freeMap(UniversalStageDataSchema).default({}),
});
export type PloqInteraction = z.infer<typeof PloqInteractionSchema>;
