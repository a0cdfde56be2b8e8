/*
 * Checks with fake timers that a folder which doesn't respond makes the dialog appear after 5
 * seconds, and that the button pressed decides between more waiting and a null result.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { openOrGiveUp } from './wayOut.ts';

test('who waits on for a folder is asked again later, and who gives it up is free at once', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const open = vi.spyOn(dialogRegistry, 'open').mockReturnValue('');
  const press = (button: string) => (open.mock.lastCall![1]![button] as () => void)();
  const opening = openOrGiveUp('/share', new Promise<null>(() => {}));
  await vi.advanceTimersByTimeAsync(5000);
  press('onCancel');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(open).toHaveBeenCalledTimes(2);
  press('onConfirm');
  expect(await opening).toBeNull();

  // The call ends at 8 s, while the question asked at 5 s is still open, so the result wins and
  // the signal aborts.
  const late = openOrGiveUp('/disk', new Promise((resolve) => setTimeout(resolve, 8000, 'work')));
  await vi.advanceTimersByTimeAsync(8000);
  expect([await late, open.mock.lastCall![2]!.signal!.aborted]).toEqual(['work', true]);
});
