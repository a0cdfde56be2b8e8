/*
 * Checks the timeline's arithmetic with plain sticker objects, without React or a player. Most
 * cases use a stage of 10 seconds, where an end of -1 means open-ended.
 */
import { expect, test } from 'vitest';
import {
  buildTimelineRows,
  formatRulerTime,
  formatTime,
  frameAt,
  snapTime,
  windowOfBlock,
  withInPoint,
  withOutPoint,
} from './model.ts';

const timed = (id: string, from: number, to: number, more = {}) => ({
  id,
  timeWindow: { from, to },
  editorHidden: false,
  ...more,
});

test('stickers of one track share a row in the order of their starts', () => {
  const stickers = [
    timed('a', 5, -1),
    timed('b', 12, 4),
    timed('c', 2, 4, { timelineTrackId: 'a' }),
    timed('d', 0, 1, { editorHidden: true }),
  ];
  // `b` starts at 12, after the stage's end, so it gets 8 to 10. `c` joins the track of `a` and
  // comes first; the hidden `d` gets no row.
  const rows = buildTimelineRows(stickers, 10, false).map(({ id, actions }) => [
    id,
    ...actions.map(({ start, end }) => `${start}-${end}`),
  ]);
  expect(rows).toEqual([
    ['media', '0-10'],
    ['track-a', '2-4', '5-10'],
    ['track-b', '8-10'],
  ]);
  expect(buildTimelineRows(stickers, 10, true)[1]!.actions[0]).toMatchObject({ movable: false, flexible: false });
});

test('a block that is dragged to the end stays open, an out point does not', () => {
  expect([windowOfBlock(4.004, 5.548, 10), windowOfBlock(1, 9.96, 10)]).toEqual([
    { from: 4, to: 5.55 },
    { from: 1, to: -1 },
  ]);
  // Blocks without length, at the start and past the end.
  expect([windowOfBlock(0, 0, 10), windowOfBlock(10.1, 10.1, 10)]).toEqual([
    { from: 0, to: 0.1 },
    { from: 9.9, to: -1 },
  ]);
  // An in point at 4 passes the out point 3, which moves to 4.5.
  expect([3, -1].map((to) => withInPoint({ from: 2, to }, 4, 10).to)).toEqual([4.5, -1]);
  expect([1, 10].map((time) => withOutPoint({ from: 2, to: -1 }, time, 10).to)).toEqual([2.1, 10]);
});

test('the playhead snaps within six pixels', () => {
  // At 80 pixels a second, six pixels are 0.075 s: 2.05 snaps, 2.1 doesn't.
  expect([2.05, 2.1, 9.95].map((time) => snapTime(time, [timed('a', 2, -1)], 10, 80))).toEqual([2, 2.1, 10]);
});

test('times carry over when they are rounded, and every step shows the next frame', () => {
  expect([1.999, 61.5, 6000, -1, NaN].map(formatTime)).toEqual([
    '00:02.00',
    '01:01.50',
    '100:00.00',
    '00:00.00',
    '00:00.00',
  ]);
  // At width 30 only multiples of five get labels.
  expect([30, 50, 80].map((width) => formatRulerTime(8, width))).toEqual(['', '00:08', '00:08']);
  const frames = Array.from({ length: 250 }, (_, frame) => frame);
  expect(frames.map((frame) => frameAt(Number((frame / 25).toFixed(3))))).toEqual(frames);
});
