/*
 * Checks where boxes and entities land on a surface, with numbers worked out by hand. Most cases
 * use an upright phone of 390 by 844 or a plain box of 1000 by 500, and entities are parsed from a
 * few parts so that the schema fills in the rest. The cases go from the layout of the surface
 * through design sizes, entities and anchors to the conversion between boxes.
 */
import { expect, test } from 'vitest';
import { type StageEntity, StageEntitySchema, type StageTransform } from '#schema';
import {
  computeStageEntityGeometry,
  parseCanvasRatio,
  renormalizeTransformBox,
  resolveEntityTargetBox,
  resolveStageBaseBoxes,
  resolveStageBaseDimensions,
  resolveStageLayoutBoxes,
  resolveStickerInferredAnchor,
} from './geometry.ts';

const entity = (parts: object): StageEntity => StageEntitySchema.parse({ id: 'e', ...parts });
const phone = resolveStageLayoutBoxes(390, 844);
const box = { left: 0, top: 0, width: 1000, height: 500 };

test('the picture fills the short side of the surface', () => {
  // The width is the short side: 390 / (9 / 16) is 693.33, and (844 - 693.33) / 2 is 75.33, both
  // rounded down.
  expect(phone).toEqual({
    devBox: { left: 0, top: 0, width: 390, height: 844 },
    contentBox: { left: 0, top: 75, width: 390, height: 693 },
    vRatio: 9 / 16,
    objectFit: 'contain',
  });
  const wide = resolveStageLayoutBoxes(1000, 500, 2.131);
  expect(wide.objectFit).toBe('cover');
  // Halves go up, also below zero: the picture begins 32.75 px to the left.
  expect(wide.contentBox).toEqual({ left: -33, top: 0, width: 1066, height: 500 });
  // A square surface counts as upright. The picture is 231 high, so its top lies at -65.5, which
  // rounds up to -65.
  expect(resolveStageLayoutBoxes(100, 100, 100 / 231).contentBox.top).toBe(-65);
});

// A background ratio of 1.3 is just enough for landscape. The upright tablet without a preset gets
// the phone's size, because the default preset is a phone and phones are matched first.
test.each([
  [{}, 390, 844, 'mobile'],
  [{ orientation: 'landscape' }, 1920, 1080, 'pc'],
  [{ bgNaturalRatio: 1.3 }, 1920, 1080, 'pc'],
  [{ baseWidth: 500, baseHeight: 800 }, 500, 800, 'mobile'],
  [{ deviceType: 'tablet' }, 390, 844, 'mobile'],
  [{ deviceType: 'tablet', orientation: 'landscape' }, 1024, 768, 'tablet'],
  [{ devicePresetId: 'phone-19-5-9', orientation: 'landscape' }, 932, 390, 'mobile'],
  [{ devicePresetId: 'cinema-21-9', orientation: 'landscape' }, 2560, 1080, 'pc'],
] as const)('the design size of %o', (stage, baseW, baseH, deviceType) => {
  expect(resolveStageBaseDimensions(stage)).toEqual({ baseW, baseH, deviceType });
});

test('a canvas is turned by its rotation', () => {
  expect(parseCanvasRatio('9:16', -90)).toBeCloseTo(16 / 9);
  expect(parseCanvasRatio('4:3', 180)).toBeCloseTo(4 / 3);
  expect(parseCanvasRatio('free')).toBeCloseTo(16 / 9);
  const canvas = entity({ type: 'canvas', canvasConfig: { aspectRatio: '1:1' }, transform: { x: 0.4, w: 0.1 } });
  // The stored place is ignored: the square takes the height of 500 and is centred at (1000 - 500)
  // / 2.
  expect(computeStageEntityGeometry(canvas, box)).toMatchObject({ pixelX: 250, pixelY: 0, pixelW: 500, pixelH: 500 });
  // The fit would be 8 by 8, so the minimum of 20 by 16 applies.
  expect(computeStageEntityGeometry(canvas, { ...box, width: 10, height: 8 })).toMatchObject({
    pixelW: 20,
    pixelH: 16,
  });
});

