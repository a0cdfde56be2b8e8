import { expect, test } from 'vitest';
import { EMPTY_UNIVERSAL_STAGE } from './media.ts';
import { resolveStageBaseDimensions, withWorkOrientation } from './geometry.ts';
import { themeLengths } from './question.ts';

test('the first sticker, which gives a stage its frame, changes no length of the theme', () => {
  const framed = { ...EMPTY_UNIVERSAL_STAGE, baseWidth: 1920, baseHeight: 1080 };
  expect(themeLengths(withWorkOrientation(EMPTY_UNIVERSAL_STAGE, 'landscape'))(54)).toBe('5cqmin');
  expect(themeLengths(framed)(54)).toBe('5cqmin');
  expect(themeLengths(EMPTY_UNIVERSAL_STAGE)(39)).toBe('10cqmin');
});

test('an ending page without a frame is made for a phone, held as the work is', () => {
  const page = withWorkOrientation(EMPTY_UNIVERSAL_STAGE, 'landscape', true);
  expect(resolveStageBaseDimensions(page)).toMatchObject({ baseW: 844, baseH: 390 });
  // An edit has stored it, and then the work was turned.
  expect(resolveStageBaseDimensions(withWorkOrientation(page, 'portrait', true))).toMatchObject({ baseW: 390 });
  const own = { ...EMPTY_UNIVERSAL_STAGE, baseWidth: 390, baseHeight: 844 };
  expect(withWorkOrientation(own, 'landscape', true)).toBe(own);
});
