/*
 * Checks how a theme dresses buttons: which theme applies, how its layout turns into a visual and
 * a size, and how a sticker that inherits its style merges with it. The last tests also go the
 * other way, fixing the theme's look in a detached sticker and writing a sticker's look into the
 * layout. The layouts are spread copies of `DEFAULT_INTERACTION_LAYOUT`, so the expected values
 * depend on its options too.
 */
import { expect, test } from 'vitest';
import { DEFAULT_INTERACTION_LAYOUT } from './interaction-layout.ts';
import { StageEntitySchema, StageVisualConfigSchema } from './stage.ts';
import {
  applyStickerSizeInheritance,
  buttonSizeFromLayout,
  buttonVisualFromLayout,
  createDefaultThemes,
  detachStickerVisual,
  overwriteThemeButtonStyle,
  PloqThemeSchema,
  resolveActiveTheme,
  resolveStickerVisual,
} from './theme.ts';

test('the first active theme of a node type dresses its nodes, else the first of that type', () => {
  const theme = (id: string, isActive: boolean) => PloqThemeSchema.parse({ id, name: id, isActive });
  const [, ending] = createDefaultThemes();
  // The ending theme comes first but is of another type, "a" is inactive, and "b" precedes "c".
  expect(resolveActiveTheme([ending!, theme('a', false), theme('b', true), theme('c', true)])?.id).toBe('b');
  expect(resolveActiveTheme([theme('a', false), theme('b', false)])?.id).toBe('a');
  expect(resolveActiveTheme([ending!])).toBeUndefined();
  expect(resolveActiveTheme(undefined)).toBeUndefined();
});

test('a new theme starts complete and owns its records', () => {
  const [interaction, ending] = createDefaultThemes();
  expect(interaction).toMatchObject({ id: 'basic-interaction', layout: DEFAULT_INTERACTION_LAYOUT, isProtected: true });
  expect(interaction).not.toHaveProperty('fx');
  // Identity matters here: a nested record shared with the constant would let an edit of one theme
  // change the defaults.
  expect(interaction!.layout.titleAnchor).not.toBe(DEFAULT_INTERACTION_LAYOUT.titleAnchor);
  expect(ending!.ending.failure.buttons).not.toBe(interaction!.ending.failure.buttons);
});

test("a button takes its look from the layout's option style", () => {
  const layout = {
    ...DEFAULT_INTERACTION_LAYOUT,
    optionFontSize: 100,
    optionBackgroundImage: 'bg.png',
    optionBgFit: 'repeat' as const,
    optionBorderWidth: 3,
    optionShowShadow: true,
  };
  // `imageFit` has no "repeat", so `backgroundFit` carries it and `imageFit` takes "cover".
  const image = { backgroundType: 'image', backgroundAssetId: 'bg.png', backgroundFit: 'repeat', imageFit: 'cover' };
  // 100 is cut to 72, the maximum in the visual's schema. The border width of 3 yields 0, as
  // setting a width doesn't switch the border on.
  expect(buttonVisualFromLayout(layout, 'A')).toMatchObject({
    text: 'A',
    fontSize: 72,
    borderWidth: 0,
    shadowBlur: 12,
    ...image,
  });
  expect(buttonVisualFromLayout({ ...layout, optionShowBackground: false })).toMatchObject({
    backgroundType: 'none',
    backgroundAssetId: '',
  });
  expect(buttonVisualFromLayout()).toMatchObject({
    backgroundType: 'color',
    gradientColorEnd: '#1e293b',
    shadowBlur: 0,
  });
});

test('stickers that the theme lays out take its button size', () => {
  expect(buttonSizeFromLayout()).toEqual({
    w: 100 / 1080,
    h: 40 / 1080,
    lockAspectRatio: false,
    fixedSize: { width: 100, height: 40 },
  });
  // 540 / 1080 = 0.5. A height of 0 counts as unset: `h` is 0.06, the default of the transform's
  // schema, and there is no `fixedSize`.
  const wide = { ...DEFAULT_INTERACTION_LAYOUT, optionWidth: 540, optionHeight: 0 };
  expect(buttonSizeFromLayout(wide)).toEqual({ w: 0.5, h: 0.06, lockAspectRatio: true });

  const free = StageEntitySchema.parse({ id: 'free' });
  const laidOut = StageEntitySchema.parse({ id: 'laid-out', layoutMode: 'layout', transform: { rotation: 5 } });
  const [first, second] = applyStickerSizeInheritance([free, laidOut], wide);
  // A free sticker is passed through as the same object, not as an equal copy.
  expect(first).toBe(free);
  expect(second!.transform).toEqual({ x: 0, y: 0, rotation: 5, w: 0.5, h: 0.06, lockAspectRatio: true });
});

test('a bound sticker brings only its text and sound; once detached, it keeps the look it had', () => {
  const layout = { ...DEFAULT_INTERACTION_LAYOUT, optionTextColor: '#123456' };
  const bound = StageEntitySchema.parse({
    id: 'b',
    styleInherit: true,
    visual: { text: 'Go', fontColor: 'red', opacity: 0.5 },
  });
  expect(resolveStickerVisual(bound, layout)).toMatchObject({ text: 'Go', fontColor: '#123456', opacity: 1 });
  // The second argument is laid over the theme's look, so the font size of 30 wins.
  expect(detachStickerVisual(bound, { fontSize: 30 }, layout)).toMatchObject({
    text: 'Go',
    fontColor: '#123456',
    fontSize: 30,
  });
  expect(resolveStickerVisual({ ...bound, styleInherit: false }, layout)).toEqual(bound.visual);
  const loud = { ...layout, optionClickSound: 'theme.mp3' };
  const soundOf = (visual: object) => resolveStickerVisual({ ...bound, visual }, loud).clickSoundAssetId;
  // An absent sound falls back to the theme's; an empty one counts as the sticker's own choice and
  // stays.
  expect([{}, { clickSoundAssetId: 'bell.mp3' }, { clickSoundAssetId: '' }].map(soundOf)).toEqual([
    'theme.mp3',
    'bell.mp3',
    '',
  ]);
});

test("a sticker's look becomes the theme's button style and comes back the same", () => {
  const visual = StageVisualConfigSchema.parse({
    backgroundType: 'image',
    backgroundAssetId: 'bg.png',
    backgroundFit: 'center',
    borderWidth: 2,
    shadowBlur: 0,
    shadowColor: '',
  });
  const layout = overwriteThemeButtonStyle({ ...DEFAULT_INTERACTION_LAYOUT, optionWidth: 321 }, visual);
  // Size isn't part of the look, so the width of 321 survives. "center" becomes "cover", and the
  // empty shadow colour gives way to a usable one.
  expect(layout).toMatchObject({
    optionWidth: 321,
    optionBackgroundImage: 'bg.png',
    optionBgFit: 'cover',
    optionShowBorder: true,
    optionShowShadow: false,
    optionShadowBlur: 0,
    optionShadowColor: 'rgba(0, 0, 0, 0.3)',
  });
  // With the shadow off, its vertical offset comes back as 0; every other option must survive the
  // round trip.
  expect(overwriteThemeButtonStyle(layout, buttonVisualFromLayout(layout))).toEqual({
    ...layout,
    optionShadowOffsetY: 0,
  });
});
