// A second window under the mishaps of a busy machine, each in a browser of its own.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest';
import { bridgeSource } from '../bridge/buildBridge.ts';
import { EMPTY_PAGE } from './browserProcess.ts';
import { createRuntime } from './browserRuntime.ts';
import type { BrowserWindow } from './browserWindow.ts';
import type { BrowserWindows } from './browserWindows.ts';
import { HTML_ADDRESS } from './pageSetup.ts';
import type { Session } from './pipeClient.ts';

let folder: string;
let windows: BrowserWindows;
let splash: BrowserWindow;
let allClosed: Mock<() => void>;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'windows-'));
  vi.stubEnv('VANTORO_TEST_RUN', folder);
  const runtime = createRuntime(bridgeSource());
  await runtime.app.ready();
  allClosed = vi.fn<() => void>();
  runtime.app.on('all-windows-closed', allClosed);
  windows = runtime.windows as BrowserWindows;
  const address = `${HTML_ADDRESS}${encodeURIComponent('<p>正在打开 100%</p>')}`;
  splash = await windows.create({ width: 500, height: 340, kind: 'plain', address });
});
afterEach(async () => {
  await windows.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
});

/** Plays the mishaps, one each time the splash is asked to open a window. A mishap's `true` swallows the wish. */
function whenAskedToOpen(...mishaps: (() => Promise<boolean>)[]): void {
  const { session } = splash.page;
  const run = session.run.bind(session);
  const spoiled = async (script: string) => {
    // The script is on its way.
    await setImmediate();
    if (script.includes('document.open') && (await mishaps.shift()?.())) return;
    return run(script);
  };
  session.run = spoiled as Session['run'];
}

const openSecond = () => windows.create({ width: 800, height: 600 });

test('the first window shows its document, also when its empty page comes late', async () => {
  const shown = () => splash.run('document.body?.textContent');
  await expect.poll(shown).toBe('正在打开 100%');
  await splash.load(EMPTY_PAGE);
  await expect.poll(() => splash.run('location.href')).toBe(EMPTY_PAGE);
  await expect.poll(shown).toBe('正在打开 100%');
});

test('an opener that loses the script or drops its wish is asked again', async () => {
  whenAskedToOpen(
    () => Promise.reject(new Error('Runtime.evaluate: Cannot find context with specified id')),
    async () => true,
  );
  const second = await openSecond();
  expect(windows.all).toEqual([splash, second]);
});

test('the only window, destroyed while it opens another, stays until that one exists', async () => {
  let destroyed: Promise<void> | undefined;
  whenAskedToOpen(async () => {
    destroyed = splash.destroy();
    return true;
  });
  const { browser } = splash.page;
  const second = await openSecond();
  await destroyed;
  expect([windows.all, second.page.browser === browser, allClosed.mock.calls]).toEqual([[second], true, []]);
  await second.destroy();
  expect(allClosed).toHaveBeenCalledOnce();
});

test('a window that was opening when the browser crashed opens after the restart', async () => {
  const { processInfo } = await splash.page.browser.send('SystemInfo.getProcessInfo');
  whenAskedToOpen(async () => process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL'));
  const second = await openSecond();
  expect([windows.all, await second.run('1 + 1'), allClosed.mock.calls]).toEqual([[splash, second], 2, []]);
});
