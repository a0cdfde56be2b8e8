/*
 * Covers the list logic behind the variables and props: which entry stays selected, how a change
 * finds its entry, and how field values are converted. The functions get plain lists and values,
 * so nothing is drawn.
 */
import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot, type PloqVariable } from '#schema';
import { changeEntry, makeNewVar, readNames, shownIndex, shownNumber, toDurationMs, VARIABLES } from './inventory.ts';

const workWith = (...names: string[]) => {
  const importantInfo = names.map((name): PloqVariable => ({ ...makeNewVar(), name }));
  return { ...createMinimalPloqSnapshot().variables, importantInfo };
};

test('the selection stays on its entry; once that is gone, the one in its place is next, else the last', () => {
  const selection = { key: 'c', index: 2 };
  // With "c" gone, "abd" keeps index 2, which is now "d", and "ab" falls back to 1. An empty list
  // gives -1.
  const lists = ['abc', 'bc', 'abcd', 'abd', 'ab', ''].map((keys) => shownIndex(selection, keys.split('')));
  expect(lists).toEqual([2, 1, 2, 2, 1, -1]);
});

test('a change reaches its entry wherever that is by now, and nothing else', () => {
  const file = workWith('a', 'b', 'c');
  const [, b] = file.importantInfo;
  const bounded = changeEntry(VARIABLES, file, b!, { min: 0, max: 10 });
  const moved = { ...bounded, importantInfo: bounded.importantInfo.slice(1) };
  // `b` is outdated by now, as the first change replaced it and the list has shifted. It is found
  // by its key, and `max` from the first change must survive.
  const next = changeEntry(VARIABLES, moved, b!, { displayName: '金币', min: undefined });
  expect(next.importantInfo[0]).toEqual({ ...b, displayName: '金币', max: 10 });
  expect(next.importantInfo[1]).toBe(file.importantInfo[2]);
  const gone = workWith('a');
  expect(changeEntry(VARIABLES, gone, b!, { displayName: '金币' })).toBe(gone);
});

test('what the fields show and read', () => {
  expect([true, '7', 'abc', 2.5].map(shownNumber)).toEqual([1, 7, 0, 2.5]);
  expect([0, 0.2, 2.46, 10].map(toDurationMs)).toEqual([500, 500, 2460, 8000]);
  expect([readNames('露比，市长, , '), readNames(' ')]).toEqual([['露比', '市长'], []]);
});
