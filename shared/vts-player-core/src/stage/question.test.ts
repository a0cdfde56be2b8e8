/*
 * Checks the CSS lengths that the theme's pixels become on stages with and without a frame, the
 * question's font size above placed and free choices, and how a page's design size follows the
 * orientation of the work.
 */
import { expect, test } from 'vitest';
import { DEFAULT_INTERACTION_LAYOUT, StageEntitySchema, type UniversalStageData } from '#schema';
import { EMPTY_UNIVERSAL_STAGE } from './media.ts';
import { resolveStageBaseDimensions, withWorkOrientation } from './geometry.ts';
import { questionCss, themeLengths } from './question.ts';

test('the first sticker, which gives a stage its frame, changes no length of the theme', () => {
  const framed = { ...EMPTY_UNIVERSAL_STAGE, baseWidth: 1920, baseHeight: 1080 };
  expect(themeLengths(withWorkOrientation(EMPTY_UNIVERSAL_STAGE, 'landscape'))(54)).toBe('5cqmin');
  expect(themeLengths(framed)(54)).toBe('5cqmin');
  // The shorter side is 390 pixels here, so 39 is a tenth of it: 10cqmin, and 10 × 9 / 16 =
  // 5.625cqh because the stage is upright.
  expect(themeLengths(EMPTY_UNIVERSAL_STAGE)(39)).toBe('min(10cqmin, 5.625cqh)');
});

test('a question keeps its proportion to the choices: in pixels as the theme places them, or with the screen', () => {
  const sizeOver = (layoutMode: 'layout' | 'free') => {
    const choice = StageEntitySchema.parse({ id: 'a', type: 'button', layoutMode });
    return questionCss(DEFAULT_INTERACTION_LAYOUT, { ...EMPTY_UNIVERSAL_STAGE, entities: [choice] })['font-size'];
  };
  const length = themeLengths(EMPTY_UNIVERSAL_STAGE)(18);
  // Both have a floor of 18px. Only the choice in layout mode adds a ceiling of 18px as well,
  // which holds the question at 18px on every screen.
  expect([sizeOver('layout'), sizeOver('free')]).toEqual([`max(18px, min(18px, ${length}))`, `max(18px, ${length})`]);
});

test('an ending page without a frame is made for a phone, and turns with the work unless an earlier studio made it', () => {
  expect(withWorkOrientation(EMPTY_UNIVERSAL_STAGE, 'landscape', true)).toBe(EMPTY_UNIVERSAL_STAGE);
  const upright: UniversalStageData = { ...EMPTY_UNIVERSAL_STAGE, orientation: 'portrait' };
  const page = withWorkOrientation(upright, 'landscape', true);
  expect(resolveStageBaseDimensions(page)).toMatchObject({ baseW: 844, baseH: 390 });
  // An edit has stored it, and then the work was turned.
  expect(resolveStageBaseDimensions(withWorkOrientation(page, 'portrait', true))).toMatchObject({ baseW: 390 });
  // These numbers equal the upright phone frame, yet the very same object must come back,
  // unturned.
  const own = { ...EMPTY_UNIVERSAL_STAGE, baseWidth: 390, baseHeight: 844 };
  expect(withWorkOrientation(own, 'landscape', true)).toBe(own);
});
