import { expect, test } from 'vitest';
import { EMPTY_UNIVERSAL_STAGE } from './media.ts';
import { themeLengths } from './question.ts';

test('the first sticker, which gives a stage its frame, changes no length of the theme', () => {
  const framed = { ...EMPTY_UNIVERSAL_STAGE, baseWidth: 1920, baseHeight: 1080 };
  expect(themeLengths(EMPTY_UNIVERSAL_STAGE, 'landscape')(54)).toBe('5cqmin');
  expect(themeLengths(framed, 'landscape')(54)).toBe('5cqmin');
  expect(themeLengths(EMPTY_UNIVERSAL_STAGE, 'portrait')(39)).toBe('10cqmin');
});
