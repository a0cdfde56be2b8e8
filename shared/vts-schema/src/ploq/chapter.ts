/** One chapter of the story graph, the content of its own file. */
import { z } from 'zod';
import { PloqInteractionSchema } from './interaction.ts';
import { CoverScaleModeSchema, PloqSceneSchema } from './scene.ts';

export const PloqConnectionSchema = z.object({
  source: z.string(),
  target: z.string(),
  /** A handle of the source scene; or, from an interaction, "option-" and the exit's id, or "timeout". */
  sourceHandle: z.string(),
});
export type PloqConnection = z.infer<typeof PloqConnectionSchema>;

export const PloqChapterSchema = z.object({
  /** Position in the work, from 0. */
  index: z.number(),
  unitId: z.string(),
  label: z.string(),
  title: z.string(),
  scenes: z.array(PloqSceneSchema),
  interactions: z.array(PloqInteractionSchema),
  /** Connections within the chapter. Connections between chapters are in the manifest. */
  connections: z.array(PloqConnectionSchema),
  endpoints: z.array(z.unknown()).default([]),
  conditions: z.array(z.unknown()).default([]),
  coverImageAssetId: z.string().default(''),
  coverScaleMode: CoverScaleModeSchema.default('cover'),
  /** If false, the cover uses the chapter list's common fill mode instead of `coverScaleMode`. */
  coverScaleModeCustomized: z.boolean().default(false),
  containerAspectRatio: z.enum(['1:1', '16:9', '4:3', '2:3', '9:16']).default('1:1'),
  coverTextColor: z.string().default('#f1f5f9'),
});
export type PloqChapter = z.infer<typeof PloqChapterSchema>;
