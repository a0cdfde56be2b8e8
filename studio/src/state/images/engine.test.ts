/*
 * Pins the results of the picture calculations that need no canvas: CSS filters, curve tables,
 * tone and colour shifts, grain, crop regions and folder names. Expected values are written out as
 * numbers, so a changed constant or rounding rule shows up here. Pixels are plain RGBA bytes, and
 * alpha has to survive the tone pass.
 */
import { expect, test } from 'vitest';
import { type AdjustSettings, buildCssFilter, DEFAULT_ADJUST, DEFAULT_CURVES, DEFAULT_HSL } from './adjustments.ts';
import { cropRegion } from './pictures.ts';
import { applyGrain, applyTone } from './pixelPasses.ts';
import { aiLayerAssetDirectory } from './projectImages.ts';
import { buildLut } from './toneCurve.ts';

const curve = (...points: [number, number][]) => points.map(([x, y]) => ({ x, y }));
const greys = (...levels: number[]) => Uint8ClampedArray.from(levels.flatMap((level) => [level, level, level, 200]));
const reds = (pixels: Uint8ClampedArray) => [...pixels].filter((_, at) => at % 4 === 0);

// The warm values grow in proportion: 29 gives 100 + 0.3 × 29 = 108.7, so 109%. Cold values put
// the sepia between two half turns of the hue, which makes its tint bluish and brings the other
// colours back.
test.each<[Partial<AdjustSettings>, string]>([
  [{}, ''],
  [{ warmth: 100 }, 'sepia(0.50) saturate(130%) hue-rotate(-8.0deg)'],
  [{ warmth: 29 }, 'sepia(0.15) saturate(109%) hue-rotate(-2.3deg)'],
  [{ warmth: -30 }, 'hue-rotate(180deg) sepia(0.15) saturate(109%) hue-rotate(180deg)'],
  [{ blur: 0.5, sharpen: 9, brightness: 90 }, 'brightness(90%) blur(2px) url(#sharp)'],
])('%o as CSS', (patch, css) => {
  expect(buildCssFilter({ ...DEFAULT_ADJUST, ...patch }, 'none', 2, 'sharp')).toBe(css);
});

test('a curve runs through its points, the last of equal ones, and never overshoots them', () => {
  const identity = Array.from({ length: 256 }, (_, level) => level);
  expect([...buildLut([])]).toEqual(identity);
  // The points come unsorted and two share x = 128. The later one wins, so 9 has no effect.
  expect([...buildLut(curve([255, 255], [128, 9], [0, 0], [128, 128]))]).toEqual(identity);
  expect(new Set(buildLut(curve([128, 200])))).toEqual(new Set([200]));

  const steep = [...buildLut(curve([20, 10], [30, 200], [200, 210], [240, 210]))];
  // Outside the points the end values continue: 0 gets 10 and 255 gets 210. Level 220 lies between
  // two equal points and must not bulge above them.
  expect([0, 20, 30, 200, 220, 255].map((level) => steep[level])).toEqual([10, 10, 200, 210, 210, 210]);
  expect(steep).toEqual(steep.toSorted((a, b) => a - b));
});

/**
 * [204, 102, 0] has hue 30, half way from yellow's centre, so weight 0.5 makes the shift -50.
 * Lightness falls from 0.4 to 0.15, which gives 76.5, 38.25 and 0.
 */
const yellowDarker = { hsl: { ...DEFAULT_HSL, yellow: { h: 0, s: 0, l: -100 } } };

// Highlights of 50 add 40 × 0.8² = 25.6 to level 204. In the hue case, [200, 0, 100] lies at 330
// degrees, 30 from red across zero, so half of 60 turns it to pure red. In the last case, the
// lifted level 0.8 is cut to 0, the master curve makes it 255, and red's own curve makes that 51.
test.each<[string, Partial<AdjustSettings>, number[], number[]]>([
  ['highlights lift what is light', { highlights: 50 }, [204, 204, 204], [230, 230, 230]],
  ['shadows lift what is dark', { shadows: 50 }, [0, 0, 0], [40, 40, 40]],
  ['a band leaves grey alone', { hsl: { ...DEFAULT_HSL, red: { h: 0, s: 50, l: -90 } } }, [100, 99, 99], [100, 99, 99]],
  ['and scales saturation', { hsl: { ...DEFAULT_HSL, red: { h: 0, s: 50, l: 0 } } }, [150, 50, 50], [175, 25, 25]],
  ['red reaches round the circle', { hsl: { ...DEFAULT_HSL, red: { h: 60, s: 0, l: 0 } } }, [200, 0, 100], [200, 0, 0]],
  ['a band has half its weight at 30 degrees', yellowDarker, [204, 102, 0], [76, 38, 0]],
  ['and none at 60', yellowDarker, [0, 204, 0], [0, 204, 0]],
  [
    'the master curve comes before the others, and gets the level without its fraction',
    { shadows: 1, curves: { ...DEFAULT_CURVES, master: curve([0, 255], [255, 0]), r: curve([0, 0], [255, 51]) } },
    [0, 0, 0],
    [51, 255, 255],
  ],
])('%s', (_, patch, before, after) => {
  const pixel = Uint8ClampedArray.from([...before, 77]);
  applyTone(pixel, { ...DEFAULT_ADJUST, ...patch });
  // The rows starting with 204 have fractional results and may differ by 1. The others must match
  // exactly.
  after.forEach((channel, index) =>
    expect(Math.abs(pixel[index]! - channel)).toBeLessThanOrEqual(before[0] === 204 ? 1 : 0),
  );
  expect(pixel[3]).toBe(77);
});

test('grain falls on the same places at every size', () => {
  const grainOf = (width: number) => {
    const pixels = greys(...Array<number>(width).fill(128));
    applyGrain({ data: pixels, width, height: 1 } as ImageData, 100, width / 1000);
    return reds(pixels);
  };
  const small = grainOf(1000);
  // At full strength the noise reaches 40 either way, so levels around 128 are never clipped and
  // can spread over almost 80.
  expect(Math.max(...small) - Math.min(...small)).toBeGreaterThan(70);
  // Pixel 2i of the wide row and pixel i of the small one both round to grain 2i, so they share
  // their noise.
  expect(grainOf(2000).filter((_, index) => index % 2 === 0)).toEqual(small);
});

// 50% of 101 is 50.5, rounded to 51, which leaves room for only 50 pixels of width. At 99.9% the
// start is held at the last column, and empty sizes become 1.
test.each([
  [{ x: 50, y: 50, width: 50, height: 50 }, [51, 40, 50, 40]],
  [{ x: 99.9, y: 0, width: 0.1, height: 0 }, [100, 0, 1, 1]],
])('the crop %o of 101 × 80 is whole pixels inside it', (rect, region) => {
  expect(Object.values(cropRegion({ width: 101, height: 80 }, rect))).toEqual(region);
});

// A wave emoji takes two UTF-16 units, so a cut after 40 units would leave half of it behind. The
// expected name drops that half too.
test.each([
  ['海报.png', '海报'],
  ['..photo.final.JPG', 'photo.final'],
  ['../a:b*c..d.png', 'abc.d'],
  ['??.png', '图层任务'],
  [`${'夜'.repeat(39)}🌊海.png`, '夜'.repeat(39)],
])('the layers of %s get a folder that can be written', (name, folder) => {
  expect(aiLayerAssetDirectory(name)).toBe(`assets/images/edited/${folder}-分层`);
});
