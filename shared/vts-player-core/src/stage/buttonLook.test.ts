/*
 * Checks the CSS that `stageButtonVisualCss` spreads over a button's frame, inner box and text,
 * above all where one setting displaces another.
 */
import { expect, test } from 'vitest';
import { StageVisualConfigSchema, type StageVisualConfig } from '#schema';
import { stageButtonVisualCss } from './buttonLook.ts';

/**
 * The schema parses the visual settings, while sizes named "scaled" are passed ready-made. Only
 * lengths taken from `visual` are multiplied by the scale of 2.
 */
const look = (visual: Partial<StageVisualConfig>, more: Partial<Parameters<typeof stageButtonVisualCss>[0]> = {}) =>
  stageButtonVisualCss({
    visual: StageVisualConfigSchema.parse(visual),
    visualScale: 2,
    scaledFontSize: 14,
    scaledBorderRadius: 8,
    scaledBorderWidth: 0,
    blurPx: 0,
    bgImageUrl: '',
    borderImageUrl: '',
    hovered: false,
    ...more,
  });

test('text too small for browsers is laid out larger and shrunk towards its side', () => {
  // 9 / 12 gives the scale of 0.75. The text box is widened to 100 / 0.75 = 133%, so that it fills
  // the button again once shrunk.
  const { frame, text } = look({ textAlign: 'left' }, { scaledFontSize: 9 });
  expect(frame.fontSize).toBe('12px');
  expect(text).toMatchObject({ width: '133%', transform: 'scale(0.75)', transformOrigin: 'left center' });
  expect(look({}, { scaledFontSize: 13.6 }).frame.fontSize).toBe('14px');
});

test('a shadow may be sharp; under the pointer an empty colour hides it, but keeps the border', () => {
  // An empty hover shadow colour counts as set and turns the shadow transparent, whereas an empty
  // hover border colour falls back to the normal one.
  const visual = { shadowX: 2, shadowColor: 'red', borderColor: 'blue', hoverShadowColor: '', hoverBorderColor: '' };
  expect(look(visual).frame.boxShadow).toBe('4px 0px 0px red');
  expect(look(visual, { hovered: true }).frame).toMatchObject({
    boxShadow: '4px 0px 0px transparent',
    borderColor: 'blue',
  });
  expect(look({}).frame.boxShadow).toBe('none');
});

test('a nine-slice picture is the border, unless the button has a border picture of its own', () => {
  const visual = { backgroundType: 'image', imageFit: 'nine_slice', borderWidth: 3 } as const;
  const plain = look(visual, { bgImageUrl: 'a.png' });
  expect(plain.frame).toMatchObject({ borderImageSource: 'url("a.png")', borderWidth: '24px 24px 24px 24px' });
  expect(plain.inner).toMatchObject({ padding: '0px', backgroundColor: 'transparent' });
  // The border picture occupies the frame, so the background moves to the inner box and is drawn
  // as "cover". The slice uses the unscaled border width of 3, though the border is drawn 6 pixels
  // wide.
  const framed = look(visual, { bgImageUrl: 'a.png', borderImageUrl: 'b.png', scaledBorderWidth: 6 });
  expect(framed.frame).toMatchObject({ borderImageSource: 'url("b.png")', borderImageSlice: '3 fill' });
  expect(framed.inner).toMatchObject({ backgroundImage: 'url("a.png")', backgroundSize: 'cover' });
});
