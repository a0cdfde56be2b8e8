import { expect, test, vi } from 'vitest';
import { renewPage } from './exportedWork.ts';

test('on a line that has fallen silent nobody waits for a newer export', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('location', { href: 'http://works.test/' });
  // What has no time limit is awaited for ever.
  vi.stubGlobal('fetch', (_: string, { signal }: RequestInit) =>
    signal ? Promise.reject(new Error('timeout')) : new Promise(() => {}),
  );
  const onAnswer = vi.fn();
  void renewPage({}).then(onAnswer);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onAnswer).toHaveBeenCalledWith(false);
});
