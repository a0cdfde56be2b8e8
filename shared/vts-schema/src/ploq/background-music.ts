import { z } from 'zod';
import { clampedNumber } from './reading.ts';

/** The music of one interaction node, or of a theme for the nodes that inherit it. */
export const BackgroundMusicSchema = z.object({
  audioAssetId: z.string().default(''),
  loop: z.boolean().default(true),
  volume: clampedNumber(0, 100, { int: true }).default(100),
});
export type BackgroundMusic = z.infer<typeof BackgroundMusicSchema>;
