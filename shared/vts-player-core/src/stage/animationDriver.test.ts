/*
 * Runs StageAnimationDriver against a fake player that writes down each command as a string. The
 * driver's loop and end callbacks write to the same `calls` list, so a test can check both the
 * playhead and the order of events. `drive` builds a driver and then empties the list, which
 * leaves only what the test itself causes. The list is shared by the whole module, so events must
 * be read before the next `drive`.
 */
import { beforeEach, expect, test } from 'vitest';
import type { StageAnimatedProps } from '#schema';
import { StageAnimationDriver, type IAnimationPlayer } from './animationDriver.ts';

let calls: string[];
beforeEach(() => {
  calls = [];
});

/**
 * By default the driver counts as externally driven: the fake player is only ever paused, and the
 * playhead moves through `tick` alone.
 */
function drive(config: Partial<StageAnimatedProps>, duration: number, externallyDriven = true) {
  const player: IAnimationPlayer = {
    getDuration: () => duration,
    play: () => calls.push('play'),
    pause: () => calls.push('pause'),
    setProgress: (progress) => calls.push(`at ${progress}`),
    setLoop: (loop) => calls.push(`loop ${loop}`),
  };
  const driver = new StageAnimationDriver({
    entityId: 'e',
    config,
    player,
    externallyDriven,
    onLoopCompleted: () => calls.push('looped'),
    onEnded: () => calls.push('ended'),
  });
  // The constructor has already paused the player and shown progress 0. The callbacks look up the
  // variable on each call, so they write to the new array.
  calls = [];
  // Each number is the time elapsed since the previous tick, not a position. The comma expression
  // ticks first and then reads the time.
  const timesAfter = (...ticks: number[]) => ticks.map((seconds) => (driver.tick(seconds), driver.getCurrentTime()));
  const heard = (...events: string[]) => calls.filter((call) => events.includes(call));
  return { driver, timesAfter, heard };
}

test('an animation loops, or freezes where it is told to and ends once', () => {
  const looping = drive({ speed: 2 }, 2);
  // At speed 2, half a second moves the playhead by 1. The second tick reaches 2, the duration,
  // and 2 % 2 wraps to 0 with one loop event; the third adds 0.5.
  expect(looping.timesAfter(0.5, 0.5, 0.25)).toEqual([1, 0, 0.5]);
  expect(looping.heard('looped')).toHaveLength(1);

  const endOf = (config: Partial<StageAnimatedProps>) => {
    const { timesAfter, heard } = drive(config, 3);
    // The first tick overshoots the 3 seconds and ends the animation. The second must neither move
    // the playhead nor report the end again.
    return [...timesAfter(5, 1), heard('ended').length];
  };
  expect(endOf({ endBehavior: 'freeze_last_frame' })).toEqual([3, 3, 1]);
  expect(endOf({ endBehavior: 'freeze_first_frame' })).toEqual([0, 0, 1]);
  // A freeze time beyond the animation is cut to its duration: 10 becomes 3.
  expect(endOf({ endBehavior: 'freeze_at_time', freezeTimeSec: 10 })).toEqual([3, 3, 1]);
});

test('a segmented loop plays its intro once and repeats the rest within the duration', () => {
  const { timesAfter, heard } = drive({ playMode: 'segmented_loop' }, 4);
  // The default segments are an intro up to 1 and a loop from 1 to 5, cut here to the duration of
  // 4. At 1.25 the intro is passed, which also counts as a loop event. Later 3.9 + 0.3 = 4.2
  // overshoots the loop's end by 0.2 and lands on 1.2.
  expect(timesAfter(0.5, 0.75, 2.65, 0.3)).toEqual([0.5, 1.25, 3.9, 1.2].map((time) => expect.closeTo(time)));
  expect(heard('looped')).toHaveLength(2);

  // A loop end of 0 stands for the duration, so 3 + 1.5 = 4.5 wraps at 4 to 1.5.
  const endless = drive(
    { playMode: 'segmented_loop', segmentedConfig: { introEndSec: 1, loopStartSec: 1, loopEndSec: 0 } },
    4,
  );
  expect(endless.timesAfter(1, 2, 1.5)).toEqual([1, 3, 1.5]);
});

test('a frozen animation waits for its start, and a pause is resumed only if it interrupted something', () => {
  const { driver, timesAfter } = drive({ playMode: 'frozen_init' }, 4);
  // Nothing is playing yet, so this pause leaves nothing for `resume` to restart.
  driver.pause();
  driver.resume();
  expect(timesAfter(1)).toEqual([0]);
  driver.play();
  driver.pause();
  expect(timesAfter(1)).toEqual([0]);
  driver.resume();
  expect(timesAfter(1)).toEqual([1]);
});

test('a stream scrubs the animation, which then goes on as configured', () => {
  const after = (takeoverEndBehavior: StageAnimatedProps['takeoverEndBehavior']) => {
    const { driver, timesAfter, heard } = drive(
      { listenMotionSignal: ' drag ', takeoverEndBehavior, playMode: 'segmented_loop' },
      4,
    );
    // The configured name is trimmed before it is compared, so "drag" matches and "other" is
    // ignored.
    driver.handleMotionStream({ phase: 'moving', progress: 1 }, 'other');
    driver.handleMotionStream({ phase: 'moving', progress: 0.5 }, 'drag');
    // During a takeover `play` does nothing and ticks don't move the playhead, which stays at 0.5
    // * 4 = 2.
    driver.play();
    expect([driver.isCurrentlyTakenOver(), timesAfter(1)]).toEqual([true, [2]]);
    driver.handleMotionStream({ phase: 'snapped', progress: 0.5 }, 'drag');
    // The release has cleared any remembered pause, so this changes none of the three outcomes.
    driver.resume();
    return [...timesAfter(1, 5, 1), heard('ended').length];
  };
  expect(after('freeze_current')).toEqual([2, 2, 2, 0]);
  // The loop still applies: 3 + 5 = 8 lies 4 past the loop's end, and 1 + 4 % 3 = 2. With
  // "play_to_end" the segments are ignored and the same tick stops at 4.
  expect(after('resume_playback')).toEqual([3, 2, 3, 0]);
  expect(after('play_to_end')).toEqual([3, 4, 4, 1]);
});

test('a player that runs by itself is told to play, and one driven from outside stays paused', () => {
  const own = drive({ endBehavior: 'freeze_last_frame' }, 2, false);
  own.driver.reset();
  expect(calls).toEqual(['loop false', 'at 0', 'play']);
  const driven = drive({}, 0);
  driven.driver.reset();
  expect(calls).toEqual(['loop true', 'at 0', 'pause']);
  // A player that reports 0 hasn't loaded, so the driver keeps its initial duration of 1 and never
  // divides by zero.
  expect(driven.driver.getDuration()).toBe(1);
});
