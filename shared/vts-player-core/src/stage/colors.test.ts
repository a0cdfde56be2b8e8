/*
 * Covers the colour parser and the helpers that turn visual settings into pixel sizes and CSS,
 * mostly at their limits: malformed colours, tiny scales and boxes too small for their borders.
 */
import { expect, test } from 'vitest';
import { StageVisualConfigSchema } from '#schema';
import {
  computeStageProgressVisualGeometry,
  formatStageNineSliceCss,
  parseCssColor,
  resolveStageFilterRecipe,
  resolveStageGlowRecipe,
  resolveStageNineSliceRecipe,
  resolveStageProgressTrackStyle,
} from './colors.ts';

// Short hex digits are doubled, so "a" becomes 170. Channels are limited to 0 to 255 and alpha to
// 1; 50% of 255 is rounded to 128. "constructor" guards against finding inherited object members
// among the colour names.
test.each([
  ['#abc', [170, 187, 204, 1]],
  ['#ABCD', [170, 187, 204, 221 / 255]],
  ['#11223380', [17, 34, 51, 128 / 255]],
  ['#abcde', undefined],
  ['  Transparent ', [0, 0, 0, 0]],
  ['Grey', [128, 128, 128, 1]],
  ['constructor', undefined],
  ['rgb(300, -5, 50%)', [255, 0, 128, 1]],
  ['rgba( 255 ,0,0, 50%)', [255, 0, 0, 0.5]],
  ['rgb(1, 2, 3, 2)', [1, 2, 3, 1]],
  ['rgb(1 2 3)', undefined],
  ['hsl(0, 100%, 50%)', undefined],
])('the colour %s', (text, channels) => {
  const color = parseCssColor(text);
  expect(color && [color.r, color.g, color.b, color.a]).toEqual(channels);
});

test('glows and blurs shrink with the stage, a glow to one pixel at least', () => {
  expect(resolveStageGlowRecipe({ glowColor: 'red' }, { scale: 0.5 })).toMatchObject({
    rgba: { r: 255 },
    blur: 7,
    sigma: 3.5,
    visible: true,
  });
  // The blur stays at its minimum of 1, but without a colour the glow is still invisible.
  expect(resolveStageGlowRecipe({}, { scale: 0.01 })).toMatchObject({ color: 'transparent', blur: 1, visible: false });
  // 3 * 0.4 = 1.2 rounds to 1. At a scale of 0.1 the blur rounds to 0, and the filter counts as
  // invisible.
  expect(resolveStageFilterRecipe({ blur: 3 }, { scale: 0.4 })).toEqual({ blurPx: 1, sigma: 0.5, visible: true });
  expect(resolveStageFilterRecipe({ blur: 3 }, { scale: 0.1 }).visible).toBe(false);
});

test('borders of a small box meet in the middle', () => {
  // A slice of 12 at scale 2 would be 24 wide, so it is cut to half the box: 15 across and 10
  // down. The slice itself stays at 12, as it measures the picture.
  const recipe = resolveStageNineSliceRecipe({}, { scale: 2, width: 30, height: 20 });
  expect(formatStageNineSliceCss(recipe)).toEqual({
    borderWidth: '10px 15px 10px 15px',
    borderImageSlice: '12 12 12 12 fill',
    borderImageRepeat: 'stretch',
  });
  // Half the height of 4 limits both the border and the outer radius to 2. That leaves 10 - 2 * 2
  // = 6 of the width and nothing of the height.
  expect(computeStageProgressVisualGeometry(10, 4, 3, 8)).toEqual({
    border: 2,
    outerRadius: 2,
    innerRadius: 0,
    innerWidth: 6,
    innerHeight: 0,
  });
});

test("a progress bar's track", () => {
  const track = (visual: object, url?: string) =>
    resolveStageProgressTrackStyle(StageVisualConfigSchema.parse(visual), url, 1, 100, 10);
  expect(track({ backgroundType: 'gradient' }).backgroundImage).toBe('linear-gradient(90deg, #1e293b, #0f172a)');
  expect(track({ backgroundType: 'image', imageFit: 'fill' }, 'a"b.png')).toMatchObject({
    backgroundImage: String.raw`url("a\"b.png")`,
    backgroundSize: '100% 100%',
  });
  const sliced = { backgroundType: 'image', imageFit: 'nine_slice' };
  // In a track of 100 by 10, only the top and bottom borders are cut, from 12 to 5.
  expect(track(sliced, 'a.png')).toMatchObject({ borderImageSource: 'url("a.png")', borderWidth: '5px 12px 5px 12px' });
  // Without a picture address, the nine-slice setting adds no border image.
  expect(track(sliced)).not.toHaveProperty('borderImageSource');
});
