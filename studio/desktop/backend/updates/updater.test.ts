/*
 * Drives the Updater through checking, downloading, installing and announcing, with real HTTP
 * requests to a local backend and real files in a temporary folder. That backend plays both
 * sources: its /dev path serves as the public storage and its /api path as the fallback. Tests
 * publish a list or set a fault, call the updater, then compare its status or the statuses it
 * broadcast. Downloads and installs go on after their calls return, so tests wait for the result
 * before they check it.
 */
import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type DevBackend, startDevBackend } from '../../../../tools/dev-backend/server.ts';
import type { UpdateStatus } from '../../bridge/records.ts';
import { fakeRuntime } from '../../runtime/fakeRuntime.ts';
import { Updater } from './updater.ts';
import { compareReleaseVersions, compareVersions } from './versions.ts';

const INSTALLER = 'installer '.repeat(20_000);
/**
 * Upper case on purpose: the computed checksum is lower case, so this passes only if the
 * comparison ignores case.
 */
const SHA256 = createHash('sha256').update(INSTALLER).digest('hex').toUpperCase();
/**
 * The slash at the start of storedName must be dropped for the address to match the
 * /dev/v/1.5.0.exe route.
 */
const item = { platform: 'win', channel: 'stable', version: '1.5.0', storedName: '/v/1.5.0.exe', sha256: SHA256 };

let folder: string;
let backend: DevBackend;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'updater-'));
  backend = await startDevBackend();
  backend.answer('GET /dev/v/1.5.0.exe', () => ({ body: INSTALLER }));
  // Vitest runs the returned function after each test. The backend is closed before its test's
  // folder is removed.
  return async () => {
    await backend.close();
    await rm(folder, { recursive: true });
  };
});

/**
 * Replaces the whole list, so a later call in the same test withdraws what was published before.
 */
const publish = (...items: object[]) =>
  backend.answer('GET /dev/installers/manifest.json', () => ({ body: { items } }));

/**
 * Builds an updater on the test's shared folder. Calling it again acts as a restart, possibly of
 * another version, that finds the files left by the one before.
 */
function open(version = '1.4.0') {
  const runtime = fakeRuntime({ version, userDataFolder: folder });
  const told: UpdateStatus[] = [];
  // A flush that resolves to true means that everything is saved and the install may go on.
  const flush = { flushAllWindows: vi.fn<() => Promise<boolean>>(async () => true), markAllowQuit: () => {} };
  const broadcast = vi.fn<(channel: string, payload?: unknown) => void>((channel, status) => {
    if (channel === 'update:status') told.push(status as UpdateStatus);
  });
  const updater = new Updater({
    runtime,
    windows: { allWindows: new Set(), broadcast },
    flush,
    token: async () => 'dev-token',
    apiBase: backend.url,
    ossBase: `${backend.url}/dev`,
    downloadFolder: folder,
  });
  // A failed download also ends the wait, so each test has to check which of the two phases was
  // reached.
  const settled = () => vi.waitFor(() => expect(updater.status.phase).toMatch(/^(downloaded|error)$/));
  return { runtime, updater, flush, broadcast, told, settled };
}

test('versions: numbers first, a release after its pre-releases, anything else oldest', () => {
  const order = ['next', '0.9.10', '1.0.0-beta.10', '1.0.0-beta.2', '1.0.0', '1.10.0'];
  for (const [index, version] of order.entries()) {
    // The list runs from oldest to newest, so the expected sign follows from the positions. For
    // "0.9.10" at position 1 it is 1, 0, then -1 four times.
    expect(order.map((other) => compareVersions(version, other))).toEqual(order.map((_, at) => Math.sign(index - at)));
  }
  // Only the release comparison accepts a space and a "v" in front. To the strict one, "v1.2.0" is
  // no version and so older than 0.0.1.
  expect([compareReleaseVersions(' v1.2.0', '1.2.0'), compareVersions('v1.2.0', '0.0.1')]).toEqual([0, -1]);
});

test('the newest enabled release of this system is offered; the backend only stands in for a missing list', async () => {
  const { updater } = open();
  const other = { ...item, version: '3.0.0' };
  // Each 3.0.0 entry fails one filter: withdrawn, wrong system or wrong channel. The null entry
  // must not break the check. Of the two left, 1.6.0-beta.1 beats 1.5.0 and keeps its "v" in the
  // status.
  publish({ ...other, enabled: false }, { ...other, platform: 'mac' }, { ...other, channel: 'beta' }, null!, item, {
    ...item,
    version: 'v1.6.0-beta.1',
  });
  expect(await updater.checkLatestUpdate()).toEqual({ phase: 'available', version: 'v1.6.0-beta.1' });
  // The same version as the running one is no update, and the earlier offer is gone, so a download
  // can't start.
  publish({ ...item, version: '1.4.0' });
  expect(await updater.checkLatestUpdate()).toEqual({ phase: 'not-available' });
  expect(updater.startDownload()).toEqual({ started: false, error: '没有可用更新，请先检查更新' });

  // The list can no longer be read as JSON, which is what sends the check to the backend.
  backend.setFault('html', '/dev/installers');
  backend.answer('GET /api/app/update/latest', ({ query, headers }) => {
    expect([query.currentVersion, headers.authorization]).toEqual(['1.4.0', 'Bearer dev-token']);
    return { body: { success: true, hasUpdate: true, item: { version: '2.0.0', downloadUrl: 'https://a.example/b' } } };
  });
  expect(await updater.checkLatestUpdate()).toEqual({ phase: 'available', version: '2.0.0' });
  backend.answer('GET /api/app/update/latest', () => ({ body: { success: false, message: '客户端已停用' } }));
  expect(await updater.checkLatestUpdate()).toEqual({ phase: 'error', message: '客户端已停用' });
  backend.setFault('503', '/api/app');
  expect(await updater.checkLatestUpdate()).toEqual({ phase: 'error', message: 'HTTP 503' });
});

