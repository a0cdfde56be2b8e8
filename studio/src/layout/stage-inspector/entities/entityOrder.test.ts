/*
 * Checks the order of stickers on a mixed list, in which a canvas holds the highest layer.
 */
import { expect, test } from 'vitest';
import { sortStageEntities } from './entityOrder.ts';

test('the topmost sticker comes first, canvases last', () => {
  const entities = [
    { id: 'frame', type: 'canvas', zIndex: 50 },
    { id: 'low', type: 'image', zIndex: 5 },
    { id: 'first', type: 'button' },
    { id: 'second', type: 'qte', zIndex: 10 },
    { id: 'base', type: 'canvas' },
    { id: 'top', type: 'video', zIndex: 30 },
  ] as const;
  // "first" has no layer and counts as 10, so it ties with "second" and keeps its earlier place.
  expect(sortStageEntities(entities).map(({ id }) => id)).toEqual(['top', 'first', 'second', 'low', 'frame', 'base']);
});
