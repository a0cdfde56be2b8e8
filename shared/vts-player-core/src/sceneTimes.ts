/** How long a scene lasts and when its exits come, for the player and the studio. */
import type { PloqHandle, PloqScene } from '#schema';

type Scene = Pick<PloqScene, 'videoAssetId' | 'totalDuration'>;

/** How long a scene without a video and without a length lasts. */
const STILL_SECONDS = 5;

/** Seconds after which the scene is over. Undefined while it depends on a video's unknown length. */
export function sceneLength({ videoAssetId, totalDuration }: Scene, mediaLength?: number): number | undefined {
  if (totalDuration > 0) return totalDuration;
  return videoAssetId ? mediaLength : STILL_SECONDS;
}

/**
 * When a handle comes, in seconds. A scene without a set length (0) stores its end handle at 0 too. Other handles at 0
 * are at the beginning, unless the scene has no end handle.
 */
export function handleTime(
  { totalDuration, handles }: Pick<PloqScene, 'totalDuration' | 'handles'>,
  handle: PloqHandle,
  length: number,
): number {
  const isAtEnd = totalDuration === 0 && handle.timestamp === 0 && (isEndHandle(handle) || !handles.some(isEndHandle));
  return isAtEnd ? length : handle.timestamp;
}

/** Video frames seldom fall exactly on a handle, so it counts as reached this much earlier. */
const TOLERANCE_SEC = 0.05;

export const hasReached = (time: number, at: number): boolean => time >= at - TOLERANCE_SEC;

export interface TimedHandle {
  handle: PloqHandle;
  /** Seconds into the scene. */
  at: number;
}

/** Recognises the handle at a scene's end by its id, which depends on how the scene was made. */
export const isEndHandle = ({ id }: Pick<PloqHandle, 'id'>): boolean =>
  /^h-(?:default|end)-|^handle-(?:entry-end$|relay-|end-)|#h_default$/.test(id);

/**
 * Lists the handles that a scene reaches, by time. At equal times the end comes last, or it would skip a decision.
 * Editors round times, so a decision at the end may be a little later than the exact length of an imported scene. If
 * only the video sets the length, later handles come at its end, or the story would end there.
 */
export function listTimedHandles(scene: Scene & Pick<PloqScene, 'handles'>, length: number): TimedHandle[] {
  return scene.handles
    .map((handle) => ({ handle, at: handleTime(scene, handle, length) }))
    .filter(({ at }) => sceneLength(scene) === undefined || hasReached(length, at))
    .map(({ handle, at }) => ({ handle, at: Math.min(at, length) }))
    .toSorted((a, b) => a.at - b.at || Number(isEndHandle(a.handle)) - Number(isEndHandle(b.handle)));
}
