import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Frame, Page } from '@playwright/test';
import { expect, StudioApp, test } from './studio-app.ts';

/** Processes whose command line names the studio's own folder. */
function browserProcesses({ userData }: StudioApp): string[] {
  return readdirSync('/proc').filter((id) => {
    try {
      return /^\d+$/.test(id) && readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(userData);
    } catch {
      return false;
    }
  });
}

/** Whether the browser would still reload the page for this key. */
function obeysReloadKey(shown: Page | Frame): Promise<boolean> {
  return shown.evaluate(() => {
    const init = { key: 'F5', bubbles: true, cancelable: true };
    return document.body.dispatchEvent(new KeyboardEvent('keydown', init));
  });
}

test('pages reach the main process, and hear why it refuses', async ({ page }) => {
  const answers = await page.evaluate(async () => {
    const studio = vantoroDesktop!;
    const missing = await studio.templates.release('x').catch((error: Error) => error.message);
    const story = 'x'.repeat(5_000_000);
    const name = await studio.perfLog.openSession('rain');
    const isKept = await studio.perfLog.append('rain', [story]);
    return { version: await studio.getAppVersion(), packaged: studio.isPackaged, missing, name, isKept };
  });
  expect(answers).toMatchObject({ version: '0.1.0', packaged: false, isKept: true });
  expect(answers.missing).toMatch(/^Error invoking remote method 'templates:release': Error: 模板任务不存在/);
  expect(readFileSync(answers.name).length).toBe(5_000_001);
});

test('pages load what belongs to their work and nothing else; frames get no bridge', async ({ page, studio }) => {
  const work = studio.copySample();
  await page.evaluate((folder) => vantoroDesktop!.project.watchDir(folder), work);
  const file = join(work, '雨 #1?.txt');
  const token = join(studio.userData, 'desktop-token.json');
  writeFileSync(file, 'hello');
  writeFileSync(token, '{}');
  const load = (path: string) =>
    page.evaluate(
      async (address) => {
        const answer = await fetch(address);
        return `${answer.status} ${await answer.text()} ${answer.url === address}`;
      },
      `vantoro-local://local${encodeURI(path).replaceAll('#', '%23').replaceAll('?', '%3F')}`,
    );
  expect(await load(file)).toBe('200 hello true');
  expect(await load(token)).toBe('404  true');
  expect(await load('/etc/hostname')).toBe('404  true');
  const ranges = await page.evaluate(
    (address) =>
      Promise.all(
        ['bytes=5-', 'bytes=-2', 'bytes=0-1,3-4'].map(
          async (Range) => (await fetch(address, { headers: { Range } })).status,
        ),
      ),
    `vantoro-local://local${dirname(file)}/${encodeURIComponent(basename(file))}`,
  );
  expect(ranges).toEqual([416, 206, 206]);

  await page.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.src = 'vantoro-player://cocos-player/index.html';
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
  });
  const frame = page.frames().find((one) => one !== page.mainFrame())!;
  expect(await frame.evaluate(() => [document.title, typeof vantoroDesktop])).toEqual([
    'Cocos 引擎已冻结',
    'undefined',
  ]);
});

test("markup that reaches the page runs no script; the page's own inline script does", async ({ page }) => {
  const ran = await page.evaluate(async () => {
    document.body.innerHTML = '<img src="data:," onerror="document.title = \'ran\'">';
    await new Promise((resolve) => document.querySelector('img')!.addEventListener('error', resolve));
    return [document.title === 'ran', 'process' in globalThis];
  });
  expect(ran).toEqual([false, true]);
});

test('links and navigations never replace the page; web addresses go to the system browser', async ({
  page,
  studio,
}) => {
  await page.evaluate(() => {
    document.body.innerHTML =
      '<a href="">draft</a> <a href="https://a.example/">here</a> <a href="https://b.example/" target="_blank">new</a>' +
      '<map><area href="/draft"></map> <svg><a href="/draft"></a></svg>';
    (globalThis as { edits?: number }).edits = 1;
    for (const link of document.querySelectorAll('area, svg a'))
      link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  });
  await page.getByText('draft').click();
  await page.getByText('here').click();
  await page.getByText('new').click();
  await expect.poll(() => studio.opened).toEqual(['https://a.example/', 'https://b.example/']);
  expect(await page.evaluate(() => [location.pathname, (globalThis as { edits?: number }).edits])).toEqual([
    '/index.html',
    1,
  ]);
});

