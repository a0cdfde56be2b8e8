/** How long a scene shows, and when its ways out come: the player goes by it, and the studio's cards say it. */
import type { PloqHandle, PloqScene } from '#schema';

type Scene = Pick<PloqScene, 'videoAssetId' | 'totalDuration'>;

/** A scene without a video and without a length still shows for a moment. */
const STILL_SECONDS = 5;

/** Seconds after which the scene is over; undefined while its video has not told its length. */
export function sceneLength({ videoAssetId, totalDuration }: Scene, mediaLength?: number): number | undefined {
  if (!videoAssetId) return totalDuration || STILL_SECONDS;
  return totalDuration || mediaLength;
}

/** New works leave the length open and put the way out at 0, which stands for the end. */
export function handleTime(scene: Scene, { timestamp }: Pick<PloqHandle, 'timestamp'>, length: number): number {
  return scene.totalDuration === 0 && timestamp === 0 ? length : timestamp;
}
