/*
 * Checks the list of cinematic presets, in its fixed order, and the three-way answer of
 * `rectContains`.
 */
import { expect, test } from 'vitest';
import { isContinuousPreset, listCinematicPresets, rectContains } from './cinematic.ts';

test('one-shot slots offer the effects that end by themselves', () => {
  expect(listCinematicPresets().filter((preset) => !isContinuousPreset(preset))).toEqual([
    'fade',
    'dipBlack',
    'flash',
    'shake',
  ]);
  // "toString" exists on every plain object by inheritance, so the lookup must accept own keys
  // only.
  expect(['none', 'toString'].map(isContinuousPreset)).toEqual([false, false]);
});

test('the edges of a control belong to it, and an unknown place decides nothing', () => {
  const rect = { left: 0, top: 0, right: 10, bottom: 5 };
  expect([rectContains(rect, 10, 5), rectContains(rect, 10.1, 5)]).toEqual([true, false]);
  // Undefined, unlike false, tells the caller that the point couldn't be judged.
  expect([rectContains(null, 1, 1), rectContains(rect, Infinity, 1)]).toEqual([undefined, undefined]);
});
