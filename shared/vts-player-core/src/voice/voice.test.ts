import { expect, test } from 'vitest';
import { voiceBandLevels } from './bandLevels.ts';
import { inspectBillingKeyNeed } from './billingKeyNeed.ts';
import { createVoiceLevelDisplay } from './levelDisplay.ts';

test('the spectrum of a voice makes the middle bar the highest', () => {
  expect(voiceBandLevels(new Uint8Array(32))).toEqual([0, 0, 0, 0, 0]);
  expect(voiceBandLevels([])).toEqual([0, 0, 0, 0, 0]);
  const speech = Uint8Array.from({ length: 32 }, (_, bin) => (bin < 3 ? 112 : bin < 9 ? 113 : 15));
  expect(voiceBandLevels(speech)).toEqual([0.25, 0.4, 0.5, 0.36, 0.19]);
});

test('the meter ignores the hum of a room, opens for a voice, and closes after it', () => {
  const display = createVoiceLevelDisplay();
  const hum = [0.1, 0.1, 0.1, 0.1, 0.1];
  let now = 0;
  const hear = (levels: number[], ms: number) => {
    let bars: number[] = [];
    for (const end = now + ms; now < end; now += 50) bars = display.push(levels, now);
    return bars;
  };
  expect(hear(hum, 500)).toEqual([0, 0, 0, 0, 0]);
  expect(display.floor()).toBeCloseTo(0.1);

  const bars = hear([0.1, 0.1, 0.82, 0.1, Number.NaN], 500);
  expect(display.active()).toBe(true);
  expect(bars[2]).toBeCloseTo(0.8, 2);
  expect(bars[4]).toBe(0);

  hear(hum, 100);
  expect(display.active()).toBe(true);
  expect(hear(hum, 1500)).toEqual([0, 0, 0, 0, 0]);
  expect(display.active()).toBe(false);

  hear([1], 20_000);
  expect(display.floor()).toBeCloseTo(0.22);
  display.reset();
  expect([display.floor(), display.active()]).toEqual([0, false]);
});

test('the bars move equally far at any frame rate', () => {
  const after = (frames: number) => {
    const display = createVoiceLevelDisplay({ bars: 0 });
    display.push([0], 0);
    let bars: number[] = [];
    for (let frame = 1; frame <= frames; frame++) bars = display.push([0.8], (frame * 50) / frames);
    return bars;
  };
  expect(after(1)).toHaveLength(1);
  expect(after(3)[0]).toBeCloseTo(after(1)[0]!, 2);
});

test('a billing key is needed only where speech is really recognised', () => {
  const binding = (nodeId: string | undefined, enabled = true) => ({ id: 'b', nodeId, config: {}, enabled });
  const voice = {
    id: 'ext.vantoro.voice-intent',
    version: '1.0.0',
    enabled: true,
    bindings: [binding('n2'), binding('n1'), binding('n2'), binding('n3', false), binding(undefined)],
  };
  expect(inspectBillingKeyNeed({ officialExtensions: [voice] })).toEqual({
    used: true,
    reasons: [{ kind: 'interaction-voice', nodeIds: ['n2', 'n1'] }],
  });
  expect(inspectBillingKeyNeed({ officialExtensions: [{ ...voice, enabled: false }] }).used).toBe(false);
  expect(inspectBillingKeyNeed()).toEqual({ used: false, reasons: [] });
});
