/*
 * Checks that a bundle is recognized by its manifest without throwing on bad input, and that
 * categories and entry names are normalized.
 */
import { expect, test } from 'vitest';
import { isKestrinPloqBundle, KESTRIN_KIND, normalizeBibleCategory } from './siblingFormat.ts';
import { zipEntryName } from '#schema';

test('bundles of the sibling product are known and read leniently', () => {
  const bundle = (main: string) => isKestrinPloqBundle(new Map([['main.json', main]]));
  expect([
    bundle(`{"meta":{"kind":"${KESTRIN_KIND}"}}`),
    bundle('null'),
    bundle('{'),
    isKestrinPloqBundle(new Map()),
  ]).toEqual([true, false, false, false]);
  // `  Location ` is trimmed and lower-cased before the lookup; 7 is no text and ends as `world`.
  expect(['  Location ', 'faction', 'prop', 7].map(normalizeBibleCategory)).toEqual([
    'setting',
    'world',
    'prop',
    'world',
  ]);
  expect(zipEntryName('/chapters\\01-a.json')).toBe('chapters/01-a.json');
});
