/*
 * Times and weighs the built studio as a user would meet it: how soon it paints, how much script
 * it loads, how it streams a film and how fast its bridge answers. Apart from the script row,
 * which only reads files, the rows run a real `StudioApp` through `withStudio`, which also ends
 * it. Ratios set the studio beside a plain browser window or a plain static server on the same
 * machine, so that they depend little on its speed. Functions handed to `page.evaluate` run in the
 * page and can use nothing from this module.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  createReadStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from '@playwright/test';
import { type StartOptions, StudioApp } from '../e2e/studio-app.ts';
import { findBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import type { BenchRow } from './row.ts';

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url));
const FILM = path('../.cache/bench/film.mp4');
const RUNS = 5;

export const rows: BenchRow[] = [
  {
    name: 'start to the first painted studio page, against a plain browser window',
    limit: 1.3,
    // Studio and plain window take turns, so a machine that slows down midway slows both. Other
    // work can only add time, so the best of each five counts: 1300 ms against 1000 ms gives 1.3,
    // just at the limit.
    run: () =>
      withScreen(async (display) => {
        const server = await serveFolder(path('../dist/studio'));
        const studio: number[] = [];
        const plain: number[] = [];
        for (let i = 0; i < RUNS; i++) {
          studio.push(await startStudio(display));
          plain.push(await startPlainWindow(server.address, display));
        }
        server.close();
        return Math.min(...studio) / Math.min(...plain);
      }),
  },
  {
    name: 'script that the start page waits for',
    limit: 1180,
    unit: 'kB',
    run() {
      // The lookahead demands the closing quote without taking it into the path. Only scripts
      // named in the HTML count, not chunks that are imported later; a page that names none makes
      // the row throw instead of reporting 0.
      const scripts = readFileSync(path('../dist/studio/index.html'), 'utf8').match(/assets\/[^"]+\.js(?=")/g)!;
      return scripts.reduce((bytes, name) => bytes + statSync(path(`../dist/studio/${name}`)).size, 0) / 1000;
    },
  },
  {
    name: 'ten seeks in a film of 200 MB, against a plain static server',
    limit: 1.3,
    run: () =>
      withFilm(async (page, film) => {
        const server = await serveFolder(path('../.cache/bench'));
        const own: number[] = [];
        const plain: number[] = [];
        const theirs = `${server.address}film.mp4`;
        // Not awaited yet: the button that allows the address has to be clicked while this request
        // is pending. Doing it here also keeps the question out of the timed seeks.
        const firstRequest = page.evaluate(async (address) => {
          await fetch(address, { method: 'HEAD', mode: 'no-cors' });
        }, theirs);
        await page.getByRole('button', { name: '允许这部作品访问' }).click();
        await firstRequest;
        for (let i = 0; i < RUNS; i++) {
          own.push(await page.evaluate(seekTenTimes, film));
          plain.push(await page.evaluate(seekTenTimes, theirs));
        }
        server.close();
        return Math.min(...own) / Math.min(...plain);
      }),
  },
  {
    name: 'growth of the main process while it streams 200 MB',
    limit: 40,
    unit: 'MB',
    run: () =>
      withFilm(async (page, film, studio) => {
        // Linux gives the resident size in kB, so 204800 becomes 200 MB.
        const memory = () =>
          Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${studio.main.pid}/status`, 'utf8'))![1]) / 1024;
        // Seeking first lets the process take what it needs for any film, so that `before` already
        // holds it and only the growth from streaming remains.
        await page.evaluate(seekTenTimes, film);
        const before = memory();
        // The stream's sink drops each chunk, so the whole film passes through without the page
        // gathering it.
        await page.evaluate(async (address) => {
          const { body } = await fetch(address);
          await body!.pipeTo(new WritableStream());
        }, film);
        return memory() - before;
      }),
  },
  {
    name: 'ten thousand bridge calls',
    limit: 1,
    unit: 's',
    run: () =>
      withStudio((studio) =>
        studio.page.evaluate(async () => {
          const times: number[] = [];
          for (let run = 0; run < 3; run++) {
            const start = performance.now();
            // All calls of a run are under way together, so this measures how fast the bridge
            // works through a crowd, not the sum of single round trips.
            await Promise.all(Array.from({ length: 10_000 }, () => vantoroDesktop!.getAppVersion()));
            times.push(performance.now() - start);
          }
          return Math.min(...times) / 1000;
        }),
      ),
  },
];

/**
 * Starting happens inside the `try`, so a studio that fails halfway through its start is ended
 * too. Callers that must prepare files before the start pass their own `studio`.
 */
