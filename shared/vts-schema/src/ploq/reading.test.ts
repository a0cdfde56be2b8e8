/*
 * Pins down how `clampedNumber` reads numbers and text, how it reports what it can't read, and
 * what it tells JSON schema readers. The last test covers key names and order in `freeMap`.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { clampedNumber, freeMap } from './reading.ts';

/**
 * The default wraps the whole reader, so it serves absent keys but not unreadable values.
 */
const whole = z.object({ value: clampedNumber(0, 100, { int: true }).default(7) });

test.each([
  [' 42\u3000', 42],
  [150, 100],
  [-3, 0],
  [4.5, 5],
  ['1e2', 100],
  ['0x10', 16],
  ['.5', 1],
])('a whole number from 0 to 100 reads %j as %j', (value, expected) => {
  expect(whole.parse({ value })).toEqual({ value: expected });
});

test.each([null, '', '  ', '12px', '-0x10', 'Infinity', true, [5], {}])('%j is a missing number', (value) => {
  const issue = whole.safeParse({ value }).error?.issues[0];
  // The issue for an absent required key. Unreadable values must give an equal one, since the
  // reader turns them into undefined.
  const missing = z.object({ value: clampedNumber(0) }).safeParse({}).error?.issues[0];
  expect(issue).toMatchObject({ path: ['value'] });
  expect(issue).toEqual(missing);
});

test('absent keys take the default, and fractions and open ranges stay', () => {
  expect(whole.parse({})).toEqual({ value: 7 });
  expect(clampedNumber(0).parse(2.75)).toBe(2.75);
  // `Math.round` takes halves upwards, so -2.5 becomes -2 and not -3.
  expect(clampedNumber(-5, 5, { int: true }).parse(-2.5)).toBe(-2);
});

test('the range reaches the JSON schema of a record', () => {
  const field = z.object({ n: clampedNumber(1, 9, { int: true }).optional().describe('count') });
  expect(z.toJSONSchema(field, { io: 'input' }).properties).toEqual({
    n: { type: 'integer', minimum: 1, maximum: 9, description: 'count' },
  });
});

test('a free map keeps every key and its order', () => {
  // `JSON.parse` creates "__proto__" as an ordinary own key, which an object literal would not.
  const text = '{"b":1,"__proto__":2,"a":3}';
  const map = freeMap(z.number());
  expect(JSON.stringify(map.parse(JSON.parse(text)))).toBe(text);
  expect(map.safeParse({ a: 'x' }).error?.issues[0]).toMatchObject({ path: ['a'], code: 'invalid_type' });
  expect([null, [], 'text'].map((value) => map.safeParse(value).success)).toEqual([false, false, false]);
});
