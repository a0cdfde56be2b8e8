/** Zone music plays on across scenes, interactions and chapters, apart from the videos' own sound. */
import { z } from 'zod';
import { clampedNumber } from './reading.ts';

export const PloqZoneMusicSchema = z.object({
  /** Nodes with the same audio form a zone, in which the music plays on. A node without audio ends the music. */
  audioAssetId: z.string().default(''),
  /** Within a zone, the volume changes smoothly from node to node. */
  volume: clampedNumber(0, 100, { int: true }).default(60),
  /** Used at the node where the zone's music starts. */
  fadeInSec: clampedNumber(0, 30).default(2),
  /** Used at the last node of the zone, if the player knows when that node ends. */
  fadeOutSec: clampedNumber(0, 30).default(2),
  followPlaybackRate: z.boolean().default(false),
});
export type PloqZoneMusic = z.infer<typeof PloqZoneMusicSchema>;

export const DEFAULT_ZONE_MUSIC: PloqZoneMusic = PloqZoneMusicSchema.parse({});
