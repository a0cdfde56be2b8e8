/*
 * Checks the display texts at their limits, such as rounding up to a full minute and sizes beyond
 * the largest unit.
 */
import { expect, test } from 'vitest';
import { formatFileSize, formatMediaDuration } from './formatMedia.ts';

test('durations and sizes', () => {
  expect([0.4, 59.6, 3725, -1, Number.NaN].map(formatMediaDuration)).toEqual(['00:00', '01:00', '01:02:05', '', '']);
  const sizes = [0, 1023, 1536, 1024 ** 2, 1024 ** 3, 5 * 1024 ** 4];
  expect(sizes.map(formatFileSize)).toEqual(['', '1023 B', '1.5 KB', '1.0 MB', '1.0 GB', '5120.0 GB']);
});
