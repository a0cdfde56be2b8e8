/*
 * Checks where layout mode puts buttons on a phone-sized box and how entities come out for
 * drawing. Three buttons with shuffled z-indexes go through the geometry, and `place` turns the
 * resulting fractions back into pixels so that the expected numbers can be read as screen
 * positions. The last test runs the whole presentation, including theme inheritance.
 */
import { expect, test } from 'vitest';
import { InteractionLayoutSchema, StageEntitySchema } from '#schema';
import { computeLayoutModeGeometry, presentStageEntities } from './layoutMode.ts';

const devBox = { left: 0, top: 0, width: 390, height: 844 };
const button = (id: string, zIndex: number, parts: object = {}) =>
  StageEntitySchema.parse({
    id,
    zIndex,
    layoutMode: 'layout',
    transform: { lockAspectRatio: false, fixedSize: { width: 100, height: 40 } },
    ...parts,
  });
/**
 * The order differs from the z-order, so a result in z-order proves the sorting.
 */
const buttons = [button('low', 10), button('high', 12), button('mid', 11)];

/** The centres in pixels and the widths. */
function place(layout: object, isVisible?: (entity: { id: string }) => boolean) {
  const layoutParams = InteractionLayoutSchema.parse(layout);
  const placements = computeLayoutModeGeometry(buttons, { devBox, layoutParams, isVisible });
  return [...placements].map(([id, { x, y, width }]) => [
    id,
    Math.round((x + 0.5) * devBox.width),
    Math.round((y + 0.5) * devBox.height),
    width,
  ]);
}

test('buttons form rows, the highest first', () => {
  // The centres lie 52 apart: 40 of height plus a gap of 12. The lowest button ends at 824 + 20 =
  // 844, the bottom of the box.
  expect(place({})).toEqual([
    ['high', 195, 720, 100],
    ['mid', 195, 772, 100],
    ['low', 195, 824, 100],
  ]);
  // Without the hidden button the block is one row shorter, and it still ends at the bottom.
  expect(place({}, ({ id }) => id !== 'mid')).toEqual([
    ['high', 195, 772, 100],
    ['low', 195, 824, 100],
  ]);
  // The block starts 10 below the top edge, so the centres are at 10 + 20 = 30. With 0 per row,
  // all buttons share one row.
  const left = { originLine: 0, expandDirection: 'downward', offset: 10, align: 'left' };
  expect(place({ optionsPerRow: 0, optionsAnchor: left })).toEqual([
    ['high', 50, 30, 100],
    ['mid', 162, 30, 100],
    ['low', 274, 30, 100],
  ]);
});

test('buttons share the width of their row, also in a short last row', () => {
  const shared = { optionsSizing: 'percent', optionsPerRow: 2 };
  // The usable width is 342: two buttons get (342 - 12) / 2 = 165 each, and the lone third one
  // gets all of it.
  expect(place(shared).map(([, , , width]) => width)).toEqual([165, 165, 342]);
  expect(place({ ...shared, optionMaxWidth: 200 }).at(-1)).toEqual(['low', 195, 824, 200]);
});

test('entities as they are drawn', () => {
  const themeLayout = InteractionLayoutSchema.parse({ optionsSizing: 'percent', optionTextColor: '#123456' });
  const free = StageEntitySchema.parse({ id: 'free' });
  const bound = button('bound', 1, { styleInherit: true, visual: { text: 'Go', fontColor: '#000000' } });
  const [drawnFree, drawn] = presentStageEntities([free, bound], { devBox, layoutParams: themeLayout, themeLayout });
  // An entity that follows nothing of the theme must come back as the same object, not as a copy.
  expect(drawnFree).toBe(free);
  expect(drawn!.visual).toMatchObject({ text: 'Go', fontColor: '#123456' });
  expect(drawn!.transform).toMatchObject({ lockAspectRatio: false, fixedSize: { width: 342, height: 40 } });
  // A box without width yields no placement, so the button keeps its own transform.
  expect(presentStageEntities([bound], { devBox: { ...devBox, width: 0 } })[0]!.transform.x).toBe(0);
});