test('an update is fetched once, survives further checks and is installed after everything is saved', async () => {
  const { runtime, updater, flush, broadcast, told, settled } = open();
  publish(item);
  await updater.checkLatestUpdate();
  // The second call joins the running download. Both report a start, but the installer is
  // requested once.
  expect([updater.startDownload(), updater.startDownload()]).toEqual([{ started: true }, { started: true }]);
  // A check during the download must not reset the status to "available".
  expect(await updater.checkLatestUpdate()).toMatchObject({ phase: 'downloading', version: '1.5.0' });
  await settled();
  expect(backend.calls.filter(({ path }) => path === '/dev/v/1.5.0.exe')).toHaveLength(1);
  expect(told.at(-1)).toEqual({ phase: 'downloaded', version: '1.5.0', percent: 100 });
  expect(await updater.checkLatestUpdate()).toEqual(told.at(-1));

  // One window couldn't save. The call still returns true, because saving goes on after it
  // returns; the failure is broadcast and the app stays open.
  flush.flushAllWindows.mockResolvedValueOnce(false);
  expect(updater.quitAndInstall()).toBe(true);
  await vi.waitFor(() => expect(broadcast).toHaveBeenLastCalledWith('project:flush-timeout'));
  expect([runtime.asked, runtime.hasQuit]).toEqual([[], false]);

  // The app may quit only once the installer has opened. A refusal shows an error but keeps the
  // downloaded file, so the next attempt succeeds without another download.
  const openFile = vi.spyOn(runtime.system, 'openFile').mockRejectedValueOnce(new Error('没有权限'));
  updater.quitAndInstall();
  await vi.waitFor(() => expect(told.at(-1)).toEqual({ phase: 'error', message: '无法打开安装包：没有权限' }));
  expect(runtime.hasQuit).toBe(false);
  updater.quitAndInstall();
  await vi.waitFor(() => expect(runtime.hasQuit).toBe(true));
  const file = join(folder, 'Vantoro.AI-Studio-1.5.0-setup.exe');
  expect(openFile).toHaveBeenLastCalledWith(file);
  expect(await readFile(file, 'utf8')).toBe(INSTALLER);
});

test.each([
  ['a damaged installer', { sha256: 'abc' }, '安装包校验失败，请重新下载'],
  ['an installer that nothing vouches for', { sha256: undefined }, '安装包校验失败，请重新下载'],
  ['a missing installer', { storedName: 'gone.exe' }, '下载失败：HTTP 404'],
])('%s is never run', async (_, change, message) => {
  // The first two files arrive but are refused: one has the wrong checksum, the other has none and
  // came over plain HTTP. The third fails with 404 before a file is created.
  const { updater, settled } = open();
  publish({ ...item, ...change });
  await updater.checkLatestUpdate();
  updater.startDownload();
  await settled();
  expect(updater.status).toEqual({ phase: 'error', version: '1.5.0', message });
  expect(updater.quitAndInstall()).toBe(false);
  // An empty folder shows that a refused installer is deleted, not just left unused.
  expect(await readdir(folder)).toEqual([]);
});

test('an offer whose version is a path, or whose address is not on the web, is refused', async () => {
  const { updater } = open();
  backend.setFault('html', '/dev/installers');
  const sound = { version: '2.0.0', downloadUrl: `${backend.url}/dev/v/1.5.0.exe`, sha256: SHA256 };
  // Each offer spoils one field of a sound one. The version would become part of a file name, and
  // the address would be fetched and its content run.
  for (const found of [
    { ...sound, version: '../../2.0.0' },
    { ...sound, downloadUrl: 'data:,installer' },
  ]) {
    backend.answer('GET /api/app/update/latest', () => ({ body: { success: true, hasUpdate: true, item: found } }));
    expect(await updater.checkLatestUpdate()).toEqual({ phase: 'error', message: '更新信息不合法' });
    expect(updater.startDownload().started).toBe(false);
  }
});

test('what is new is told once after an update, never at the first start or after going back', async () => {
  // Each call is a new start on the same folder, so the order of the calls below matters: each
  // compares with the version that the one before recorded.
  const start = (version: string) => open(version).updater.checkUpdateNotice();
  // Withdrawn, yet its notes must still be found for those who already run it.
  publish({ ...item, version: '1.1.0', releaseNotes: '**新**', enabled: false });
  expect(await start('1.0.0')).toEqual({ shouldShow: false });
  expect(await start('1.1.0')).toEqual({ shouldShow: true, version: '1.1.0', releaseNotes: '**新**' });
  expect(await start('1.1.0')).toEqual({ shouldShow: false });
  // Going back is silent but is recorded, so 1.2.0 is next compared with 1.0.0. The list has no
  // entry for 1.2.0, and its notes come from the backend.
  expect(await start('1.0.0')).toEqual({ shouldShow: false });
  backend.answer('GET /api/app/update/notes', () => ({ body: { releaseNotes: '来自后端' } }));
  expect(await start('1.2.0')).toMatchObject({ releaseNotes: '来自后端' });
  // A damaged state file counts as a first start, so nothing is announced although 1.3.0 is newer.
  await writeFile(join(folder, 'update-notice-state.json'), '{');
  expect(await start('1.3.0')).toEqual({ shouldShow: false });
});
