/*
 * Checks where `withNewBranch` puts a new branch's button. One test grows a stage from nothing and
 * then repeats this with hand-placed buttons; the other sets one button beside one other sticker
 * and compares the height chosen.
 */
import { expect, test } from 'vitest';
import { computeLayoutModePositions } from '#core';
import { UniversalStageDataSchema } from '#schema';
import { withNewBranch } from './branches.ts';

test("a new button joins the theme's row, or takes a free place among buttons that were placed by hand", () => {
  const inRow = withNewBranch(withNewBranch(undefined, undefined), undefined);
  expect(inRow.entities.map(({ layoutMode }) => layoutMode)).toEqual(['layout', 'layout']);
  const places = computeLayoutModePositions(inRow.entities, { devBox: { left: 0, top: 0, width: 390, height: 844 } });
  const [first, second] = inRow.entities.map(({ id }) => places.get(id)!.y);
  expect(first).toBeLessThan(second!);

  // Centres at 0.37 and 0.22: the last button is the upper one, and a step is 0.12 + 0.03 = 0.15.
  const entities = inRow.entities.map((button, index) => ({
    ...button,
    layoutMode: 'free' as const,
    anchorMode: 'reference' as const,
    transform: { ...button.transform, x: 0.1 * index, y: 0.37 - 0.15 * index, w: 0.3, h: 0.12 },
  }));
  // The second call starts from the button that the first added, so the places go 0.22, 0.07,
  // -0.08.
  const added = withNewBranch(withNewBranch({ ...inRow, entities }, undefined), undefined).entities.slice(2);
  expect(
    added.map(({ layoutMode, anchorMode, transform }) => [layoutMode, anchorMode, transform.y.toFixed(2)]),
  ).toEqual([
    ['free', 'reference', '0.07'],
    ['free', 'reference', '-0.08'],
  ]);
});

// Steps are 0.13 + 0.03 = 0.16 from 0.36, upwards first: 0.2, 0.04, -0.12; 0.52 would leave the
// frame. The panel is ignored because it already overlaps the button. The last picture ends at
// 0.28, above the button's edge at 0.295, so it counts, blocks every place, and the nearest is
// used anyway.
test.each<[string, object, number]>([
  ['a clock above the last button', { transform: { y: 0.2, w: 0.2, h: 0.1 } }, 0.04],
  [
    'a clock that hangs on the screen, not on the picture',
    { anchorMode: 'device', transform: { y: 0.1, h: 0.05 } },
    -0.12,
  ],
  ['a panel under the buttons', { transform: { y: 0.2, w: 0.9, h: 0.6 } }, 0.2],
  [
    'a hidden sticker that lets clicks through',
    { visual: { opacity: 0 }, ignoreEvents: true, transform: { y: 0.2 } },
    0.2,
  ],
  ['a picture that leaves no room', { transform: { y: -0.11, w: 1, h: 0.78 } }, 0.2],
])('beside %s, a new button takes the nearest place', (_, fields, y) => {
  const placed = { layoutMode: 'free', anchorMode: 'reference', triggerBinding: { mode: 'output', outputId: 'a' } };
  const entities = [
    { id: 'button', ...placed, transform: { y: 0.36, w: 0.3, h: 0.13 } },
    { id: 'other', type: 'counter', ...fields },
  ];
  const stage = UniversalStageDataSchema.parse({
    outputs: [{ id: 'a', name: 'a' }],
    entities,
  });
  expect(withNewBranch(stage, undefined).entities.at(-1)!.transform.y).toBeCloseTo(y);
});