async function withStudio<T>(
  work: (studio: StudioApp) => Promise<T>,
  options?: StartOptions,
  studio = new StudioApp(),
): Promise<T> {
  try {
    // Without this `await`, `finally` would end the studio while `work` is still using it.
    return await work(await studio.start(options));
  } finally {
    await studio.end();
  }
}

/** The film lies in the open work: pages may show the files of no other folder. */
async function withFilm(work: (page: Page, film: string, studio: StudioApp) => Promise<number>): Promise<number> {
  makeFilm();
  const studio = new StudioApp();
  const film = join(studio.copySample(), 'film.mp4');
  copyFileSync(FILM, film);
  return withStudio(
    async ({ page }) => {
      // A node on the canvas shows that the work is open, which the film's address depends on.
      await page.locator('.react-flow__node').first().waitFor();
      return work(page, `vantoro-local://local${film}`, studio);
    },
    { args: ['--project', 'work'] },
    studio,
  );
}

function makeFilm(): void {
  // The film is kept between runs. A smaller file, such as an encoding cut short may leave, is
  // made anew.
  if (existsSync(FILM) && statSync(FILM).size > 190e6) return;
  mkdirSync(path('../.cache/bench'), { recursive: true });
  // Noise gives the encoder enough detail to spend its bits on: 42 Mbit/s for 40 s is about 210
  // MB. With `-g 24` at 24 frames a second there is a key frame at least every second, which
  // bounds the decoding after a seek.
  const source = 'testsrc2=size=1280x720:rate=24:duration=40,noise=alls=60:allf=t';
  const rate = [
    '-preset',
    'ultrafast',
    '-b:v',
    '42M',
    '-minrate',
    '42M',
    '-maxrate',
    '42M',
    '-bufsize',
    '42M',
    '-g',
    '24',
  ];
  const options = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', ...rate, '-movflags', '+faststart'];
  execFileSync('ffmpeg', ['-loglevel', 'error', '-y', '-f', 'lavfi', '-i', source, ...options, FILM]);
}

async function seekTenTimes(address: string): Promise<number> {
  const video = document.createElement('video');
  video.muted = true;
  video.src = address;
  // The duration is known once data has loaded, and loading stays outside the measured time. A
  // film that can't be played rejects instead of waiting forever.
  await new Promise((resolve, reject) => {
    video.addEventListener('loadeddata', resolve);
    video.addEventListener('error', () => reject(new Error(video.error?.message)));
  });
  const start = performance.now();
  for (let i = 0; i < 10; i++) {
    // Steps of 0.37, wrapped at 1, jump back and forth without repeating a place: in 40 s they go
    // to 0, 14.8, 29.6, 4.4 and so on.
    video.currentTime = video.duration * ((i * 0.37) % 1);
    // The next seek waits for this one, since a new position set too early would replace the one
    // still being sought.
    await new Promise((resolve) => video.addEventListener('seeked', resolve, { once: true }));
  }
  // Makes the element let go of the film, so that the next call doesn't compete with its loading.
  video.removeAttribute('src');
  video.load();
  return performance.now() - start;
}

/** Milliseconds since 1970 at which the page first painted. */
function firstPaint(): Promise<number> {
  return new Promise((resolve) => {
    const observer = new PerformanceObserver((list) => {
      observer.disconnect();
      // The sum is on the same clock as `Date.now()` in the bench, so the callers can subtract
      // their own start from it.
      resolve(performance.timeOrigin + list.getEntries()[0]!.startTime);
    });
    // `buffered` also delivers paints from before this call, which is usual here because the page
    // is already up when it is asked.
    observer.observe({ type: 'paint', buffered: true });
  });
}

