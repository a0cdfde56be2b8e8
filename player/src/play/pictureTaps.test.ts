import { afterEach, expect, test, vi } from 'vitest';
import { PictureTaps } from './pictureTaps.ts';

afterEach(() => vi.useRealTimers());

test.each([
  ['a tap hides at once', true, ['press', 'release'], ['hide']],
  ['a tap shows only when no second one came', false, ['press', 'release', 279], []],
  ['a tap shows', false, ['press', 'release', 280], ['show']],
  ['two taps leave the controls shown', true, ['press', 'release', 'press', 'release', 600], ['hide', 'show', 'two']],
  ['two taps hide nothing', false, ['press', 'release', 'press', 'release', 600], ['two']],
  ['holding is no tap', true, ['press', 500, 'release', 600], ['hold', 'let go']],
  ['a lost pointer ends the holding', true, ['press', 500, 'cancel', 'release'], ['hold', 'let go']],
] as const)('%s', (_, hasControls, steps, expected) => {
  vi.useFakeTimers();
  const told: string[] = [];
  const taps = new PictureTaps({
    hasControls: () => hasControls,
    setControls: (isShown) => told.push(isShown ? 'show' : 'hide'),
    onDoubleTap: () => told.push('two'),
    onHold: (isHeld) => told.push(isHeld ? 'hold' : 'let go'),
  });
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step);
    else taps[step]();
  }
  expect(told).toEqual(expected);
});
