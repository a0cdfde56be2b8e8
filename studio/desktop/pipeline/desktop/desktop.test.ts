import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, copyFile, readdir, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { request } from 'undici';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopPackagingConfig, PackagingProgressEvent } from '../../bridge/records.ts';
import { filesIn, folderWith, putFiles } from '../../project/testFolder.ts';
import { findOnSearchPath } from '../installation.ts';
import { executeDesktopPackaging, prepareDesktopPackaging } from './run.ts';

const resourcesFolder = fileURLToPath(new URL('../../../resources', import.meta.url));

const hasTools = ['go', 'makensis'].every((name) => findOnSearchPath(name));
beforeEach(({ skip }) => skip(!hasTools, 'needs Go and NSIS'));

async function packaging() {
  const data = ['bundle.json', 'index.json', 'loading-screen.json', 'index.html', 'nginx.conf', 'app-config.json'];
  const root = await folderWith({
    'main.json': '{"meta":{"bundleId":"rain"}}',
    ...Object.fromEntries(data.map((name) => [`build/dist/${name}`, '{}'])),
    'build/dist/boot-splash.json': '{"mode": "none"}',
    'build/desktop/Last/Last.exe': 'last',
    'build/desktop/Last/host-manifest.json': '{}',
    'player/index.html': '<title></title><div id="vantoro-boot-splash">',
  });
  vi.stubEnv('VTS_PLAYER_DIST_DIR', join(root, 'player'));
  const app = { isPackaged: false, resourcesFolder, userDataFolder: root };
  const run = (changes: Partial<DesktopPackagingConfig>, cancelAt = Infinity) => {
    const job = new AbortController();
    const names = { title: 'Last', appName: 'Rain', packageName: '..', versionName: '1.0', versionCode: 1 };
    const config = { platform: 'win32' as const, ...names, makeInstaller: false, ...changes };
    const notify = ({ percent }: PackagingProgressEvent) => percent >= cancelAt && job.abort();
    return executeDesktopPackaging(app, root, join(root, 'build/dist'), config, notify, job.signal);
  };
  return { root, app, output: join(root, 'build/desktop'), run };
}

test('no name leads out of the output folder or into the installer script', async () => {
  const { output, run } = await packaging();
  expect(await run({ title: '..' })).toMatchObject({ outputDir: join(output, 'Vantoro Game') });
  const files = await filesIn(join(output, 'Vantoro Game/resources'));
  expect(files['player/index.html']).toContain('style="display:none"');
  expect(Object.keys(files).filter((path) => path.startsWith('game-dist'))).toEqual(
    ['boot-splash', 'bundle', 'index', 'loading-screen'].map((name) => `game-dist/${name}.json`),
  );

  expect(await run({ title: 'Con' })).toMatchObject({ outputDir: join(output, 'Con_') });
  expect(await run({ title: '雨'.repeat(200) })).toMatchObject({ success: true });

  await run({ title: '$100 ${Heist}', versionName: '../1"\n!error x', makeInstaller: true });
  expect(await readdir(output)).toEqual(['$100 ${Heist}', '$100 ${Heist}-.._1__!error x-setup.exe', 'Last']);
});

test('that no installer can be made, or perhaps none, is told before anything is converted', async () => {
  const { root, app } = await packaging();
  vi.stubEnv('PATH', '');
  await putFiles(root, { 'assets/film.mp4': '' });
  await truncate(join(root, 'assets/film.mp4'), 2 ** 31);
  const said: string[] = [];
  const names = { title: 'Last', appName: 'Rain', packageName: 'a.b', versionName: '1.0', versionCode: 1 };
  const mediaPaths = ['assets/film.mp4', 'assets/lost.mp4'];
  const config = { platform: 'win32', ...names, makeInstaller: true, mediaPaths } as const;
  const notify = ({ log }: PackagingProgressEvent) => void said.push(log?.text ?? '');
  await prepareDesktopPackaging(app, root, config, notify, new AbortController().signal);
  expect(said.slice(-2)).toEqual([
    expect.stringContaining('未找到 NSIS 工具链'),
    expect.stringContaining('素材共 2048 MB'),
  ]);
});

