/*
 * Checks the time arithmetic of mid-video exits: an exit and its loop limit each other within the
 * scene, and a new exit goes a second after the last one or at the scene's end.
 */
import { expect, test } from 'vitest';
import type { PloqHandle } from '#schema';
import { createEndExit } from '#studio/state/edits/endExits.ts';
import { createTimelineHandle, midVideoHandles, withLoopDuration, withTriggerTime } from './timelineHandles.ts';

const at = (timestamp: number, loopDuration = 0): PloqHandle => ({
  id: `at-${timestamp}`,
  timestamp,
  label: '',
  loopDuration,
  loopVolume: 0,
});

test('a loop never runs past the end of its scene', () => {
  expect(withLoopDuration(at(8), 5, 10)).toEqual({ timestamp: 5, loopDuration: 5 });
  expect(withTriggerTime(at(2, 4), 8, 10)).toEqual({ timestamp: 8, loopDuration: 2 });
  expect(withTriggerTime(at(2, 4), 3.14159, 10)).toEqual({ timestamp: 3.14, loopDuration: 4 });
});

test.each([
  [10, [], 1, '中途触发 #1'],
  [0.5, [], 0.5, '中途触发 #1'],
  [10, [2, 9.5], 10, '中途触发 #3'],
  [12.345, [11], 12, '中途触发 #2'],
  [0, [4.5], 5, '中途触发 #2'],
])('in a scene of %s s with exits at %j a new one comes at %s s', (totalDuration, times, timestamp, label) => {
  // The end exit is put in first, so the test also shows that midVideoHandles leaves it out and
  // that the label's number skips it: with exits at 2 and 9.5 the new one is #3, and 10.5 is cut
  // to 10.
  const handles = [createEndExit('s', totalDuration), ...times.map((time) => at(time))];
  const scene = { id: 's', videoAssetId: '', totalDuration, handles };
  expect(midVideoHandles(scene).map((handle) => handle.timestamp)).toEqual(times);
  expect(createTimelineHandle(scene)).toMatchObject({ timestamp, label, loopDuration: 0, loopVolume: 0 });
});
