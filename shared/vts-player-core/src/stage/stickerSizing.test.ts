/*
 * Checks what an edit of a sticker carries along: its look when it leaves or rejoins the theme,
 * its anchor and transform around layout mode, and its size when its sizing changes. The layout
 * tests send patches through `edit` and compare rectangles from `pixelsOf`, since equal shares
 * mean different pixels under different anchors. One set of boxes serves them all.
 */
import { expect, test } from 'vitest';
import { InteractionLayoutSchema, type StageEntity, StageEntitySchema } from '#schema';
import { centreOf, computeStageEntityGeometry, resolveEntityTargetBox, resolveStageLayoutBoxes } from './geometry.ts';
import { presentStageEntities } from './layoutMode.ts';
import {
  resolveStickerLayoutModePatch,
  resolveStickerVisualPatch,
  setStageEntityResponsiveSizing,
  type StageEntityPatch,
} from './stickerSizing.ts';

/**
 * Offsets run from a box's centre: on this screen of 390 by 844, x 0.1 on the device is 39 pixels
 * right of 195, and y 0.1 is 84.4 below 422.
 */
const boxes = resolveStageLayoutBoxes(390, 844);
const sticker = (parts: object = {}): StageEntity => StageEntitySchema.parse({ id: 's', ...parts });

/** Edits the sticker as the editors do: the patch's transform goes over the old one, then what has to follow from it. */
function edit(current: StageEntity, patch: StageEntityPatch) {
  const mode = resolveStickerLayoutModePatch(current, patch, [current], boxes, InteractionLayoutSchema.parse({}));
  const { transform } = current;
  // The resolved mode goes last, so its anchor wins over the one the edit asked for. Undefined
  // members in it clear the old fields.
  return {
    ...current,
    ...patch,
    ...mode,
    transform: { ...transform, ...patch.transform, ...mode.transform },
  } as StageEntity;
}

function pixelsOf(entity: StageEntity) {
  const [drawn] = presentStageEntities([entity], { devBox: boxes.devBox });
  const { pixelX, pixelY, pixelW, pixelH } = computeStageEntityGeometry(drawn!, resolveEntityTargetBox(drawn!, boxes));
  return [pixelX, pixelY, pixelW, pixelH];
}

test('a sticker keeps the look of the theme until its style is edited', () => {
  const bound = sticker({ styleInherit: true, visual: { text: 'Go' } });
  expect(resolveStickerVisualPatch(bound, { visual: { text: 'Stop' } })).toEqual({
    visual: { ...bound.visual, text: 'Stop' },
  });
  const ringing = resolveStickerVisualPatch(bound, { visual: { clickSoundAssetId: 'bell.mp3' } });
  expect(ringing).toEqual({ visual: { ...bound.visual, clickSoundAssetId: 'bell.mp3' } });
  const silent = { visual: { clickSoundAssetId: '' } };
  // No theme is passed, so the sound is compared with the default layout's. An equal one is
  // removed from the visual instead of being stored.
  expect(resolveStickerVisualPatch({ ...bound, visual: ringing.visual! }, silent)).toEqual({ visual: bound.visual });
  const loud = InteractionLayoutSchema.parse({ optionClickSound: 'theme.mp3' });
  expect(resolveStickerVisualPatch(bound, silent, loud)).toMatchObject(silent);
  const detached = resolveStickerVisualPatch(bound, { visual: { fontSize: 30 } });
  expect(detached).toMatchObject({
    styleInherit: false,
    visual: { text: 'Go', fontSize: 30, backgroundType: 'color' },
  });
  expect(detached).not.toHaveProperty('transform');
  // In layout mode the button was drawn at the theme's 100 by 40, so detaching has to write that
  // size down.
  expect(
    resolveStickerVisualPatch({ ...bound, layoutMode: 'layout' }, { visual: { fontSize: 30 } }).transform,
  ).toMatchObject({ fixedSize: { width: 100, height: 40 }, lockAspectRatio: false });

  const own = sticker({ visual: { text: 'Go', fontSize: 30 } });
  // Rejoining the theme keeps the text alone, so the font size of 30 falls back to the schema's
  // 14.
  const restored = resolveStickerVisualPatch(own, { styleInherit: true });
  expect(restored).toMatchObject({ styleInherit: true, visual: { text: 'Go', fontSize: 14 } });
  expect(resolveStickerVisualPatch(own, { styleInherit: true, visual: { text: 'New' } }).visual?.text).toBe('New');
});

