/** How long a scene shows, and when its ways out come: the player goes by it, and the studio's cards say it. */
import type { PloqHandle, PloqScene } from '#schema';

type Scene = Pick<PloqScene, 'videoAssetId' | 'totalDuration'>;

/** A scene without a video and without a length still shows for a moment. */
const STILL_SECONDS = 5;

/** Seconds after which the scene is over; undefined while its video has not told its length. */
export function sceneLength({ videoAssetId, totalDuration }: Scene, mediaLength?: number): number | undefined {
  if (totalDuration > 0) return totalDuration;
  return videoAssetId ? mediaLength : STILL_SECONDS;
}

/** New works leave the length open and put the way out at 0, which stands for the end. */
export function handleTime(scene: Scene, { timestamp }: Pick<PloqHandle, 'timestamp'>, length: number): number {
  return scene.totalDuration === 0 && timestamp === 0 ? length : timestamp;
}

/** Video frames never fall exactly on a handle. */
const TOLERANCE_SEC = 0.05;

export const hasReached = (time: number, at: number): boolean => time >= at - TOLERANCE_SEC;

export interface TimedHandle {
  handle: PloqHandle;
  /** Seconds into the scene. */
  at: number;
}

/** Tells the handle at a scene's end by the id that the studio gives it. */
const isEndHandle = ({ handle }: TimedHandle): boolean => /^h-(?:default|end)-/.test(handle.id);

/** The handles that a scene of this length reaches, in that order. The end comes last, or it would pass over a decision at that time. */
export function listTimedHandles(scene: Scene & Pick<PloqScene, 'handles'>, length: number): TimedHandle[] {
  return scene.handles
    .map((handle) => ({ handle, at: handleTime(scene, handle, length) }))
    .filter(({ at }) => hasReached(length, at))
    .toSorted((a, b) => a.at - b.at || Number(isEndHandle(a)) - Number(isEndHandle(b)));
}
