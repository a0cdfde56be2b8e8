/*
 * Checks which visibility, opacity and points a polygon sticker gets from its keyframes at a given
 * time, and which CSS clip path its points become.
 */
import { expect, test } from 'vitest';
import { interpolatePolygonKeyframes, pointsToClipPath } from './polygon.ts';

/**
 * Only the first corner depends on `x`. The others stay at (0.5, 1) and (1, 0), so the first
 * corner's x tells which shape came back.
 */
const triangle = (x: number) => [0, 1, 2].map((i) => ({ id: `${i}`, name: '', x: i === 0 ? x : i / 2, y: i % 2 }));
const frame = (time: number, points = triangle(0), visible = true) => ({ time, visible, points });
const REST = triangle(0.5);

test('a moving shape glides while it is seen and fades where it hides', () => {
  const hidden = frame(4, triangle(1), false);
  const keyframes = [frame(0), frame(2, triangle(1)), hidden, frame(6)];
  const at = (time: number) => {
    const { visible, opacity, points } = interpolatePolygonKeyframes(keyframes, time, REST);
    return [visible, opacity, points[0]?.x];
  };
  // At 2.5, a quarter of the way from 2 to 4, opacity is 0.75 and the shape no longer moves.
  expect([-1, 1, 2.5, 4, 5, 9].map(at)).toEqual([
    [true, 1, 0],
    [true, 1, 0.5],
    [true, 0.75, 1],
    [true, 0, 1],
    [true, 0.5, 0],
    [true, 1, 0],
  ]);
  expect(interpolatePolygonKeyframes([frame(0, [], false), hidden], 2, REST)).toMatchObject({ visible: false });
  expect(interpolatePolygonKeyframes([frame(0, [])], 2, REST).points).toBe(REST);
});

test('too few points are the whole box', () => {
  expect(pointsToClipPath(triangle(0.12345))).toBe('polygon(12.35% 0%, 50% 100%, 100% 0%)');
  expect(pointsToClipPath(triangle(0).slice(1))).toBe('polygon(0% 0%, 100% 0%, 100% 100%, 0% 100%)');
});
