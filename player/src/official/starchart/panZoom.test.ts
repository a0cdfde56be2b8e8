/*
 * Checks how `keepInView` corrects a pulled chart, with two cards far apart on one row.
 */
import { expect, test } from 'vitest';
import { keepInView } from './panZoom.ts';

const phone = { width: 390, height: 844, head: 64 };
const card = { x: 100, y: 200, width: 180, height: 110 };
const farAway = { ...card, x: 1400 };

// At -500 the first card is 370 pixels short of view and the second 480, so the first wins; at
// -600 it is 470 against 380.
test.each([
  ['where some of it is seen, it stays', { x: 0, y: 0 }, { x: 0, y: 0 }],
  ['far to the left', { x: -5000, y: 0 }, { x: -1430, y: 0 }],
  ['far up and to the right', { x: 5000, y: -5000 }, { x: 320, y: -131 }],
  ['into the gap, nearer to the first card', { x: -500, y: 0 }, { x: -130, y: 0 }],
  ['into the gap, nearer to the second card', { x: -600, y: 0 }, { x: -980, y: 0 }],
])('a chart that is pulled %s', (_, wanted, view) => {
  expect(keepInView({ ...wanted, scale: 1 }, [card, farAway], phone)).toEqual({ ...view, scale: 1 });
});
