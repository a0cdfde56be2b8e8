/*
 * Checks the keyframe parser from two sides. The first test feeds it the real glow style sheet and
 * samples single stops of the result. The second uses a small hand-written rule and bare tokens to
 * pin down ordering, defaults and what is refused.
 */
import { expect, test } from 'vitest';
import { FLOW_GLOW_CSS } from '../flow-glow/index.ts';
import { parseArg, parseKeyframes } from './keyframeTracks.ts';

test('every keyframe of the glow becomes a stop with its numbers', () => {
  // The appended rule lacks the `vts-flow-` prefix, so it must add no track to the 16 expected.
  const tracks = parseKeyframes(`${FLOW_GLOW_CSS} @keyframes other { from { opacity: 1 } }`);
  expect(tracks.size).toBe(16);
  const plain = (value: number) => ({ value, unit: 'value' });
  expect(tracks.get('breathe')).toEqual([
    { time: 0, values: { opacity: plain(0.12) } },
    { time: 0.5, values: { opacity: plain(1) } },
    { time: 1, values: { opacity: plain(0.12) } },
  ]);
  expect(tracks.get('curtain')![0]!.values).toEqual({
    translateY: { value: -0.08, unit: 'fraction' },
    skewXDeg: plain(-12),
    opacity: plain(0.2),
  });
  expect(tracks.get('scan-x')!.at(-1)!.values.translateX).toEqual({ value: 1, unit: 'factor' });
  expect(tracks.get('ray')!.find(({ time }) => time === 0.95)!.values.dashOffset).toEqual({
    value: -1,
    unit: 'factor',
  });
});

test('from and to are the ends, and a lone translation moves along x', () => {
  const values = { translateX: { value: 1, unit: 'value' }, translateY: { value: 0, unit: 'value' } };
  // `to` stands before `from` to prove the sorting. The missing second argument of `translate`
  // must become 0, while `matrix` and `color` leave no trace in the values.
  const css = '@keyframes vts-flow-a { to, from { transform: translate(1px) matrix(1, 2); color: red } }';
  expect(parseKeyframes(css).get('a')).toEqual([
    { time: 0, values },
    { time: 1, values },
  ]);
  // Only `calc` of exactly `0px` minus a variable is readable, and `auto` holds no number.
  expect(['calc(10px - var(--x))', 'calc(0px + var(--x))', 'auto'].map(parseArg)).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
