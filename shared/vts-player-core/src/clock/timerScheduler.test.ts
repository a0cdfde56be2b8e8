/*
 * Checks how keyed timers behave across replacement, pauses, suspended gameplay and disposal. The
 * scheduler runs on a `SystemClock` over vitest's fake timers, so time moves only when a test
 * advances it. Handlers add their names to `ran`, whose order shows what ran and when. Scheduler
 * and list are made anew before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { SystemClock } from './clock.ts';
import { TimerScheduler } from './timerScheduler.ts';

let scheduler: TimerScheduler;
let ran: string[];
const run = (name: string) => () => void ran.push(name);

beforeEach(() => {
  vi.useFakeTimers();
  scheduler = new TimerScheduler(new SystemClock());
  ran = [];
});

test('a key holds one timeout, and an interval apart from it', () => {
  scheduler.setTimeout('a', run('first'), 10);
  scheduler.setTimeout('a', run('second'), 10);
  scheduler.setInterval('a', run('interval'), 15);
  scheduler.clearTimeout('nobody');
  vi.advanceTimersByTime(20);
  expect(ran).toEqual(['second', 'interval']);
  expect([scheduler.hasTimeout('a'), scheduler.hasInterval('a')]).toEqual([false, true]);
});

test('a pause keeps the time that timeouts had left, and intervals start a new period', () => {
  scheduler.setTimeout('a', run('a'), 1000);
  scheduler.setInterval('i', run('i'), 500);
  vi.advanceTimersByTime(400);
  scheduler.pause();
  // The second pause must change nothing: 600 ms of the 1000 stay left.
  scheduler.pause();
  scheduler.setTimeout('late', run('late'), 600);
  vi.advanceTimersByTime(5000);
  expect(scheduler.getRemainingTimeoutMs('a')).toBe(600);
  scheduler.resume();
  // The interval had 100 ms to go before the pause, but now waits its full 500 again.
  vi.advanceTimersByTime(499);
  expect(ran).toEqual([]);
  vi.advanceTimersByTime(101);
  expect(ran).toEqual(['i', 'a', 'late']);
});

test('gameplay time stands still apart from wall time', () => {
  scheduler.setTimeout('game', run('game'), 1000, 'gameplay');
  scheduler.setTimeout('wall', run('wall'), 1000);
  vi.advanceTimersByTime(300);
  scheduler.setGameplaySuspended(true);
  vi.advanceTimersByTime(5000);
  expect(ran).toEqual(['wall']);
  expect(scheduler.getRemainingTimeoutMs('game')).toBe(700);
  // Resuming lifts only the pause, so the gameplay timeout stays frozen at 700 ms.
  scheduler.pause();
  scheduler.resume();
  vi.advanceTimersByTime(5000);
  expect(ran).toEqual(['wall']);
  scheduler.setGameplaySuspended(false);
  vi.advanceTimersByTime(700);
  expect(ran).toEqual(['wall', 'game']);
});

test('a timeout with nothing left runs inside resume, and its failure holds up no other', () => {
  scheduler.pause();
  scheduler.setTimeout(
    'bad',
    () => {
      // Removes a timeout that `resume` has yet to reach in the same pass, so it must not run.
      scheduler.clearTimeout('dropped');
      throw new Error('handler');
    },
    -5,
  );
  scheduler.setTimeout('dropped', run('dropped'), 0);
  scheduler.setTimeout('good', run('good'), 0);
  scheduler.resume();
  expect(ran).toEqual(['good']);
});

test('timeouts are cancelled by prefix, and disposing leaves an empty scheduler that runs', () => {
  for (const key of ['action_1', 'action_2', 'other']) scheduler.setTimeout(key, run(key), 10);
  // An interval of 0 is raised to 1 ms, so it has run once after the first millisecond.
  scheduler.setInterval('i', run('i'), 0);
  scheduler.clearTimeouts('action_');
  vi.advanceTimersByTime(1);
  expect([scheduler.hasTimeout('action_1'), scheduler.hasTimeout('other'), ran]).toEqual([false, true, ['i']]);
  scheduler.pause();
  // Disposing also ends the pause, so the next timeout runs without a call to `resume`.
  scheduler.dispose();
  scheduler.setTimeout('next', run('next'), 10);
  vi.advanceTimersByTime(10);
  expect(ran).toEqual(['i', 'next']);
});
