import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { startDevBackend } from '../../../tools/dev-backend/server.ts';
import { folderWith } from '../project/testFolder.ts';
import { checkAndroidBaseTemplateStatus, ensureAndroidBaseTemplate } from './android/base.ts';
import { fetchManifest } from './baseDownload.ts';
import { resolveDesktopBasePath } from './desktop/host.ts';

const sha256Of = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex').toUpperCase();

/** An installed studio that came without hosts, and a storage with one file. */
async function storageWith(file: Buffer) {
  const backend = await startDevBackend();
  onTestFinished(() => backend.close());
  const folder = await folderWith();
  const app = { isPackaged: true, resourcesFolder: join(folder, 'resources'), userDataFolder: folder };
  const job = new AbortController();
  const request = { storage: `${backend.url}/dev`, signal: job.signal, onProgress: () => {} };
  const list = (item: object) =>
    backend.answer('GET /dev/player-host/manifest.json', () => ({
      body: { items: [{ size: file.length, sha256: sha256Of(file), ...item }] },
    }));
  backend.answer('GET /dev/player-host/file', () => ({ body: file }));
  const downloads = () => backend.calls.filter(({ path }) => path.endsWith('/file')).length;
  return { backend, app, job, request, list, downloads };
}

test('a host is fetched again only when it has changed, and the old one stays until then', async () => {
  const manifest = strToU8(JSON.stringify({ version: '1.2.0', sourceHash: 'a' }));
  const archive = Buffer.from(zipSync({ 'host-manifest.json': manifest, 'Vantoro Game.exe': strToU8('MZ') }));
  const { backend, app, job, request, list, downloads } = await storageWith(archive);
  const resolve = () => resolveDesktopBasePath(app, 'win32', request);
  const item = { platform: 'win', fileName: 'file', version: '1.2.0' };
  await expect(resolve()).rejects.toThrow('HTTP 404');
  list(item);
  const host = await resolve();
  list({ ...item, version: '1.1.0' });
  await resolve();
  expect(downloads()).toBe(1);

  for (const [wrong, reason] of [
    [{ sha256: '00' }, 'SHA-256 不匹配'],
    [{ size: 1 }, '文件大小不符'],
    [{ sha256: undefined }, '缺少 SHA-256'],
  ] as const) {
    list({ ...item, sourceHash: 'b', ...wrong });
    await expect(resolve()).rejects.toThrow(reason);
  }
  backend.setFault('503', '/dev/');
  expect(await resolve()).toBe(host);

  backend.setFault(null, '/dev/');
  backend.setFault('silence', '/dev/player-host/file');
  const stalled = resolve();
  await expect.poll(downloads).toBe(5);
  job.abort();
  await expect(stalled).rejects.toThrow('abort');
  expect(await readdir(join(host, '..'))).toEqual(['win']);
  expect(await readFile(join(host, 'Vantoro Game.exe'), 'utf8')).toBe('MZ');
});

test('the Android base is fetched once, also from the older listing', async () => {
  const { app, request, list, downloads } = await storageWith(Buffer.from('base'));
  const item = { id: 'android-1', storedName: 'player-host/file' };
  list({ ...item, enabled: false });
  await expect(ensureAndroidBaseTemplate(app, request)).rejects.toThrow('云端尚未登记');
  list(item);
  await Promise.all([ensureAndroidBaseTemplate(app, request), ensureAndroidBaseTemplate(app, request)]);
  expect(downloads()).toBe(1);
  expect(await checkAndroidBaseTemplateStatus(app)).toMatchObject({ available: true, sizeBytes: 4 });
  expect(await checkAndroidBaseTemplateStatus(app, 'diagnostic')).toEqual({ available: false });
});

test('a storage that never answers is given up, also after a garbage collection', async () => {
  const { backend, request } = await storageWith(Buffer.of());
  backend.setFault('silence', '/dev/');
  setFlagsFromString('--expose-gc');
  setImmediate(() => runInNewContext('gc()'));
  await expect(fetchManifest(request, 'player-host/manifest.json', 500)).rejects.toThrow('响应超时');
});