test('an entity in its box', () => {
  const place = { x: 0.25, y: -0.25, w: 0.001, h: 0.1 };
  // The width of 1 px is raised to 10, and the centre stays at 0.75 * 1000, so the left edge is
  // 750 - 5. Vertically it is 0.25 * 500 - 25.
  expect(computeStageEntityGeometry(entity({ transform: place }), box)).toMatchObject({
    pixelX: 745,
    pixelY: 100,
    pixelW: 10,
    pixelH: 50,
  });
  const bar = entity({ type: 'progress', transform: place });
  // A progress bar keeps its 1 px and its fraction: 750 - 0.5.
  expect(computeStageEntityGeometry(bar, box)).toMatchObject({ pixelX: 749.5, pixelW: 1 });
  // Unusable sides are replaced by 100 and a NaN edge by 0, which gives a width of 16 and a left
  // edge of 50 - 8.
  const broken = { left: Number.NaN, top: 0, width: 0, height: Infinity };
  expect(computeStageEntityGeometry(entity({}), broken)).toMatchObject({ pixelW: 16, pixelX: 42 });
});

test('fonts and borders follow the height of the box, compared with the design', () => {
  const visual = { fontSize: 20, borderWidth: 1, borderRadius: 8 };
  const scaleOf = (parts: object) =>
    computeStageEntityGeometry(
      entity({ visual, ...parts }),
      { ...phone.devBox, height: 422 },
      resolveStageBaseBoxes({}).devBox,
    );
  // The scale is 422 / 844. The border would be 0.5 px but is kept at 1.
  expect(scaleOf({})).toMatchObject({
    visualScale: 0.5,
    scaledFontSize: 10,
    scaledBorderWidth: 1,
    scaledBorderRadius: 4,
    scaledGlowPx: 7,
  });
  expect(scaleOf({ visual: { normalizeVisual: false } }).visualScale).toBe(1);
  expect(scaleOf({ transform: { lockAspectRatio: false, fixedSize: { width: 50, height: 20 } } })).toMatchObject({
    visualScale: 1,
    pixelW: 50,
  });
  // The height of 1080 belongs to buttons with a reference ratio, so this entity was parsed as a
  // button, and the design box isn't used.
  expect(scaleOf({ referenceRatio: 1 }).visualScale).toBeCloseTo(422 / 1080);
});

test('an entity refers to the box that its anchor names', () => {
  const canvas = (id: string, anchorCanvasId: string) =>
    entity({ id, type: 'canvas', anchorMode: 'canvas', anchorCanvasId, canvasConfig: { aspectRatio: '1:1' } });
  const boxOf = (parts: object, others: StageEntity[] = []) => resolveEntityTargetBox(entity(parts), phone, others);
  // A square as wide as the phone, centred: (844 - 390) / 2 is 227.
  const square = { left: 0, top: 227, width: 390, height: 390 };

  // `toBe` checks that the box itself is returned, not a copy.
  expect(boxOf({})).toBe(phone.contentBox);
  expect(boxOf({ anchorMode: 'device' })).toBe(phone.devBox);
  expect(boxOf({ anchorMode: 'device', referenceRatio: 1 })).toEqual(square);
  expect(boxOf({ anchorMode: 'canvas', anchorCanvasId: 'gone' })).toBe(phone.contentBox);
  const loop = [canvas('a', 'b'), canvas('b', 'a')];
  // The chain a, b, a ends in the content box. There the square's top is 75 + (693 - 390) / 2, or
  // 226.5, which rounds to the same 227.
  expect(boxOf({ anchorMode: 'canvas', anchorCanvasId: 'a' }, loop)).toEqual({ ...square, top: 227 });
});

test('a transform keeps its pixels in another box', () => {
  const { devBox, contentBox } = phone;
  const transform: StageTransform = { x: 0.1, y: 0.3, w: 0.2, h: 0.1, rotation: 5, lockAspectRatio: true };
  const moved = renormalizeTransformBox(transform, devBox, contentBox);
  expect(moved.h).toBeCloseTo((0.1 * 844) / 693);
  const back = renormalizeTransformBox(moved, contentBox, devBox);
  expect(back.y).toBeCloseTo(0.3);
  // Boxes are compared by their sides, so an equal copy also returns the transform untouched.
  expect(renormalizeTransformBox(transform, devBox, { ...devBox })).toBe(transform);
  // Edges belong to the picture: 390 is its right edge and 75 its top, while 74 lies just outside.
  expect(resolveStickerInferredAnchor({ x: 390, y: 75 }, phone)).toBe('reference');
  expect(resolveStickerInferredAnchor({ x: 200, y: 74 }, phone)).toBe('device');
});
