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

  first.refuseLaunches();
  const successor = takeInstanceLock(folder, onLaunch);
  expect(await Promise.race([successor, sleep(100, 'waiting')])).toBe('waiting');
  first.release();
  expect(await successor).not.toBeNull();
  (await successor)!.release();
  expect(onLaunch).toHaveBeenCalledOnce();
});
