/*
 * Pins the rounding borders: 0.0099999 first rounds to 0.01, so it gets two decimals, not four.
 */
import { expect, test } from 'vitest';
import { formatCreditsAmount } from './amounts.ts';

test.each([
  [200, '200'],
  [-3, '-3'],
  [12.5, '12.50'],
  [2.999999, '3'],
  [0.005, '0.0050'],
  [0.0099999, '0.01'],
  [-0.00001, '0'],
  [Number.NaN, '0'],
])('%d credits are written %s', (credits, text) => {
  expect(formatCreditsAmount(credits)).toBe(text);
});
