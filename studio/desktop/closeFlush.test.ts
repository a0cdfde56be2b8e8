import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloseFlush } from './closeFlush.ts';
import { type FakeRuntime, fakeRuntime, FakeWindow } from './runtime/fakeRuntime.ts';

let runtime: FakeRuntime;
let flush: CloseFlush;
beforeEach(() => {
  vi.useFakeTimers();
  runtime = fakeRuntime();
  flush = new CloseFlush(runtime);
});
afterEach(() => void vi.useRealTimers());

/** A window whose page answers each flush in turn; "none" keeps silent. */
function openWindow(...answers: (boolean | 'stays' | 'missing' | 'none')[]): FakeWindow {
  const window = new FakeWindow();
  flush.attachWindowCloseFlush(window);
  window.on('sent', (_channel: string, { id }: { id: number }) => {
    const answer = answers.shift();
    if (answer === undefined || answer === 'none') return;
    runtime.post(window, 'project:flush-ack', answer === 'missing' ? { id } : { id, ok: answer });
  });
  return window;
}

test('a window goes after its page has saved, asked once however often the user clicks', async () => {
  const window = openWindow('none');
  const other = openWindow();
  for (let i = 0; i < 3; i++) window.close();
  expect(window.sent).toEqual([['project:flush-before-close', { id: 1, timeoutMs: 6000 }]]);
  runtime.post(other, 'project:flush-ack', { id: 1, ok: true });
  runtime.post(window, 'project:flush-ack', { id: 0, ok: true });
  runtime.post(window, 'project:flush-ack', null);
  await vi.advanceTimersByTimeAsync(1000);
  expect(window.isDestroyed).toBe(false);
  runtime.post(window, 'project:flush-ack', { id: 1 });
  await vi.advanceTimersByTimeAsync(0);
  expect(window.isDestroyed).toBe(true);
});

test('a page that hangs is given 6 seconds, a page that is gone none', async () => {
  const hanging = openWindow('none');
  hanging.close();
  await vi.advanceTimersByTimeAsync(5999);
  expect(hanging.isDestroyed).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(hanging.isDestroyed).toBe(true);

  const crashed = openWindow();
  crashed.hasPage = false;
  crashed.close();
  expect(crashed).toMatchObject({ isDestroyed: true, sent: [] });
});

test('a close discards unsaved edits only while the warning about them stands', async () => {
  const window = openWindow('stays', 'stays', false, false, false);
  for (let close = 0; close < 2; close++) {
    window.close();
    await vi.advanceTimersByTimeAsync(0);
    expect(window.isDestroyed).toBe(false);
  }
  window.close();
  await vi.advanceTimersByTimeAsync(30_000);
  window.close();
  await vi.advanceTimersByTimeAsync(1000);
  expect(window.isDestroyed).toBe(false);
  window.close();
  await vi.advanceTimersByTimeAsync(0);
  expect(window.isDestroyed).toBe(true);
});

test('a page that is still saving keeps its window for up to a minute', async () => {
  const window = openWindow('none');
  window.close();
  const saveFor = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      await vi.advanceTimersByTimeAsync(1000);
      runtime.post(window, 'project:flush-ack', { id: 1, ok: 'saving' });
    }
  };
  await saveFor(59);
  expect(window.isDestroyed).toBe(false);
  await saveFor(1);
  expect(window.isDestroyed).toBe(true);
});

test('a window whose page keeps it open is asked again at its next close', async () => {
  const window = openWindow(true, true);
  let staysOpen = true;
  // The page's own question, after the main process has agreed.
  window.on('close-request', (request: { prevent(): void }) => {
    if (window.sent.length === 1 && staysOpen && window.did.length > 1) request.prevent();
  });
  window.close();
  await vi.advanceTimersByTimeAsync(0);
  expect(window.isDestroyed).toBe(false);
  staysOpen = false;
  window.close();
  await vi.advanceTimersByTimeAsync(0);
  expect(window.sent).toHaveLength(2);
  expect(window.isDestroyed).toBe(true);
});

test('a failed save keeps the window and calls a restart off; the next quit saves again and then lets go', async () => {
  const failing = openWindow(false, false);
  const saving = openWindow('missing', true);
  flush.installAppQuitFlush(() => [failing, saving]);
  runtime.app.relaunch();
  await vi.advanceTimersByTimeAsync(0);
  expect([runtime.hasQuit, failing.isDestroyed, saving.isDestroyed]).toEqual([false, false, false]);
  runtime.app.quit();
  await vi.advanceTimersByTimeAsync(0);
  expect([runtime.hasQuit, failing.isDestroyed, saving.isDestroyed]).toEqual([true, true, true]);
  expect(failing.sent).toHaveLength(2);
  expect(runtime.startsAgain).toBe(false);
});

test('quitting asks all windows at once and waits for writes that have begun', async () => {
  let endWrites = () => {};
  flush = new CloseFlush(runtime, () => new Promise<void>((resolve) => (endWrites = resolve)));
  const windows = [openWindow('none'), openWindow('none'), openWindow(true)];
  flush.installAppQuitFlush(() => windows);
  runtime.app.quit();
  runtime.app.quit();
  await vi.advanceTimersByTimeAsync(6000);
  expect(windows.map(({ sent }) => sent.length)).toEqual([1, 1, 1]);
  expect(runtime.hasQuit).toBe(false);
  endWrites();
  await vi.advanceTimersByTimeAsync(0);
  expect([runtime.hasQuit, ...windows.map(({ isDestroyed }) => isDestroyed)]).toEqual([true, true, true, true]);
});
