import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, expect, type Page, test as base } from '@playwright/test';
import { sha256Hex } from '#schema';
import { type DevBackend, startDevBackend } from '../tools/dev-backend/server.ts';

export { expect };
export type * from '#studio/platform/desktopBridge.ts';

const MAIN = fileURLToPath(new URL('../dist/desktop/main.js', import.meta.url));
/** As long as everything else that a busy machine keeps waiting. */
const START_TIMEOUT_MS = 120_000;

export interface StartOptions {
  args?: string[];
  env?: Record<string, string>;
  /** Lets a newcomer's hint bubbles appear, which would lie over what other tests click. */
  hints?: boolean;
}

/** The whole built studio, main process included, with a user-data folder of its own and no window on the screen. */
export class StudioApp {
  readonly folder = mkdtempSync(join(tmpdir(), 'studio-app-'));
  readonly userData = join(this.folder, 'user-data');
  main!: ChildProcess;
  browser!: Browser;
  page!: Page;
  output = '';
  private showsHints = false;

  async start(options: StartOptions = {}): Promise<this> {
    this.choose();
    this.showsHints = options.hints ?? false;
    this.main = this.launch(options);
    await this.connect();
    this.page = await this.waitForPage();
    return this;
  }

  /** One more launch of the same installation. */
  launch({ args = [], env = {} }: StartOptions = {}): ChildProcess {
    const main = spawn(process.execPath, [MAIN, ...args], {
      cwd: this.folder,
      // With as many threads as npm start gives it.
      env: { ...process.env, UV_THREADPOOL_SIZE: '32', VANTORO_TEST_RUN: this.folder, ...env },
    });
    for (const stream of [main.stdout, main.stderr]) stream.on('data', (part) => (this.output += String(part)));
    return main;
  }

  /**
   * Puts a copy of the sample work into the studio's folder, and answers its path. Its mini-game counts as received, which plays
   * as stored: compiling it at each opening would cost every test seconds, and run beside what a benchmark measures.
   */
  copySample(name = 'work', { compilesGame = false } = {}): string {
    const work = join(this.folder, name);
    cpSync(new URL('../samples/lighthouse', import.meta.url), work, { recursive: true });
    if (compilesGame) return work;
    const [records, main] = [join(work, 'runtime-extensions.json'), join(work, 'main.json')];
    const stored = readFileSync(records, 'utf8');
    const received = stored.replace('"channel": "dev"', '"channel": "installed"');
    writeFileSync(records, received);
    writeFileSync(main, readFileSync(main, 'utf8').replaceAll(sha256Hex(stored), sha256Hex(received)));
    return work;
  }

  /** Answers of the next chooser dialogs, in order; null is "cancelled". */
  choose(...answers: (string | string[] | null)[]): void {
    writeFileSync(join(this.folder, 'choices.json'), JSON.stringify(answers));
  }

  /** Playwright takes a browser's downloads for itself when it connects; this gives them back to the studio. */
  async returnDownloads(): Promise<void> {
    const downloadPath = join(this.userData, 'browser/downloads');
    const session = await this.browser.newBrowserCDPSession();
    await session.send('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath });
  }

  /** Addresses and files that were handed to the system. */
  get opened(): string[] {
    const file = join(this.folder, 'opened.txt');
    return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
  }

  private async connect(): Promise<void> {
    this.browser = await chromium.connectOverCDP(await this.debuggingAddress());
  }

  /** Studio windows; after a crash the studio shows them in a new browser. */
  private async studioPages(): Promise<Page[]> {
    if (!this.browser.isConnected()) await this.connect().catch(() => {});
    const pages = this.browser.contexts()[0]?.pages() ?? [];
    return pages.filter((page) => page.url().startsWith('http://studio.localhost'));
  }

  /** The newest studio window that is not among the known ones. */
  async waitForPage(known: Page[] = []): Promise<Page> {
    let page: Page | undefined;
    // A slow browser is asked for its window twice, and may open both. The studio closes the second one at once.
    await expect(async () => {
      page = (await this.studioPages()).find((other) => !known.includes(other));
      expect(page).toBeDefined();
      await page!.waitForLoadState();
      if (!this.showsHints) await page!.evaluate(dismissFirstBubbles);
    }).toPass({ timeout: START_TIMEOUT_MS, intervals: [100] });
    // Playwright would answer the question before a close, which is the main process's business.
    page!.on('dialog', () => {});
    return page!;
  }

  /** Ends the studio and keeps its folder, for another start. */
  async stop(signal: NodeJS.Signals): Promise<void> {
    this.main.kill(signal);
    await once(this.main, 'exit');
    await expect.poll(() => this.browser.isConnected()).toBe(false);
    rmSync(join(this.userData, 'browser/DevToolsActivePort'), { force: true });
  }

  /** Ends the studio as the system does when the user logs out. */
  async end(): Promise<void> {
    if (this.main.exitCode === null && this.main.signalCode === null) {
      this.main.kill('SIGTERM');
      await Promise.race([once(this.main, 'exit'), sleep(10_000).then(() => this.main.kill('SIGKILL'))]);
    }
    // The browser may outlive the main process a little and put its last files back.
    await expect(() => rmSync(this.folder, { recursive: true, force: true })).toPass();
  }

  private async debuggingAddress(): Promise<string> {
    const file = join(this.userData, 'browser/DevToolsActivePort');
    const isWritten = () => existsSync(file) && readFileSync(file, 'utf8').includes('\n');
    for (const end = Date.now() + START_TIMEOUT_MS; !isWritten(); await sleep(20)) {
      if (this.main.exitCode || Date.now() > end) throw new Error(`The studio did not start:\n${this.output}`);
    }
    const [port, path] = readFileSync(file, 'utf8').split('\n');
    return `ws://127.0.0.1:${port}${path}`;
  }
}

/** Runs in the page, for the author signed out and signed in. */
function dismissFirstBubbles(): void {
  const dismissed = { status: 'dismissed', seenCount: 0 };
  const records = { 'canvas.drag-branch': dismissed, 'topbar.preview-simulator': dismissed };
  for (const user of ['local', 'dev-user']) {
    const state = { version: 1, baselineAppVersion: '999.0.0', records };
    localStorage.setItem(`brimvale_u_${user}_vts-onboarding-state-v1`, JSON.stringify(state));
  }
  dispatchEvent(new Event('vts:onboarding-updated'));
}

/** `page` is the first window of a studio that was started for this test. */
export const test = base.extend<{ studio: StudioApp; backend: DevBackend }>({
  backend: async ({}, provide) => {
    const backend = await startDevBackend();
    await provide(backend);
    await backend.close();
  },
  studio: async ({}, provide) => {
    const studio = await new StudioApp().start();
    await provide(studio);
    await studio.end();
  },
  page: ({ studio }, provide) => provide(studio.page),
});
