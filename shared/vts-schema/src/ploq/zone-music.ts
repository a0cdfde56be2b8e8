/** Zone music plays on across scenes, interactions and chapters, apart from the videos' own sound. */
import { z } from 'zod';
import { clampedNumber } from './reading.ts';

export const PloqZoneMusicSchema = z.object({
  /** Names the zone. Entering a node without audio ends the music of the zone that was left. */
  audioAssetId: z.string().default(''),
  /** Nodes of one zone glide to each other's volume. */
  volume: clampedNumber(0, 100, { int: true }).default(60),
  /** Counts at the node where the zone starts. */
  fadeInSec: clampedNumber(0, 30).default(2),
  /** Counts at the node that leaves the zone, where the moment of leaving is known beforehand. */
  fadeOutSec: clampedNumber(0, 30).default(2),
  followPlaybackRate: z.boolean().default(false),
});
export type PloqZoneMusic = z.infer<typeof PloqZoneMusicSchema>;

export const DEFAULT_ZONE_MUSIC: PloqZoneMusic = PloqZoneMusicSchema.parse({});
