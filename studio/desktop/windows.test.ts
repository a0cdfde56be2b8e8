/*
 * Drives StudioWindows and the splash screen through a fake runtime and a clock that the tests
 * move by hand. A fresh runtime and StudioWindows are made before each test. Tests emit the events
 * that a real window would send, then read what the fakes recorded: did and sent on a window,
 * asked and hasQuit on the runtime. Time stands still unless a test advances it, so delays can be
 * checked to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloseFlush } from './closeFlush.ts';
import type { CrashInput } from './diagnostics/crashReporting.ts';
import { type FakeRuntime, fakeRuntime, type FakeWindow } from './runtime/fakeRuntime.ts';
import { ServedFiles } from './servedFiles.ts';
import { createSplashScreen, escapeSplashText } from './splash.ts';
import { buildDetachedWindowOptions, parseFeatures, StudioWindows } from './windows.ts';

let runtime: FakeRuntime;
let windows: StudioWindows;
const reportCrash = vi.fn<(input: CrashInput) => void>();
beforeEach(() => {
  // The clock must be fake before a window is opened, as showWhenReady starts its timer right
  // then, and reopenProject reads Date.now().
  vi.useFakeTimers();
  runtime = fakeRuntime();
  const flush = new CloseFlush(runtime);
  const served = new ServedFiles({ shownRoots: () => [] });
  const openProjectOf = () => '/works/rain';
  const settings = { icon: undefined, isGpuDisabled: false, reportCrash, openProjectOf };
  windows = new StudioWindows({ runtime, flush, served, ...settings });
});
afterEach(() => void vi.useRealTimers());

const open = async (options?: Parameters<StudioWindows['createMainWindow']>[0]) =>
  (await windows.createMainWindow(options)) as unknown as FakeWindow;

test('a window is shown once, when it has painted, loaded or waited too long', async () => {
  const [painted, loaded, late] = [await open(), await open({ skipAutoRecent: true }), await open()];
  expect([painted.address, loaded.address]).toEqual([
    'http://studio.localhost/index.html',
    'http://studio.localhost/index.html?newWindow=1',
  ]);
  painted.emit('ready-to-show');
  painted.emit('load-finished');
  loaded.emit('load-finished');
  // All three windows opened at 0. The loaded one shows at 0 + 50, so at 49 it is still hidden; 49
  // + 2450 = 2499 is the last moment before SHOW_ANYWAY_MS shows the third.
  await vi.advanceTimersByTimeAsync(49);
  expect([painted.did, loaded.did]).toEqual([['show'], []]);
  await vi.advanceTimersByTimeAsync(2450);
  expect(late.did).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  // The painted window still has one 'show', although its load timer fired at 50 as well: hasShown
  // stops the second.
  expect([painted.did, loaded.did, late.did]).toEqual([['show'], ['show'], ['show']]);
});

// The splash holds the window back until 800 ms: ready at 200, it waits 600 more; ready at 1500,
// it has nothing left to wait for. Both come before 2500, when showWhenReady would act without any
// event.
test.each([
  ['early', 200, 600],
  ['late', 1500, 0],
])('a window that is ready %s takes over from the splash', async (_, ready, wait) => {
  const splash = await createSplashScreen(runtime);
  const window = await open({ splashController: splash });
  await vi.advanceTimersByTimeAsync(ready);
  window.emit('ready-to-show');
  expect(splash.window.isDestroyed).toBe(false);
  // Goes to 200 + 599 = 799, just before the change. The late case has no wait, which would make
  // this a step of -1.
  if (wait) await vi.advanceTimersByTimeAsync(wait - 1);
  expect(window.did).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect([window.did, splash.window.isDestroyed, runtime.hasQuit]).toEqual([['show'], true, false]);
});

test.each([
  ['refuses', () => Promise.reject(new Error('No such window'))],
  ['never answers', () => new Promise<void>(() => {})],
])('the splash goes when the window that takes over closes and %s', async (_, show) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const splash = await createSplashScreen(runtime);
  // Object.assign changes the window itself, so the listeners that showWhenReady has already set
  // pass on the window with the new show.
  const window = Object.assign(await open({ splashController: splash }), { show });
  window.emit('ready-to-show');
  await vi.advanceTimersByTimeAsync(800);
  await window.destroy();
  // Moves no time, but lets pending promise callbacks run.
  await vi.advanceTimersByTimeAsync(0);
  warn.mockRestore();
  expect(splash.window.isDestroyed).toBe(true);
});

test('the splash goes by itself after four seconds; closing it quits', async () => {
  const forgotten = await createSplashScreen(runtime);
  await vi.advanceTimersByTimeAsync(4000);
  expect([forgotten.window.isDestroyed, runtime.hasQuit]).toEqual([true, false]);
  const closed = (await createSplashScreen(runtime)).window as unknown as FakeWindow;
  // The splash page makes its wishes known by opening addresses of its own, which arrive as
  // refused openings; minimising must not quit.
  closed.emit('open-refused', { address: 'splash://minimize', name: '' });
  expect([closed.did, runtime.hasQuit]).toEqual([['minimise'], false]);
  closed.emit('open-refused', { address: 'splash://close', name: '' });
  expect(runtime.hasQuit).toBe(true);
  expect(escapeSplashText(`<b title='1'>"&`)).toBe('&lt;b title=&#39;1&#39;&gt;&quot;&amp;');
});

test('after a close the newest window left counts as the last focused one', async () => {
  const [first, second, third] = [await open(), await open(), await open()];
  first.emit('focus');
  third.emit('focus');
  first.emit('focus');
  expect(windows.lastFocusedWindow).toBe(first);
  // Leaves second and third in order of creation. The last of the set is taken, whatever the order
  // of focus was.
  await first.destroy();
  expect(windows.lastFocusedWindow).toBe(third);
  // Not the last focused window, so that stays third; closing third then empties the set and
  // leaves null.
  await second.destroy();
  await third.destroy();
  expect([windows.lastFocusedWindow, windows.allWindows.size]).toEqual([null, 0]);
});

test('the page hands web addresses to the system', async () => {
  const window = await open();
  // The scheme is matched in any case, and the address is passed on as written. The other two
  // schemes are dropped.
  for (const address of ['HTTPS://a.example/', 'file:///etc/passwd', 'javascript:alert(1)']) {
    window.emit('open-refused', { address, name: '' });
  }
  expect(runtime.asked).toEqual(['open-address HTTPS://a.example/']);
});

test('pop-outs open where the page asks, in a size that can be used', () => {
  // Sizes must be above zero, so 0 and -5 give way to the defaults, as does "wide", which is no
  // number. A negative position is kept, as a screen may lie to the left of the main one.
  expect(parseFeatures('width=0,height=-5')).toEqual({ width: 420, height: 760 });
  expect(parseFeatures('width=wide, popup')).toEqual({ width: 420, height: 760 });
  expect(parseFeatures('width=800.6,height=600,left=-1200,top=40')).toEqual({
    width: 801,
    height: 600,
    x: -1200,
    y: 40,
  });
  const least = (name: string) => {
    const { minWidth, minHeight } = buildDetachedWindowOptions('', `hv-detached:${name}`);
    return [minWidth, minHeight];
  };
  expect([least('settings'), least('agent'), least('')]).toEqual([
    [640, 420],
    [320, 360],
    [320, 360],
  ]);
});

test('what is said during a reload waits for the next page', async () => {
  const window = await open();
  // Without this the window would not have been ready at all, and the test could not show that
  // page-left ends readiness.
  windows.pageIsReady(window);
  window.emit('page-left');
  const heard = vi.fn();
  windows.whenReady(window, heard);
  expect(heard).not.toHaveBeenCalled();
  windows.pageIsReady(window);
  expect(heard).toHaveBeenCalledOnce();
});

test('after a crash the next page opens the work again, but not one that it dies of', async () => {
  const window = await open();
  const crash = () => {
    window.emit('page-gone', { reason: 'crashed' });
    // The crash only queues the request; pageIsReady sends it.
    expect(window.sent).toEqual([]);
    windows.pageIsReady(window);
    return window.sent.splice(0);
  };
  windows.pageIsReady(window);
  const request = { projectRoot: '/works/rain', title: '', isAfterCrash: true };
  // With no crash before it, the first counts as infinitely long after the last, so the work is
  // reopened. The second follows after 0 ms, within CRASH_PAUSE_MS, and sends nothing.
  expect(crash()).toEqual([['vts:mcp-open-project', request]]);
  expect(crash()).toEqual([]);
});