test('a frame opens no windows, makes up no keys and leads the page nowhere; its web links wait for the author', async ({
  page,
  studio,
}) => {
  await page.evaluate(async () => {
    (globalThis as { edits?: number }).edits = 1;
    const frame = document.createElement('iframe');
    frame.src = 'vantoro-player://cocos-player/index.html';
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
  });
  const frame = page.frames().find((one) => one !== page.mainFrame())!;
  await frame.evaluate(() => {
    open('https://a.example/');
    open('', 'hv-detached:agent');
  });
  await page.getByRole('button', { name: '允许这部作品访问' }).click();
  await expect.poll(() => studio.opened).toEqual(['https://a.example/']);
  // What these send can't be held back.
  const names = ['RTCPeerConnection', 'WebTransport', 'SharedWorker', 'SpeechRecognition', 'webkitSpeechRecognition'];
  expect(await frame.evaluate((all) => all.filter((name) => name in globalThis), names)).toEqual([]);
  expect(await obeysReloadKey(frame)).toBe(false);

  // A key that it passes on has been pressed in it.
  await page.evaluate(() => addEventListener('message', ({ data }) => (document.title += ` ${data.chord.key}`)));
  await frame.evaluate(() => {
    const passOn = ({ key, code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) =>
      top!.postMessage({ chord: { key, code, ctrlKey, metaKey, shiftKey, altKey } }, '*');
    addEventListener('keydown', passOn);
    passOn(new KeyboardEvent('keydown', { key: 'w', code: 'KeyW', ctrlKey: true }));
  });
  await page.locator('iframe').focus();
  await page.keyboard.press('k');
  await expect(page).toHaveTitle(/创作工具 k$/);

  for (const address of ['about:blank', 'https://b.example/?data', 'http://studio.localhost/index.html?newWindow=1']) {
    await frame.evaluate((target) => void (top!.location.href = target), address);
    // The page has to be asked before it would go.
    await page.waitForTimeout(300);
  }
  await page.evaluate(() => history.back());
  await expect.poll(() => page.context().pages().length).toBe(1);
  expect(await page.evaluate(() => (globalThis as { edits?: number }).edits)).toBe(1);
  expect(studio.opened).toEqual(['https://a.example/']);

  // A page of the studio's own origin could reach the bridge of the page around it.
  const refused = page.waitForEvent('requestfailed');
  await frame.evaluate(() => {
    const nested = document.createElement('iframe');
    nested.src = 'http://studio.localhost/index.html';
    document.body.append(nested);
  });
  expect((await refused).url()).toBe('http://studio.localhost/index.html');
});

test('a panel pops out into a window of its own, which goes with its owner', async ({ page, studio }) => {
  const popOut = page.context().waitForEvent('page');
  await page.evaluate(() => {
    const child = open('', 'hv-detached:settings', 'width=300,height=600,left=40,top=40')!;
    child.document.body.textContent = 'settings';
  });
  const child = await popOut;
  await expect
    .poll(() => child.evaluate(() => [document.body.textContent, document.title, outerWidth]))
    .toEqual(['settings', 'Vantoro.AI Studio', 640]);
  expect(await child.evaluate(() => [typeof vantoroDesktop, open('https://a.example/')])).toEqual(['undefined', null]);
  expect(await obeysReloadKey(child)).toBe(false);
  const ended = once(studio.main, 'exit');
  await page.close({ runBeforeUnload: true });
  expect(await ended).toEqual([0, null]);
});

test('a window asks its page to save before it closes, and the studio ends with it', async ({ page, studio }) => {
  await page.evaluate(() => {
    const { project, perfLog } = vantoroDesktop!;
    project.onFlushBeforeClose(({ timeoutMs }) => perfLog.append('asked', [`${timeoutMs}`]));
  });
  const ended = once(studio.main, 'exit');
  await page.close({ runBeforeUnload: true });
  expect(await ended).toEqual([0, null]);
  expect(readFileSync(join(studio.userData, 'logs/perf/asked.jsonl'), 'utf8')).toBe('6000\n');
});

test('a second launch hands its project over and ends, to the window that has it open', async ({ page, studio }) => {
  const folder = join(studio.folder, 'films/rain');
  mkdirSync(folder, { recursive: true });
  await page.evaluate(() => {
    vantoroDesktop!.mcp.onOpenProject(({ projectRoot }) => (document.title = projectRoot));
  });
  await page.evaluate((root) => vantoroDesktop!.project.watchDir(root), folder);
  await page.evaluate(() => vantoroDesktop!.openNewWindow());
  await studio.waitForPage([page]);
  const second = studio.launch({ args: ['--project', 'films/rain'] });
  expect(await once(second, 'exit')).toEqual([0, null]);
  await expect(page).toHaveTitle(folder);
});

test('two launches at once open one window', async () => {
  const studio = new StudioApp();
  const starting = studio.start();
  const second = studio.launch();
  await starting;
  await expect.poll(() => [studio.main.exitCode, second.exitCode]).toContain(0);
  if (second.exitCode === null) studio.main = second;
  const addresses = () =>
    studio.page
      .context()
      .pages()
      .map((page) => page.url());
  await expect.poll(addresses).toEqual(['http://studio.localhost/index.html']);
  await studio.end();
});

test('the files of an input and of a drop tell their paths', async ({ page, studio }) => {
  const file = join(studio.folder, '雨夜.txt');
  writeFileSync(file, 'x');
  await page.setContent('<input type="file">');
  const client = await page.context().newCDPSession(page);
  const { result } = await client.send('Runtime.evaluate', { expression: 'document.querySelector("input")' });
  await client.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId });
  const path = await page.evaluate(() =>
    vantoroDesktop!.project.getPathForFile(document.querySelector('input')!.files![0]!),
  );
  expect(path).toBe(file);
  const status = (name: string) =>
    page.evaluate(async (url) => (await fetch(url)).status, `vantoro-local://local${name}`);
  expect([await status(encodeURI(file)), await status(`${studio.folder}/choices.json`)]).toEqual([200, 404]);
});

test('no browser is left when the main process is killed', async ({ studio }) => {
  expect(browserProcesses(studio).length).toBeGreaterThan(1);
  studio.main.kill('SIGKILL');
  await expect.poll(() => browserProcesses(studio)).toEqual([]);
});