/** Windows are drawn on a screen that nobody sees; without one the browser would start in another way. */
async function withScreen(work: (display: string) => Promise<number>): Promise<number> {
  // Xvfb picks a free display and writes its number to stdout once it is ready, so the first data
  // is both the name and the signal to go on: "7" becomes ":7".
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24']);
  const [display] = (await once(screen.stdout, 'data')) as [Buffer];
  try {
    return await work(`:${String(display).trim()}`);
  } finally {
    screen.kill();
  }
}

async function startStudio(display: string): Promise<number> {
  const began = Date.now();
  // Reading a machine's extra certificates is no cost of the studio's, and the plain browser reads none.
  const env = { DISPLAY: display, VANTORO_TEST_SCREEN: '1', NODE_EXTRA_CA_CERTS: '' };
  return withStudio(async ({ page }) => (await page.evaluate(firstPaint)) - began, { env });
}

async function startPlainWindow(address: string, display: string): Promise<number> {
  // With a fresh profile no browser that is already running can take over the window, and no
  // earlier start has filled a cache.
  const profile = mkdtempSync(join(tmpdir(), 'plain-window-'));
  const flags = ['--remote-debugging-port=0', '--no-first-run', '--no-sandbox', '--disable-sync'];
  const began = Date.now();
  const child = spawn(findBrowser(), [...flags, `--user-data-dir=${profile}`, `--app=${address}index.html`], {
    env: { ...process.env, DISPLAY: display },
  });
  const endpoint = await new Promise<string>((resolve) => {
    // Port 0 lets the browser choose, and it prints the resulting address on stderr. The listener
    // stays on afterwards and keeps that pipe from filling up.
    child.stderr.on('data', (part) => {
      const found = /ws:\/\/\S+/.exec(String(part))?.[0];
      if (found) resolve(found);
    });
  });
  const browser = await chromium.connectOverCDP(endpoint);
  const page = browser.contexts()[0]!.pages()[0]!;
  // The window may still hold a blank page when the connection is made, and its paint would be the
  // wrong one.
  await page.waitForURL(`${address}**`);
  const painted = await page.evaluate(firstPaint);
  // Listened for before the browser is told to close, or the exit could pass unnoticed. The
  // profile goes only after it, as the browser writes there until the end.
  const ended = once(child, 'exit');
  await (await browser.newBrowserCDPSession()).send('Browser.close');
  await ended;
  rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  return painted - began;
}

async function serveFolder(root: string): Promise<{ address: string; close(): void }> {
  const server: Server = createServer((request, response) => {
    const file = join(root, decodeURIComponent(request.url!.split('?')[0]!));
    const size = statSync(file, { throwIfNoEntry: false })?.size;
    if (size === undefined) {
      response.writeHead(404).end();
      return;
    }
    // Both ends are inclusive, as in `createReadStream`. For 1000 bytes, "bytes=100-" gives 100 to
    // 999 and a length of 900; without a range the defaults give the whole file.
    const [, from = '0', to = ''] = /bytes=(\d+)-(\d*)/.exec(request.headers.range ?? '') ?? [];
    const [start, end] = [Number(from), to ? Number(to) : size - 1];
    const type = { html: 'text/html', js: 'text/javascript', css: 'text/css', mp4: 'video/mp4' }[
      file.split('.').at(-1)!
    ];
    const headers = {
      'Content-Type': type ?? 'application/octet-stream',
      'Content-Length': end - start + 1,
      'Accept-Ranges': 'bytes',
    };
    if (request.headers.range)
      response.writeHead(206, { ...headers, 'Content-Range': `bytes ${start}-${end}/${size}` });
    else response.writeHead(200, headers);
    createReadStream(file, { start, end }).pipe(response);
  });
  // Port 0 takes any free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close() {
      // This only refuses new connections; those that a browser keeps open have to be cut as well,
      // or they would hold the server up.
      server.close();
      server.closeAllConnections();
    },
  };
}
