/*
 * Checks how far a row must rise to clear the options, and how wide a note beside them may be.
 */
import { expect, test } from 'vitest';
import { liftOver, widthBeside } from './clearance.ts';

const band = (top: number, bottom: number) => ({ top, bottom });

// Rising 66 to clear the lower option would run into the upper one, so the row rises 126, to end
// at 240, 12 above it.
test.each([
  ['nothing', [], 0],
  ['an option well above', [band(100, 148)], 0],
  ['two options, one above the other', [band(252, 300), band(312, 360)], 126],
  ['options up to the top, over which there is no room', [band(10, 150), band(160, 360)], 0],
])('over %s', (_, options, lift) => expect(liftOver(band(322, 366), options)).toBe(lift));

// At the right, 828 - 550 leaves 278, of which 254 is usable; the phone's 108 gives no width.
test.each([
  ['at the right of a wide screen', { left: 730, right: 828 }, 254],
  ['at its left', { left: 16, right: 114 }, 254],
  ['in its middle', { left: 373, right: 471 }, undefined],
  ['at the right of a phone held upright', { left: 560, right: 658 }, undefined],
])('a note above controls %s keeps to the room beside the options', (_, row, width) => {
  expect(widthBeside(row, [{ left: 294, right: 550 }])).toBe(width);
  expect(widthBeside(row, [])).toBeUndefined();
});
