/*
 * Pins the edge cases of small rules shared by the inspectors: limits of an inset, a search that
 * wraps round, and the prefix of a variable's key.
 */
import { expect, test } from 'vitest';
import { bindingCandidateKey, clampNineSliceInset, nextVisibleIndex } from './presets.ts';

test('an inset is a whole number of pixels within its limits', () => {
  expect([12.6, -4, 900, '', Number.NaN].map(clampNineSliceInset)).toEqual([13, 0, 500, 0, 0]);
});

test('the next visible one is found round the end, from wherever the search starts', () => {
  const order = ['a', 'b', 'c', 'd', 'e'];
  // Only index 1 is visible. A start of -4 wraps straight to 1; 12 wraps to 2 and goes on through
  // 3, 4 and 0.
  expect([3, 1, -4, 12].map((start) => nextVisibleIndex(order, new Set('b'), start))).toEqual([1, 1, 1, 1]);
  expect(nextVisibleIndex(order, new Set(), 3)).toBe(-1);
});

test('a name that says where its variable lives keeps it', () => {
  expect(bindingCandidateKey('local_var', 'hp')).toBe('local:hp');
  expect(bindingCandidateKey('global_var', 'hp')).toBe('global:hp');
  expect(bindingCandidateKey('local_var', 'global:hp')).toBe('global:hp');
});
