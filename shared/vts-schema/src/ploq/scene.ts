/** Scene nodes of the story graph: a video with exits on its timeline. */
import { z } from 'zod';
import { SceneCinematicFxSchema } from './cinematic-fx.ts';
import { EndingThemeSchema, ThemeEndingStagesSchema } from './ending.ts';
import { clampedNumber, freeMap } from './reading.ts';
import { PloqZoneMusicSchema } from './zone-music.ts';

/** A node's fixed place on the blueprint canvas; a node without one is placed by the automatic layout. */
export const PloqCanvasPositionSchema = z.object({ x: z.number(), y: z.number() });
export type PloqCanvasPosition = z.infer<typeof PloqCanvasPositionSchema>;

export const CoverScaleModeSchema = z.enum(['cover', 'contain']);

/** An exit on the scene's timeline. Connections from the scene start at its handles. */
export const PloqHandleSchema = z.object({
  id: z.string(),
  /** Seconds into the scene video. */
  timestamp: z.number(),
  label: z.string(),
  /** Seconds of video from `timestamp` that loop behind an interaction without its own video; 0 shows a still. */
  loopDuration: clampedNumber(0).default(0),
  /** Percent of the scene's own volume; silent by default, which hides the click at the loop point. */
  loopVolume: clampedNumber(0, 100, { int: true }).default(0),
});
export type PloqHandle = z.infer<typeof PloqHandleSchema>;

/** The ending screen of a scene that leads nowhere: "victory" wins the chapter, "failure" is a bad ending. */
export const EndingTypeSchema = z.enum(['victory', 'failure']);
export type EndingType = z.infer<typeof EndingTypeSchema>;

export const PloqSceneSchema = z.object({
  id: z.string(),
  unitId: z.string(),
  /** As shown to the author, such as "1" or "1.2". */
  number: z.string(),
  label: z.string(),
  slugline: z.string(),
  summary: z.string().default(''),
  characters: z.array(z.string()).default([]),
  /** Seconds. */
  totalDuration: z.number(),
  handles: z.array(PloqHandleSchema),
  /** The chapter starts here. */
  isEntry: z.boolean(),
  endingType: EndingTypeSchema.default('failure'),
  canvasPosition: PloqCanvasPositionSchema.optional(),
  videoAssetId: z.string().default(''),
  videoVolume: clampedNumber(0, 100, { int: true }).default(100),
  coverAssetId: z.string().default(''),
  coverScaleMode: CoverScaleModeSchema.default('cover'),
  fx: SceneCinematicFxSchema.optional(),
  zoneMusic: PloqZoneMusicSchema.optional(),
  /** The star chart shows a chapter's nodes with the same group name as one node. */
  groupName: z.string().optional(),
  borderOverrideColor: z.string().optional(),
  /** False shows `endingTheme` instead of the active ending theme's presentation. */
  inheritEndingTheme: z.boolean().default(true),
  endingTheme: EndingThemeSchema.optional(),
  endingStage: ThemeEndingStagesSchema.optional(),
  /** Data of extensions, by extension id. */
  ext: freeMap(z.unknown()).optional(),
});
export type PloqScene = z.infer<typeof PloqSceneSchema>;
