import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { bridgeSource } from '../bridge/buildBridge.ts';
import { createRuntime } from './browserRuntime.ts';
import type { BrowserWindow } from './browserWindow.ts';
import type { BrowserWindows } from './browserWindows.ts';
import type { DesktopRuntime, DesktopWindow, WindowOptions } from './index.ts';

const folder = mkdtempSync(join(tmpdir(), 'runtime-'));
const PAGE = '<!doctype html><title>film</title><body style="background:#123456">film';
let runtime: DesktopRuntime;
let studio: DesktopWindow;

const moment = (window: DesktopWindow, name: 'load-finished' | 'closed' | 'unresponsive') =>
  new Promise<void>((resolve) => window.on(name, resolve));

async function open(options: Partial<WindowOptions> = {}): Promise<DesktopWindow> {
  const window = await runtime.windows.create({ width: 800, height: 600, ...options });
  const loaded = moment(window, 'load-finished');
  if (options.kind !== 'outside') await Promise.all([loaded, window.load('http://studio.localhost/index.html')]);
  return window;
}

beforeAll(async () => {
  vi.stubEnv('VANTORO_TEST_RUN', folder);
  runtime = createRuntime(bridgeSource());
  runtime.schemes.handle('page', () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body: PAGE }));
  const ask = '<script>navigator.sendBeacon(decodeURIComponent(location.search.slice(1)))</script>';
  runtime.schemes.handle('films', () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body: ask }));
  await runtime.app.ready();
  studio = await open();
});
afterAll(async () => {
  await (runtime.windows as BrowserWindows).stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
});

test('a window is captured whole or in part, also while it is minimised', async () => {
  const size = (png: Uint8Array) => [Buffer.from(png).readUInt32BE(16), Buffer.from(png).readUInt32BE(20)];
  expect(size(await studio.capture({ x: 0, y: 0, width: 300, height: 200 }))).toEqual([300, 200]);
  await studio.minimise();
  expect((await studio.state()).minimised).toBe(true);
  expect(size(await studio.whilePainting(() => studio.capture()))).toEqual(
    await studio.run('[innerWidth, innerHeight]'),
  );
  await studio.show();
  expect((await studio.state()).minimised).toBe(false);
  expect(await studio.memory()).toMatchObject({ pid: expect.any(Number) as number });
});

test('after a reload nobody hears the answers to the page before it', async () => {
  const answers: (() => void)[] = [];
  runtime.channels.handle(
    'app:get-version',
    () => new Promise((resolve) => answers.push(() => resolve(`${answers.length}`))),
  );
  const ask = 'void vantoroDesktop.getAppVersion().then((version) => { document.title = version })';
  await studio.run(ask);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  const reloaded = moment(studio, 'load-finished');
  await studio.run('location.reload()').catch(() => {});
  await reloaded;
  await studio.run(ask);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[0]!();
  await studio.run('vantoroDesktop.getLogDir().catch(() => {})');
  expect(await studio.run('document.title')).toBe('film');
});

test('calls arrive in order, with the long texts among their arguments in place', async () => {
  const saved: unknown[][] = [];
  runtime.channels.handle('project:commit-snapshot', (_, ...args) => {
    saved.push(args);
    return { originals: null };
  });
  await studio.run(`{
    const { commitSnapshot } = vantoroDesktop.project;
    const long = '雨🌧'.repeat(90_000);
    Promise.all([commitSnapshot('/a', { main: '{}', one: long, two: long + '夜' }, ['main']), commitSnapshot('/b', {}, [])]);
  }`);
  expect(saved.map(([root]) => root)).toEqual(['/a', '/b']);
  const { main, one, two } = saved[0]![1] as Record<string, string>;
  const long = '雨🌧'.repeat(90_000);
  expect([main, one === long, two === `${long}夜`]).toEqual(['{}', true, true]);
});

test('texts that are answered as the bytes of a file reach their calls unchanged', async () => {
  runtime.channels.handle('project:read-text-file', (_, path) => Buffer.from(`\uFEFF${path}`));
  const texts = await studio.run(
    `Promise.all(['雨夜', ''].map((path) => vantoroDesktop.project.readTextFile(path))).then(JSON.stringify)`,
  );
  expect(texts).toBe(JSON.stringify(['\uFEFF雨夜', '\uFEFF']));
});

test('a close soon after a refused navigation or a new hash is still asked about', async () => {
  const window = await open();
  const asked = vi.fn<(request: { prevent(): void }) => void>((request) => request.prevent());
  window.on('close-request', asked);
  for (const target of ['#part', 'https://a.example/', '/index.html?part']) {
    asked.mockClear();
    await window.run(`void (location.href = ${JSON.stringify(target)})`);
    await new Promise((resolve) => setTimeout(resolve, 200));
    // As a click on the close button does.
    await (window as BrowserWindow).page.session.send('Page.close');
    await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(1));
  }
  expect(window.isDestroyed).toBe(false);
  await window.destroy();
});

