/*
 * Checks the arithmetic of dragging with a picture half as high as it is wide, so that a share of
 * the width and one of the height stand for different pixel counts. A table runs stickers through
 * capture and compute, as a press and a movement would; two further tests cover target zones and
 * the corridor drawn to them.
 */
import { expect, test } from 'vitest';
import { resolveEntityTargetBox, resolveStageLayoutBoxes, resolveDampingStretchLimit } from '#core';
import { StageDampingConfigSchema, StageEntitySchema, StageTransformSchema } from '#schema';
import { computeCorridorGizmoGeometry } from './corridor.ts';
import {
  captureStageMonitorDrag,
  computeStageMonitorDrag,
  type DragMode,
  editTargetZone,
  getTargetZone,
  keepTargetZone,
} from './drag.ts';

/** A picture of 1000 × 500 in the middle of a device of 1000 × 2000. */
const boxes = resolveStageLayoutBoxes(1000, 2000, 2);

function dragged(transform: object, mode: DragMode, dx: number, dy: number, fields: object = {}) {
  const stored = StageEntitySchema.parse({ id: 'a', transform: { w: 0.2, h: 0.2, ...transform }, ...fields });
  // The fields are laid over the parsed sticker again, so that extras such as `grown` arrive as
  // given, whatever parsing does with them.
  const sticker = { ...stored, ...fields };
  const step = computeStageMonitorDrag(
    captureStageMonitorDrag(sticker, resolveEntityTargetBox(sticker, boxes), mode, boxes),
    dx,
    dy,
  );
  // Reading must not change what a drag has stored.
  expect(StageTransformSchema.parse(step.transform)).toEqual(step.transform);
  // Flattened so that a case can name `x` or `w` directly beside `anchorMode` and `snapLines`.
  return { ...step.transform, ...step };
}

/**
 * In the picture this is a share of 0.1 both ways. The least size of 10 pixels is 0.01 across but
 * 0.02 down.
 */
const FIXED = { lockAspectRatio: false, fixedSize: { width: 100, height: 50 } };

// Deltas are device pixels. In the snapping case 0.1 - 0.09 leaves 0.01, within the reach of
// 0.015, so x becomes 0 and the guide stands at 500. In the case drawn twice as large, 0.4 grows
// to 0.5, which is stored as 0.25, and the centre moves by half the growth.
test.each<[string, Parameters<typeof dragged>, object]>([
  ['follows the pointer', [{ x: 0.2, y: 0.2 }, 'move', 3, 5], { x: 0.203, y: 0.21, snapLines: { x: null, y: null } }],
  ['snaps to the middle', [{ x: 0.1, y: 0.2 }, 'move', -90, 0], { x: 0, snapLines: { x: 500, y: null } }],
  ['does not snap as a bar', [{ x: 0.125 }, 'move', -117.1875, 0, { type: 'progress' }], { x: 0.0078125 }],
  ['keeps its other edge at the least size', [{}, 'e', -900, 0], { w: 0.04, x: -0.08 }],
  ['keeps the opposite corner', [{}, 'nw', -100, -50], { x: -0.05, y: -0.05, w: 0.3, h: 0.3 }],
  [
    'keeps its other edge where it is drawn larger',
    [{}, 'e', 100, 0, { grown: { width: 2, height: 2 } }],
    { x: 0.05, w: 0.25 },
  ],
  [
    'stops growing where its centre would leave the box',
    [{ x: 0.4 }, 'e', 700, 0, { anchorMode: 'device' }],
    { x: 0.5, w: 0.4 },
  ],
  ['keeps ten fixed pixels', [FIXED, 'se', -900, -900], { fixedSize: { width: 10, height: 10 } }],
  [
    'goes over to the device beside the picture, at its size',
    [{}, 'move', 100, 600],
    { anchorMode: 'device', x: 0.1, y: 0.3, h: 0.05 },
  ],
  [
    'goes over to the picture',
    [{ y: -0.4 }, 'move', 0, 850, { anchorMode: 'device' }],
    { anchorMode: 'reference', y: 0.1, h: 0.8 },
  ],
  [
    'stays out of a box that is too small',
    [{ y: -0.3, h: 0.385 }, 'move', 0, 700, { anchorMode: 'device' }],
    { anchorMode: 'device', h: 0.385 },
  ],
  ['stays on its canvas', [{}, 'move', 0, 900, { anchorMode: 'canvas' }], { anchorMode: 'canvas', y: 0.4 }],
])('a dragged sticker %s', (_, drag, expected) => expect(dragged(...drag)).toMatchObject(expected));

test('a zone stays on the picture when its sticker is dragged beside it', () => {
  const draggable = { enabled: true, targetZone: { x: 0.3, y: 0.2, w: 0.2, h: 0.4 } };
  const sticker = StageEntitySchema.parse({ id: 'a', draggable });
  const { targetZone } = keepTargetZone(sticker, boxes.contentBox, boxes.devBox).draggable!;
  // The zone keeps its pixels while the box becomes four times as high: 0.2 of 500 is 100, or 0.05
  // of 2000, and the height of 200 becomes 0.1. The widths are equal, so x and w stay.
  expect(targetZone).toMatchObject({ x: 0.3, y: 0.05, w: 0.2, h: 0.1 });
});

test('a zone stays in its box and snaps to nothing; the corridor spans the way to it', () => {
  const box = { left: 0, top: 0, width: 1000, height: 400 };
  const sticker = StageEntitySchema.parse({ id: 'a', transform: { w: 0.1, h: 0.1 } });
  const zone = getTargetZone(sticker);
  // The default zone starts at x 0.25, so -245 pixels lead to 0.005, which a sticker would snap to
  // 0. Downwards 900 is far outside, and a height of 0.1 stops the centre at 0.45.
  expect(editTargetZone(zone, box, -245, 900, 'move')).toEqual({ ...zone, x: 0.005, y: 0.45 });

  // The centres are 200 pixels apart, from (50, 20) to (250, 20). The zone's end has the larger
  // radius, so its arc alone carries the large-arc flag.
  const wide = { ...zone, x: 0.2, w: 0.2, h: 0.25 };
  expect(
    computeCorridorGizmoGeometry(sticker.transform, wide, StageDampingConfigSchema.parse({}), box).pathComfort,
  ).toBe(
    'M 46.82 -5.00 L 243.65 -30.00 A 50.40 50.40 0 1 1 243.65 70.00 L 46.82 45.00 A 25.20 25.20 0 0 1 46.82 -5.00 Z',
  );
  // A higher intensity shortens the stretch allowed beyond the corridor.
  expect([0, 5, 7.5, 12].map((intensity) => resolveDampingStretchLimit(1, intensity))).toEqual([2, 1, 0.625, 0.25]);
});
