/** Exits in the middle of a scene's video. A part of the video may loop after an exit. */
import { sceneLength } from '#core';
import type { PloqHandle, PloqScene } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { findEndExit, round2 } from '#studio/state/edits/endExits.ts';

type SceneTimes = Pick<PloqScene, 'id' | 'handles' | 'totalDuration' | 'videoAssetId'>;

export const roundTime = (seconds: unknown): number =>
  typeof seconds === 'number' && !Number.isNaN(seconds) ? round2(Math.max(0, seconds)) : 0;

/** The exits that can be edited: all but the one at the scene's end. */
export function midVideoHandles({ id, handles, totalDuration }: SceneTimes): PloqHandle[] {
  const endExit = findEndExit(id, handles, totalDuration);
  return handles.filter((handle) => handle !== endExit);
}

type Stretch = Pick<PloqHandle, 'timestamp' | 'loopDuration'>;

/** Moves an exit. If its loop would run past the scene's end, it gets shorter. */
export function withTriggerTime(handle: Stretch, time: number, sceneDuration: number): Stretch {
  const timestamp = roundTime(time);
  const room = roundTime(sceneDuration - timestamp);
  return { timestamp, loopDuration: Math.min(roundTime(handle.loopDuration), room) };
}

/** Sets the length of an exit's loop. Near the scene's end a longer loop moves the exit to an earlier time. */
export function withLoopDuration(handle: Stretch, loop: number, sceneDuration: number): Stretch {
  const loopDuration = roundTime(loop);
  const latest = roundTime(sceneDuration - loopDuration);
  return { timestamp: Math.min(roundTime(handle.timestamp), latest), loopDuration };
}

/** Makes a new exit, one second after the last, or at the scene's end if that comes sooner. */
export function createTimelineHandle(scene: SceneTimes): PloqHandle {
  const others = midVideoHandles(scene);
  const next = others.length > 0 ? round2(Math.max(...others.map(({ timestamp }) => timestamp ?? 0)) + 1) : 1;
  return {
    id: `handle-${Date.now()}`,
    timestamp: Math.min(next, sceneLength(scene) ?? next),
    label: translate('inspector.scene.timeline_title', '中途触发 #{n}', { n: others.length + 1 }),
    loopDuration: 0,
    loopVolume: 0,
  };
}
