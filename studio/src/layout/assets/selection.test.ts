/*
 * Tests how clicks with modifier keys change the selection in a list of four rows.
 */
import { expect, test } from 'vitest';
import { extendSelection, NO_SELECTION, selectOnly } from './selection.ts';

const shown = ['a', 'b', 'c', 'd'].map((relativePath) => ({ relativePath }));
const shift = { ctrlKey: false, metaKey: false, shiftKey: true };

test('Shift selects from the anchor, which stays; Ctrl keeps the order of selecting', () => {
  const range = extendSelection(selectOnly('b'), 'd', shift, shown)!;
  expect([...range.paths]).toEqual(['b', 'c', 'd']);
  expect([...extendSelection(range, 'a', shift, shown)!.paths]).toEqual(['a', 'b']);
  // With both keys held, toggling wins over the range, so 'a' joins at the end.
  expect([...extendSelection(range, 'a', { ...shift, metaKey: true }, shown)!.paths]).toEqual(['b', 'c', 'd', 'a']);
  // A range needs an anchor that is among the shown rows.
  for (const without of [NO_SELECTION, selectOnly('hidden')]) {
    expect(extendSelection(without, 'a', shift, shown)).toBeNull();
  }
});