test('without its installer an application says why, and the last installer does not pass for the new one', async () => {
  const { output, run } = await packaging();
  await putFiles(output, { 'Last-1.0-setup.exe': 'last' });
  vi.stubEnv('PATH', '');
  expect(await run({ makeInstaller: true })).toMatchObject({
    success: true,
    installerPath: null,
    installerProblem: expect.stringContaining('未找到 NSIS 工具链'),
  });
  expect(await filesIn(output)).toMatchObject({ 'Last-1.0-setup-old.exe': 'last' });
  expect(await readdir(output)).not.toContain('Last-1.0-setup.exe');
});

test('a cancelled or failed run leaves the last application as it was', async () => {
  const { root, output, run } = await packaging();
  for (const percent of [15, 45, 88, 92]) {
    expect(await run({ makeInstaller: true }, percent)).toMatchObject({ cancelled: true });
  }
  const signing = { pkcs12Path: join(root, 'player/index.html'), password: '' };
  expect(await run({ signing })).toMatchObject({ success: false });
  expect(await readdir(output)).toEqual(['Last']);
  expect(await filesIn(output)).toMatchObject({ 'Last/Last.exe': 'last' });
});

test.runIf(process.platform === 'linux')('the host serves its own work only, until its page goes', async () => {
  const tools = await folderWith({ chromium: '#!/bin/sh\n' });
  await chmod(join(tools, 'chromium'), 0o755);
  execFileSync('go', ['build', '-buildvcs=false', '-o', join(tools, 'host')], {
    cwd: join(resourcesFolder, 'sources/launcher'),
    env: { ...process.env, CGO_ENABLED: '0', GOCACHE: join(resourcesFolder, '../../.cache/go') },
  });
  const start = async (bundleId: string) => {
    const folder = await folderWith({
      'resources/game-host.json': '{}',
      'resources/player/index.html': '<head></head>',
      'resources/game-dist/bundle.json': JSON.stringify({ main: { meta: { bundleId } } }),
      'resources/game-dist/assets/a.mp4': '0123456789',
      'resources/game-dist/notes.txt': 'private',
    });
    await copyFile(join(tools, 'host'), join(folder, 'host'));
    const host = spawn(join(folder, 'host'), { env: { PATH: tools, HOME: tools } });
    onTestFinished(() => void host.kill());
    return { host, address: String(await once(host.stdout, 'data')).trim() };
  };
  const [rain, snow] = [await start(`rain ${tools}`), await start(`snow ${tools}`)];
  expect([rain.address, snow.address]).toEqual(Array(2).fill(expect.stringMatching(/^http:\/\/127\..*:18760\/$/)));

  const ask = async (path: string, headers = {}) => {
    const { statusCode, body } = await request(rain.address + path, { headers });
    return [statusCode, await body.text()];
  };
  expect(await ask('assets/a.mp4', { range: 'bytes=2-4' })).toEqual([206, '234']);
  expect(await ask('')).toEqual([200, expect.stringContaining('/__vantoro/session')]);
  for (const path of ['notes.txt', 'assets/..%2f..%2fgame-host.json']) expect((await ask(path))[0]).toBe(404);
  for (const headers of [{ host: 'evil.example' }, { origin: 'http://evil.example' }]) {
    expect((await ask('bundle.json', headers))[0]).toBe(403);
  }

  const page = await fetch(`${rain.address}__vantoro/session`);
  await page.body?.cancel();
  // A newer version, from another folder, finds the saves of the one that was just closed.
  const [newer, ended] = await Promise.all([start(`rain ${tools}`), once(rain.host, 'exit')]);
  expect([newer.address, ended]).toEqual([rain.address, [0, null]]);
});
