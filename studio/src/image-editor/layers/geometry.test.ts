/*
 * Checks the layer order, crop frame, snapping, scaling and text cleaning with worked numbers.
 * Crop frames and layer positions are in percent of the picture, so 100 is its far side. For
 * lists, `toBe` demands the very list that was passed in, while `toEqual` compares only the
 * values.
 */
import { expect, test } from 'vitest';
import {
  constrainCropRectToPercentRatio,
  DEFAULT_CROP_RECT,
  fitCropRectToPercentRatio,
  getCropPercentRatio,
  resizeCropRect,
} from './crop.ts';
import { type DrawShape, shapeEndAt } from './drawing.ts';
import { type LayerKey, moveEditorLayer, reconcileEditorLayerOrder } from './order.ts';
import { createSticker, createText, sanitizeImageEditorTextInput } from './records.ts';
import { scaleSticker, scaleText, snapLayerPosition, snapRotation } from './transforms.ts';

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const ids = (...list: string[]) => list.map((id) => ({ id }));

test('the order follows the layers, and stays the same list while it fits', () => {
  // Holds a duplicate and a deleted sticker. Both must go, while `text:c` and `draw` join on top.
  const stale: LayerKey[] = ['text:b', 'sticker:a', 'text:b', 'sticker:gone'];
  const order = reconcileEditorLayerOrder(stale, ids('a'), ids('b', 'c'), true);
  expect(order).toEqual(['text:b', 'sticker:a', 'text:c', 'draw']);
  expect(reconcileEditorLayerOrder(order, ids('a'), ids('b', 'c'), true)).toBe(order);

  const moved = (['top', 'up', 'down', 'bottom'] as const).map((move) =>
    moveEditorLayer([1, 2, 3, 4], 2, move).join(''),
  );
  expect(moved).toEqual(['1342', '1324', '2134', '2134']);
  expect(moveEditorLayer(order, 'draw', 'up')).toBe(order);
});

test('the crop frame keeps its least size, its ratio and to the picture', () => {
  // The width stops at 10, and the height at 90, where the bottom side reaches 100.
  expect(resizeCropRect(rect(10, 10, 50, 50), 'se', -80, 80)).toEqual(rect(10, 10, 10, 90));
  expect(resizeCropRect(rect(10, 10, 50, 50), 'nw', 80, -80)).toEqual(rect(50, 0, 10, 60));
  expect(resizeCropRect(rect(10, 10, 50, 50), 'n', 30, 5)).toEqual(rect(10, 15, 50, 45));
  expect(fitCropRectToPercentRatio(DEFAULT_CROP_RECT, getCropPercentRatio('16:9', 1)!)).toEqual(
    rect(0, 21.875, 100, 56.25),
  );
  // The frame can't widen past 100, so the ratio wins over the least side: 10 / 4 = 2.5.
  expect(constrainCropRectToPercentRatio(rect(90, 90, 10, 10), 'e', 4)).toEqual(rect(90, 90, 10, 2.5));
  expect(constrainCropRectToPercentRatio(rect(10, 20, 40, 30), 'n', 2)).toEqual(rect(10, 20, 60, 30));
});

test('layers snap to the middle, the sides and quarter turns, within their bounds', () => {
  // Half of the width 20 is 10, so the targets are 50, 10 and 90, each with a reach of 1.5.
  expect([11, 50.8, 91.2, -7, 33.333].map((x) => snapLayerPosition(x, 0, 20, 0).xPct)).toEqual([10, 50, 90, 0, 33.3]);
  expect([178.6, -2.4, 87, 86, 265].map(snapRotation)).toEqual([180, 0, 90, 86, -95]);
  const sticker = { ...createSticker('', 1), xPct: 20, widthPct: 10 };
  // At 20% from the left, a width of 40 touches the side, so 39 snaps to 40.
  expect([3.9, 9.9, 7, 0, 99].map((factor) => scaleSticker(sticker, factor))).toEqual([40, 100, 70, 0.5, 400]);
  expect([0, 2, 9].map((factor) => scaleText(createText(), factor))).toEqual([1, 12, 20]);
});

test('a square is square on the screen and stays in the picture', () => {
  const square = { kind: 'square', start: { x: 90, y: 50 } } as DrawShape;
  // The end is 25% of 800 and 50% of 400 away, 200 pixels both ways, as the bottom side limits the
  // square.
  expect(shapeEndAt(square, { x: 50, y: 90 }, { width: 800, height: 400 })).toEqual({ x: 65, y: 100 });
});

test('a text is one line of at most 500 units, with its blanks', () => {
  // Cleaning comes before the cut, so the removed characters don't count: 3 + 497 = 500.
  expect(sanitizeImageEditorTextInput(` a\n\tb\u200b\u0085${'字'.repeat(600)}`)).toBe(` ab${'字'.repeat(497)}`);
});
