/*
 * Checks chapter file names, base64 round trips and the lenient reading of bundles from the
 * sibling product.
 */
import { expect, test } from 'vitest';
import { decodeBase64ToBytes, uint8ToBase64 } from './base64.ts';
import {
  buildChapterPath,
  isKestrinPloqBundle,
  KESTRIN_KIND,
  normalizeBibleCategory,
  zipEntryName,
} from './bundleFiles.ts';

// "第一章" has no character that a slug may keep, so the numbered fallback is used. In the last case
// 39 letters, a hyphen and "b" make 41 characters; the cut to 40 comes after the trimming of
// hyphens, so one stays at the end.
test.for([
  [{ index: 0, label: 'Intro Scene!' }, '01-intro-scene'],
  [{ index: 4, label: '第一章' }, '05-chapter-05'],
  [{}, '01-chapter-01'],
  [{ index: 99, label: `${'a'.repeat(39)} b` }, `100-${'a'.repeat(39)}-`],
])('the file of chapter %j', ([chapter, name]) => {
  expect(buildChapterPath(chapter as { index?: number; label?: string })).toBe(`chapters/${name as string}.json`);
});

test('media of any size cross as base64', () => {
  // 32,766 divides by 3 and needs no padding; 1 and 40,000 leave one byte over and end in "==".
  for (const length of [0, 1, 32_766, 40_000]) {
    const bytes = new Uint8Array(length).map((_, i) => i * 7);
    const text = uint8ToBase64(bytes);
    expect(text).toMatch(/^[A-Za-z0-9+/]*={0,2}$/);
    expect(decodeBase64ToBytes(text).join()).toBe(bytes.join());
  }
});

test('bundles of the sibling product are known and read leniently', () => {
  const bundle = (main: string) => isKestrinPloqBundle(new Map([['main.json', main]]));
  expect([
    bundle(`{"meta":{"kind":"${KESTRIN_KIND}"}}`),
    bundle('null'),
    bundle('{'),
    isKestrinPloqBundle(new Map()),
  ]).toEqual([true, false, false, false]);
  expect(['  Location ', 'faction', 'prop', 7].map(normalizeBibleCategory)).toEqual([
    'setting',
    'world',
    'prop',
    'world',
  ]);
  expect(zipEntryName('/chapters\\01-a.json')).toBe('chapters/01-a.json');
});
