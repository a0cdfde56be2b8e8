import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { bridgeSource } from './bridge/buildBridge.ts';
import { createRuntime } from './runtime/browserRuntime.ts';
import type { BrowserWindows } from './runtime/browserWindows.ts';
import { createSplashScreen, SAFETY_TIMEOUT_MS } from './splash.ts';

test('the buttons of the splash minimise it and end the studio', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'splash-'));
  vi.stubEnv('VANTORO_TEST_RUN', folder);
  const runtime = createRuntime(bridgeSource());
  await runtime.app.ready();
  let isQuitting = false;
  runtime.app.on('quit-request', (request) => {
    request.prevent();
    isQuitting = true;
  });
  // On a busy machine the splash would be gone before its buttons have been pressed.
  const wait = setTimeout;
  vi.stubGlobal('setTimeout', (then: () => void, ms: number, ...rest: []) =>
    wait(then, ms === SAFETY_TIMEOUT_MS ? 10 * 60_000 : ms, ...rest),
  );
  const { window } = await createSplashScreen(runtime);
  const click = (button: string) => window.run(`document.querySelector('[title="${button}"]').click()`);
  await vi.waitFor(() => click('最小化'));
  await vi.waitFor(async () => expect((await window.state()).minimised).toBe(true));
  expect(isQuitting).toBe(false);
  await click('关闭');
  await vi.waitFor(() => expect(isQuitting).toBe(true));
  await (runtime.windows as BrowserWindows).stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
});
