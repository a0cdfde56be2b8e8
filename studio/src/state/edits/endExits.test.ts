/*
 * Checks how a scene's exits react when its film changes length or is replaced. Small exits go
 * through the re-timing functions, first directly and then by way of an update's patch, and the
 * results are compared as pairs of time and loop length. The last test binds connections without
 * an exit, where one connection may create the end exit that the next one reuses.
 */
import { expect, test } from 'vitest';
import type { PloqHandle } from '#schema';
import { attachEndExits, createEndExit, ensureEndExit, handlesPatchFor, syncExitsToDuration } from './endExits.ts';
import { connect, lines, scene, story } from './testStory.ts';

const exit = (id: string, timestamp: number, loopDuration = 0): PloqHandle => ({
  id,
  timestamp,
  label: id,
  loopDuration,
  loopVolume: 0,
});

test('the end exit follows the duration, and the others stay within it', () => {
  const times = (exits: PloqHandle[], from: number | undefined, to: number) =>
    syncExitsToDuration('s', exits, from, to).map(({ timestamp, loopDuration }) => [timestamp, loopDuration]);
  const own = createEndExit('s', 10);
  const shorter = [exit('late', 8), exit('looped', 4, 3), exit('early', 3, 1), own];
  // With 6 seconds left, the exit at 8 is pulled back to 6. The one at 4 has room for 2 of its 3
  // looped seconds, while the loop from 3 to 4 still fits.
  expect(times(shorter, 10, 6)).toEqual([
    [6, 0],
    [4, 2],
    [3, 1],
    [6, 0],
  ]);
  expect(times([exit('mid', 5), own], 10, 12.3456)).toEqual([
    [5, 0],
    [12.35, 0],
  ]);
  // Made elsewhere, an end exit is known by its time; of two the first is it.
  expect(times([exit('a', 9.98), exit('b', 9.995), exit('c', 10)], 10, 20).flat()).toEqual([9.98, 0, 20, 0, 10, 0]);
  // A decision that a shorter film has moved to the end isn't taken for it when a longer one follows.
  const opening = [exit('late', 8), exit('handle-entry-end', 10)];
  // After the cut to 6 both exits lie at 6, so time alone would pick "late", which comes first.
  // The other one's id has to decide.
  expect(times(syncExitsToDuration('s', opening, 10, 6), 6, 12).flat()).toEqual([6, 0, 12, 0]);
  // Without a former duration no time can match, so the end exit is found by its id alone.
  expect(times([exit('a', 5), own], undefined, 20).flat()).toEqual([5, 0, 20, 0]);
  expect(times([exit('a', 1.23456)], 10, 10)).toEqual([[1.23456, 0]]);
});

test('an update re-times only the exits that it does not give, and a new video loses the loops', () => {
  const previous = { id: 's', totalDuration: 10, handles: [exit('a', 4, 2), exit('b', 10)] };
  expect(handlesPatchFor(previous, { totalDuration: 5, handles: previous.handles }, true)).toEqual({});
  expect(handlesPatchFor({ id: 'choice' }, { totalDuration: 5 }, true)).toEqual({});
  expect(handlesPatchFor(previous, { totalDuration: 10 }, false)).toEqual({});
  expect(handlesPatchFor(previous, {}, true)).toEqual({ handles: [exit('a', 4), exit('b', 10)] });
  expect(handlesPatchFor(previous, { totalDuration: 5 }, false)).toEqual({ handles: [exit('a', 4, 1), exit('b', 5)] });
  // The end exit was earlier only for its loop.
  const looped = { ...previous, handles: [exit('a', 7, 3), exit('h-default-s', 7, 3)] };
  // Both loops run to 10, but only the scene's own end exit moves there; "a" stays at 7.
  expect(handlesPatchFor(looped, {}, true)).toEqual({ handles: [exit('a', 7), exit('h-default-s', 10)] });
});

test('connections that name no exit of their scene share its one end exit', () => {
  const { chapters } = story({ scenes: [scene('a', [3]), scene('b')] });
  const { scenes } = chapters[0]!;
  const attached = attachEndExits(scenes, connect(['a - b', 'a - a', 'choice - b', 'a at-3 b']));
  expect(lines(attached.connections)).toEqual(['a h-default-a b', 'a h-default-a a', 'choice - b', 'a at-3 b']);
  expect(attached.scenes[0]?.handles.map(({ id, timestamp }) => [id, timestamp])).toEqual([
    ['at-3', 3],
    ['h-default-a', 10],
  ]);
  // Scene "b" is only a target here, so it must come back as the same object.
  expect(attached.scenes[1]).toBe(scenes[1]);
  expect(ensureEndExit(attached.scenes, 'a')).toEqual({ scenes: attached.scenes, handleId: 'h-default-a' });
  // Made elsewhere, an end exit may lie a little behind the end. Further on, the film never reaches it.
  const endExitAt = (time: number) =>
    ensureEndExit([{ ...scenes[1]!, handles: [exit('h-end-1', time)] }], 'b').handleId;
  // 10.04 is further off than TIME_EPSILON, so the looser check for end exits has to accept it. At
  // 10.2 a new exit is made.
  expect([10.04, 10.2].map(endExitAt)).toEqual(['h-end-1', 'h-default-b']);
});
