import { expect, test } from 'vitest';
import { computeLayoutModePositions } from '#core';
import { withNewBranch } from './branches.ts';

test("a new button joins the theme's row, or takes a free place among buttons that were placed by hand", () => {
  const inRow = withNewBranch(withNewBranch(undefined, undefined), undefined);
  expect(inRow.entities.map(({ layoutMode }) => layoutMode)).toEqual(['layout', 'layout']);
  const places = computeLayoutModePositions(inRow.entities, { devBox: { left: 0, top: 0, width: 390, height: 844 } });
  const [first, second] = inRow.entities.map(({ id }) => places.get(id)!.y);
  expect(first).toBeLessThan(second!);

  const entities = inRow.entities.map((button, index) => ({
    ...button,
    layoutMode: 'free' as const,
    anchorMode: 'reference' as const,
    transform: { ...button.transform, x: 0.1 * index, y: 0.37 - 0.15 * index, w: 0.3, h: 0.12 },
  }));
  const added = withNewBranch(withNewBranch({ ...inRow, entities }, undefined), undefined).entities.slice(2);
  expect(
    added.map(({ layoutMode, anchorMode, transform }) => [layoutMode, anchorMode, transform.y.toFixed(2)]),
  ).toEqual([
    ['free', 'reference', '0.07'],
    ['free', 'reference', '-0.08'],
  ]);
});
