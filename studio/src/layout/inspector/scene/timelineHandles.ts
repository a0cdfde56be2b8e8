/** Exits in the middle of a scene's video. A stretch that loops after its exit never runs past the scene's end. */
import type { PloqHandle, PloqScene } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { findEndExit, round2 } from '#studio/state/edits/endExits.ts';

type SceneTimes = Pick<PloqScene, 'id' | 'handles' | 'totalDuration'>;

export const roundTime = (seconds: unknown): number =>
  typeof seconds === 'number' && !Number.isNaN(seconds) ? round2(Math.max(0, seconds)) : 0;

/** All but the exit at the scene's end, which isn't edited. */
export function midVideoHandles({ id, handles, totalDuration }: SceneTimes): PloqHandle[] {
  const endExit = findEndExit(id, handles, totalDuration);
  return handles.filter((handle) => handle !== endExit);
}

type Stretch = Pick<PloqHandle, 'timestamp' | 'loopDuration'>;

/** A later time shortens the loop. */
export function withTriggerTime(handle: Stretch, time: number, sceneDuration: number): Stretch {
  const timestamp = roundTime(time);
  const room = roundTime(sceneDuration - timestamp);
  return { timestamp, loopDuration: Math.min(roundTime(handle.loopDuration), room) };
}

/** A longer loop starts earlier. */
export function withLoopDuration(handle: Stretch, loop: number, sceneDuration: number): Stretch {
  const loopDuration = roundTime(loop);
  const latest = roundTime(sceneDuration - loopDuration);
  return { timestamp: Math.min(roundTime(handle.timestamp), latest), loopDuration };
}

/** One second after the last. */
export function createTimelineHandle(scene: SceneTimes): PloqHandle {
  const others = midVideoHandles(scene);
  const next = others.length > 0 ? round2(Math.max(...others.map(({ timestamp }) => timestamp ?? 0)) + 1) : 1;
  return {
    id: `handle-${Date.now()}`,
    timestamp: Math.max(0, Math.min(next, scene.totalDuration)),
    label: translate('inspector.scene.timeline_title', '中途触发 #{n}', { n: others.length + 1 }),
    loopDuration: 0,
    loopVolume: 0,
  };
}
