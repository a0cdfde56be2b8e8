/*
 * Checks the simulator's size rules as plain functions, without rendering: how a chosen device and
 * its rotation become a screen, how typed sides are read, and how scales and ruler ticks are
 * worked out. Expected values are mostly written out as numbers, so changing a preset's size or a
 * geometry constant can fail a test here.
 */
import { expect, test } from 'vitest';
import { choosePreset, readDeviceSide, resolveScreen } from '../settings.ts';
import { naturalOrientationOf, orientedDimensions } from './devices.ts';
import { fitScale, rulerTicks, wholePixelScale } from './geometry.ts';

test('another device is held as the last one was', () => {
  const upright = { presetId: 'iphone-12-pro', isRotated: false, customW: null, customH: null };
  const lying = { ...upright, isRotated: true };
  expect(resolveScreen(lying)).toEqual({ deviceType: 'mobile', width: 844, height: 390 });
  // An unknown preset gives the 844 by 390 mobile screen whether or not the rotation flag is set.
  for (const held of [upright, lying])
    expect(resolveScreen({ ...held, presetId: 'gone' })).toEqual(resolveScreen(lying));
  const shown = (held: typeof upright, presetId: string) => {
    const { width, height } = resolveScreen(choosePreset(held, presetId));
    return `${width}×${height}`;
  };
  // What carries over is the orientation, not the flag: the computer is listed wide and the tablet
  // tall, yet both come out wide after a phone lying on its side.
  expect(['pc-hd', 'ipad-pro'].map((id) => shown(lying, id))).toEqual(['1280×720', '1366×1024']);
  expect(['pc-hd', 'ipad-pro'].map((id) => shown(upright, id))).toEqual(['720×1280', '1024×1366']);
});

// Zero and unreadable text give the fallback of 390, whereas other numbers are limited to 100 to
// 4000, so -20 becomes 100 and not 390.
test.each([
  ['abc', 390],
  ['0', 390],
  ['50', 100],
  ['-20', 100],
  ['400px', 400],
  ['４００', 400],
  ['5000', 4000],
])('a width of "%s" means %i', (text, width) => expect(readDeviceSide(text, 390)).toBe(width));

test('stages are laid out on a device as it is held', () => {
  expect(orientedDimensions({ width: 1920, height: 1080 }, 'portrait')).toEqual({ width: 1080, height: 1920 });
  // A width of zero counts as missing and becomes 1920.
  expect(orientedDimensions({ width: 0, height: 500 }, 'landscape')).toEqual({ width: 1920, height: 500 });
  expect(['pc-hd', 'phone-9-16', 'tablet-4-3'].map(naturalOrientationOf)).toEqual(['landscape', 'portrait', undefined]);
});

test.each([
  ['a wide phone', { width: 844, height: 390 }, ['height']],
  ['a tall phone', { width: 390, height: 844 }, ['width']],
  ['a tablet', { width: 1366, height: 1024 }, ['width']],
  ['a screen of the shape of films', { width: 1280, height: 720 }, ['width', 'height']],
] as const)('films end on a whole pixel of %s', (_, device, sides) => {
  for (const wanted of [0.41, 0.75, 1, 1.0166]) {
    const scale = wholePixelScale(wanted, device);
    // Rounding moves the scale by at most half a step. The coarsest case is 1280 by 720 with 80
    // steps, where that is 0.00625.
    expect(Math.abs(scale - wanted)).toBeLessThan(0.01);
    for (const side of sides) expect(device[side] * scale).toBeCloseTo(Math.round(device[side] * scale), 6);
  }
});

test('the device fits with its body, and rulers count its pixels from its edge', () => {
  const phone = { width: 390, height: 844 };
  const scale = fitScale({ width: 1000, height: 800 }, phone);
  // The scale is (800 - 56) / 844, about 0.88, so the phone with 32 pixels for its body takes
  // about 772.
  expect((phone.height + 32) * scale).toBeLessThan(800);
  expect(fitScale({ width: 3000, height: 2000 }, phone)).toBe(1.5);

  const labels = rulerTicks({ length: 800, deviceSize: 390, scale: 1, offset: 400 }).filter(({ label }) => label);
  // The centre, pixel 195, lies at 400, so pixel -200 lies at 5. Pixel -300 would lie at -95 and
  // is left out.
  expect(labels[0]).toMatchObject({ label: '-200', at: 5 });
  expect(labels.find(({ label }) => label === '0')).toMatchObject({ at: 205 });
});