test.each([
  ['the picture', {}],
  ['the device', { anchorMode: 'device' }],
  ['a box on the device', { anchorMode: 'device', referenceRatio: 1 }],
])('a sticker on %s comes back from layout mode to where it was', (_, anchor) => {
  const free = sticker({ ...anchor, transform: { x: 0.1, y: 0.2, w: 0.3 } });
  // Entering layout mode sets the old transform and anchor aside. A plain device anchor is saved
  // as undefined, which leaving reads as the device again.
  const arranged = edit(free, { layoutMode: 'layout' });
  expect(arranged).toMatchObject({ layoutMode: 'layout', anchorMode: 'device', referenceRatio: undefined });
  expect(edit(arranged, { anchorMode: 'reference' }).anchorMode).toBe('device');
  // toEqual treats undefined members as absent, so the cleared backups don't count as differences.
  expect(edit(arranged, { layoutMode: 'free' })).toEqual({ ...free, layoutMode: 'free' });
});

const arranged = sticker({
  layoutMode: 'layout',
  anchorMode: 'device',
  transform: { lockAspectRatio: false, fixedSize: { width: 100, height: 40 } },
});

// The layout puts the button at the bottom edge, centred on 195, 824. Dragging along x alone keeps
// that height. The new centre picks the anchor: y 0.1 lands at 506, on the picture, but 0.45 at
// 802, beside it. In the last row the 80 by 90 pixels win over the shares, which would give 78 by
// 84.
test.each<[string, StageEntityPatch, string, number[]]>([
  ['freed in place', { layoutMode: 'free' }, 'device', [145, 804, 100, 40]],
  ['dragged on the picture', { transform: { x: 0.1, y: 0.1 } }, 'reference', [184, 486, 100, 40]],
  ['dragged beside the picture', { transform: { x: 0, y: 0.45 } }, 'device', [145, 782, 100, 40]],
  ['dragged sideways', { transform: { x: 0.1 } }, 'device', [184, 804, 100, 40]],
  ['made wider', { transform: { w: 0.5 } }, 'device', [98, 804, 195, 40]],
  [
    'resized in pixels',
    { transform: { x: 0, y: 0, w: 0.2, h: 0.1, lockAspectRatio: false, fixedSize: { width: 80, height: 90 } } },
    'reference',
    [155, 377, 80, 90],
  ],
])('a button of the layout, %s, stays under the hand', (_, patch, anchorMode, pixels) => {
  const freed = edit(arranged, patch);
  expect(freed).toMatchObject({ layoutMode: 'free', anchorMode, transform: { lockAspectRatio: true } });
  expect(pixelsOf(freed)).toEqual(pixels);
});

test('coordinates that come with an anchor are meant in its box', () => {
  // y 0.5 is half a box below the centre, so it means the picture's bottom edge here, not the
  // screen's.
  const freed = edit(arranged, { anchorMode: 'reference', transform: { x: 0, y: 0.5 } });
  const { contentBox } = boxes;
  expect(centreOf(freed.transform, contentBox).y).toBeCloseTo(contentBox.top + contentBox.height);
});

test('an entity keeps its size when its sizing changes', () => {
  const responsive = sticker({ transform: { w: 0.2, h: 0.1 } });
  // 0.2 of 390 is 78, and 0.1 of 844 is 84.4, held as 84.
  const fixed = setStageEntityResponsiveSizing(responsive, false, boxes.devBox);
  expect(fixed.transform).toMatchObject({ lockAspectRatio: false, fixedSize: { width: 78, height: 84 } });
  expect(setStageEntityResponsiveSizing(fixed, false, boxes.devBox)).toBe(fixed);
  const again = setStageEntityResponsiveSizing(fixed, true, boxes.devBox);
  expect(again.transform.w).toBeCloseTo(0.2);
  expect(again.transform).not.toHaveProperty('fixedSize');
  expect(() => setStageEntityResponsiveSizing(fixed, true, { ...boxes.devBox, width: 0 })).toThrow(
    new RangeError('Responsive sizing requires a finite, positive target box'),
  );
});