test('the clipboard takes text, a download goes where the user says', async () => {
  await runtime.system.writeClipboard('雨夜 "1"');
  const read = 'navigator.permissions.query({ name: "clipboard-write" }).then(({ state }) => state)';
  expect(await studio.run(read)).toBe('granted');

  const target = join(folder, 'keys.csv');
  // The first place can't be written to: the user is asked again.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(join(folder, 'choices.json'), JSON.stringify([join(folder, 'gone/keys.csv'), target]));
  await studio.run(`{
    const href = URL.createObjectURL(new Blob(['a,b']));
    Object.assign(document.createElement('a'), { href, download: '../keys.csv' }).click();
  }`);
  await vi.waitFor(() => expect(readFileSync(target, 'utf8')).toBe('a,b'));
  expect(warn).toHaveBeenCalledWith(expect.any(String), expect.objectContaining({ code: 'ENOENT' }));
});

test('what a frame asks of the web waits for the answer, also when the frame has gone', async () => {
  const asked: string[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url!);
    response.end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/?secret`;
  const answers: ((mayLoad: boolean) => void)[] = [];
  runtime.schemes.guard(() => new Promise((resolve) => answers.push(resolve)));
  for (const mayLoad of [false, true]) {
    await studio.run(`{
      const frame = document.createElement('iframe');
      frame.src = 'films://local/?${encodeURIComponent(address)}';
      document.body.append(frame);
    }`);
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    await studio.run(`document.querySelector('iframe').remove()`);
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(asked).toEqual([]);
    answers.pop()!(mayLoad);
  }
  await vi.waitFor(() => expect(asked).toEqual(['/?secret']));
  runtime.schemes.guard(async () => true);
  server.close();
});

test('an outside page has no bridge, and a refused address is never asked for', async () => {
  const asked: string[] = [];
  const server: Server = createServer((request, response) => {
    asked.push(request.url!);
    if (request.url === '/scan') response.writeHead(302, { Location: '/callback?code=C&state=S' }).end();
    else response.setHeader('Content-Type', 'text/html').end('<a id="scan" href="/scan">scan</a>');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const answered = new Promise<string>((resolve) => {
    const mayNavigate = (address: string) => {
      if (!address.startsWith(`${origin}/callback`)) return true;
      resolve(address);
      return false;
    };
    void open({ kind: 'outside', mayNavigate }).then(async (signIn) => {
      await Promise.all([moment(signIn, 'load-finished'), signIn.load(`${origin}/qr`)]);
      const reach = `new Promise((answer) => {
        const image = new Image();
        image.onload = () => answer('read');
        image.onerror = () => answer(typeof vantoroDesktop);
        image.src = 'vantoro-local://local/etc/hostname';
      })`;
      expect(await signIn.run(reach)).toBe('undefined');
      await signIn.run('void scan.click()');
    });
  });
  expect(await answered).toBe(`${origin}/callback?code=C&state=S`);
  expect(asked).toContain('/scan');
  expect(asked.filter((path) => path.startsWith('/callback'))).toEqual([]);

  const brief = await runtime.windows.create({ width: 460, height: 560, kind: 'outside' });
  await brief.load(`${origin}/qr`);
  await brief.destroy();
  server.close();
});

test("after the main process agrees to a close, the page's own question may keep the window", async () => {
  const window = await open();
  const requests = vi.fn<() => void>();
  window.on('close-request', requests);
  await window.run(`void addEventListener('beforeunload', (event) => event.preventDefault(), { once: true })`);
  window.close();
  await vi.waitFor(() => expect(requests).toHaveBeenCalledTimes(1));
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(window.isDestroyed).toBe(false);
  await window.destroy();
});

test('a page whose process has died is loaded anew, and heard again', async () => {
  const loaded = moment(studio, 'load-finished');
  (studio as BrowserWindow).page.session.tell('Page.crash');
  await loaded;
  await vi.waitFor(() => expect(studio.hasPage).toBe(true));
  expect(await studio.run('document.title + typeof vantoroDesktop.apiRequest')).toBe('filmfunction');
});

test('windows come back on their pages after the browser has crashed', async () => {
  const gone = vi.fn<(child: { type: string }) => void>();
  runtime.app.on('child-gone', gone);
  const loaded = moment(studio, 'load-finished');
  const { processInfo } = await (studio as BrowserWindow).page.browser.send('SystemInfo.getProcessInfo');
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
  await loaded;
  expect(gone.mock.calls[0]![0]).toMatchObject({ type: 'Browser', reason: 'SIGKILL' });
  expect(await studio.run('document.title + typeof vantoroDesktop.apiRequest')).toBe('filmfunction');
});
