/*
 * Runs the crash reporter in a page with a stubbed desktop bridge and reads back what it sent,
 * then checks the limits of the console log that those reports quote. Both modules keep their
 * state outside any function, so the console is emptied around each test and its limit put back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Fields, PageCrashReport } from '#studio/platform/desktopBridge.ts';
import { clearLogs, getRecentLogs, pushLog, setMaxLogs } from './consoleLog.ts';
import { installCrashReporting, updateCrashContext } from './crashReporting.ts';

// Test files share the page, and so its console.
beforeEach(clearLogs);
afterEach(() => {
  clearLogs();
  setMaxLogs(100);
});

test('errors of the page are reported once a minute, with what was on the screen', async () => {
  // The clock is faked before the reporter is installed, since both its interval and its
  // one-minute window depend on it.
  vi.useFakeTimers();
  // The test runner prints every error event.
  vi.spyOn(console, 'error').mockReturnValue();
  // Every report is refused, so the test also passes through the path where sending fails.
  const reportCrash = vi.fn<(report: PageCrashReport) => Promise<boolean>>(() => Promise.reject(new Error('gone')));
  const updateContext = vi.fn<(context: Fields) => void>();
  vi.stubGlobal('vantoroDesktop', { reportCrash, updateCrashContext: updateContext });
  const uninstall = installCrashReporting();
  const fail = (error?: Error) => window.dispatchEvent(new ErrorEvent('error', { error, lineno: 3, cancelable: true }));
  try {
    pushLog('info', '打开作品');
    updateCrashContext({ viewport: 'play' });
    // An event without an error is not reported.
    fail();
    fail(new RangeError('太长'));
    // At 59 seconds the same RangeError is still held back; one second later the full 60,000 ms
    // have passed and it goes out again.
    vi.advanceTimersByTime(59_000);
    fail(new RangeError('太长'));
    vi.advanceTimersByTime(1_000);
    fail(new RangeError('太长'));
    const canvas = document.createElement('canvas');
    // The event doesn't bubble; the window can only capture it while the canvas is in the
    // document.
    document.body.append(canvas);
    canvas.dispatchEvent(new Event('webglcontextlost'));
    canvas.remove();
  } finally {
    uninstall();
  }
  fail(new Error('after'));
  expect(reportCrash.mock.calls.map(([{ kind, reason }]) => [kind, reason])).toEqual([
    ['renderer-error', 'RangeError'],
    ['renderer-error', 'RangeError'],
    ['webgl-context-lost', 'webglcontextlost'],
  ]);
  expect(reportCrash.mock.calls[0]![0].detail).toMatchObject({
    line: 3,
    context: { viewport: 'play' },
    breadcrumbs: [{ level: 'info', msg: '打开作品' }],
  });
  // The context changed once, so of the 20 ticks in that minute only the first sends it.
  expect(updateContext).toHaveBeenCalledOnce();
});

test('the console keeps its newest lines, between 10 and 5000 of them', () => {
  for (let line = 0; line <= 100; line++) pushLog('info', String(line));
  const texts = (count: number) => getRecentLogs(count).map(({ msg }) => msg);
  expect([texts(5000).length, texts(2), texts(0)]).toEqual([100, ['99', '100'], []]);
  setMaxLogs(3);
  setMaxLogs(Number.NaN);
  expect(texts(5000)[0]).toBe('91');
});
