/*
 * Plays several launches within one process, over a real socket or pipe and a fresh temporary
 * folder, so a later takeInstanceLock call meets the server of an earlier one. One test follows a
 * handover and a succession, the other a holder that never answers.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { takeInstanceLock } from './singleInstance.ts';

test('a launch is handed to the instance that runs, and takes over from one that is ending', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'instance-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // As Windows' pipes do, which can't be half closed.
  vi.spyOn(Socket.prototype, 'end').mockImplementation(function (this: Socket, text?: unknown) {
    this.write((text ?? '') as string, () => this.destroy());
    return this;
  });
  const onLaunch = vi.fn<() => void>();
  const first = (await takeInstanceLock(folder, onLaunch))!;
  expect(await takeInstanceLock(folder, onLaunch)).toBeNull();

  // From here the holder keeps a launch's connection open unanswered. Its release destroys that
  // connection, and the successor then listens itself; its message never reaches onLaunch, hence
  // the single call at the end.
  first.refuseLaunches();
  const successor = takeInstanceLock(folder, onLaunch);
  expect(await Promise.race([successor, sleep(100, 'waiting')])).toBe('waiting');
  first.release();
  expect(await successor).not.toBeNull();
  (await successor)!.release();
  expect(onLaunch).toHaveBeenCalledOnce();
});

test('a launch names the instance that hangs, and takes its place once that is ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'instance-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const lock = (await takeInstanceLock(folder, () => {}))!;
  // It takes launches from the system, and says nothing.
  lock.refuseLaunches();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // The first call leaves the holder hanging, so the wait starts again; the second frees the lock.
  const onSilence = vi
    .fn<(processId: number) => void>()
    .mockReturnValueOnce()
    .mockImplementation(() => lock.release());
  const successor = takeInstanceLock(folder, () => {}, onSilence);
  await vi.advanceTimersByTimeAsync(9000);
  expect(onSilence).not.toHaveBeenCalled();
  // Now at 21 seconds: the ten-second silence ran out at 10 and again at 20.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(onSilence.mock.calls).toEqual([[process.pid], [process.pid]]);
  (await successor)!.release();
});
