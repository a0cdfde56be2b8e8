/*
 * Runs parsed motions through a real ChannelPlayer with time passed in by hand, so no clock or
 * screen is needed. Each case builds a fresh player, advances it in steps that add up, and
 * compares the value that a channel then has. An undefined value means that the player has dropped
 * the motion and the resting value applies again.
 */
import { expect, test } from 'vitest';
import { type StageMotionChannel, StageMotionLeafSpecSchema } from '#schema';
import { ChannelPlayer } from './channels.ts';

type Spec = Parameters<typeof StageMotionLeafSpecSchema.parse>[0];

function play(...specs: Spec[]) {
  const player = new ChannelPlayer((channel) => (channel === 'backgroundColor' ? '#000000' : 1));
  for (const spec of specs) player.play(StageMotionLeafSpecSchema.parse(spec));
  // Advances time on every call, so two calls with 0.5 read the player at 0.5 and then at 1
  // second.
  const after = (seconds: number, channel: StageMotionChannel = 'scale') => {
    player.advance(seconds);
    const value = player.valueOf(channel);
    return typeof value === 'number' ? Math.round(value * 100) / 100 : value;
  };
  return { player, after };
}

const grow = { channels: { scale: { to: 2 } }, durationSec: 1, easing: 'linear' };

test('what remains of a motion is what its author chose', () => {
  const ends = (more: object) => {
    const { after } = play({ ...grow, ...more });
    return [0.5, 0.5, 0.5, 0.5].map((step) => after(step));
  };
  expect(ends({})).toEqual([1.5, undefined, undefined, undefined]);
  expect(ends({ fill: 'hold' })).toEqual([1.5, 2, 2, 2]);
  // On the way back, 1.5 seconds gives 1.5 again; at 2 seconds the run is over and is removed.
  expect(ends({ fill: 'reverse' })).toEqual([1.5, 2, 1.5, undefined]);
  // The second round runs backwards, so the value held at the end is the starting 1, not 2.
  expect(ends({ fill: 'hold', loop: { count: 2, yoyo: true } })).toEqual([1.5, 2, 1.5, 1]);
});

test('colours blend, and a press that is let go halfway returns from where it is', () => {
  expect(play({ ...grow, channels: { backgroundColor: { to: 'white' } } }).after(0.5, 'backgroundColor')).toBe(
    'rgba(128, 128, 128, 1)',
  );
  const spring = { kind: 'spring', fill: 'hold' } as const;
  const { player, after } = play({ ...spring, channels: { scale: { to: 0.5 } } });
  const pressed = after(0.03) as number;
  expect(pressed).toBeLessThan(1);
  // Must blend with the running spring: a fresh start would begin at the resting 1 and lose the
  // speed.
  player.play(StageMotionLeafSpecSchema.parse({ ...spring, fill: 'none', channels: { scale: { to: 1 } } }));
  // It still has the speed of the press.
  expect(after(0.01)).toBeLessThan(pressed);
  after(3);
  expect([player.isMoving, player.valueOf('scale')]).toEqual([false, undefined]);
});

test('a motion that gives way leaves a running one alone', () => {
  const rival = { ...grow, channels: { scale: { to: 9 } } };
  expect(play(grow, { ...rival, interrupt: 'ignore' }).after(0.5)).toBe(1.5);
  // The rival replaces the run and goes from 1 to 9, so halfway it is at 5.
  expect(play(grow, { ...rival, interrupt: 'restart' }).after(0.5)).toBe(5);
});
