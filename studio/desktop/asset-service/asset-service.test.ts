import { readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { createHash, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { DEV_ASSET_KEY, startDevBackend } from '../../../tools/dev-backend/server.ts';
import { AnsweredAddresses } from '../answeredAddresses.ts';
import { storageAddresses } from '../backend/objectStorage.ts';
import type { CanvasAssetKey, CloudDownloadRequest, CloudDownloadResult } from '../bridge/records.ts';
import { createProjectServices } from '../project/services.ts';
import { filesIn, folderWith, putFiles } from '../project/testFolder.ts';
import { fakeRuntime, FakeWindow } from '../runtime/fakeRuntime.ts';
import { registerAssetServiceHandlers } from './index.ts';

const INDEX = '.HV/cloud-download-index.json';

async function start({ hasSecrets = true } = {}) {
  const backend = await startDevBackend();
  onTestFinished(() => backend.close());
  const folder = await folderWith({ 'work/.HV/project.json': '{}', 'outside/素材.png': 'cat' });
  const runtime = fakeRuntime({ userDataFolder: join(folder, 'user'), hasSecrets });
  registerAssetServiceHandlers(
    runtime,
    createProjectServices(runtime).guard,
    new AnsweredAddresses(),
    storageAddresses(runtime.app, backend.url),
  );
  const window = new FakeWindow();
  const call = (name: string, input?: unknown) => runtime.call(window, `canvasAssetKeys:${name}`, input);
  const binding = { name: ' 主号 ', baseUrl: `${backend.url}/dev/assets/`, key: DEV_ASSET_KEY };
  const { id } = (await call('add', binding)) as CanvasAssetKey;

  // A file's content is its name on the service.
  backend.answer('GET /dev/assets/file/*', ({ path }) => {
    const name = path.split('/').at(-1)!;
    backend.storage.objects.set(name, Buffer.from(name));
    return { status: 302, headers: { location: backend.storage.sign('GET', name) }, body: '' };
  });
  const root = join(folder, 'work');
  const download = (name: string, more?: Partial<CloudDownloadRequest>) => {
    const request = { keyId: id, path: `/file/${name}`, projectRoot: root, destDirRelative: 'assets/a', ext: '.PNG' };
    return call('download', { ...request, baseName: name, ...more }) as Promise<CloudDownloadResult>;
  };
  const keyFile = join(folder, 'user/canvas-asset-keys.json');
  return { backend, folder, runtime, window, call, binding, id, root, download, keyFile };
}

test('keys: the secret stays in the main process, and changes that overlap lose nothing', async () => {
  const { runtime, call, binding, id, keyFile } = await start();
  const ask = (path = '/api/v1/canvases?limit=1') => call('request', { id, path });
  const answers = await Promise.all([ask(), ask(), ...Array.from({ length: 9 }, () => call('add', binding))]);
  expect(answers.slice(0, 2)).toMatchObject([{ status: 200 }, { status: 200 }]);
  await expect(call('add', binding)).rejects.toThrow('最多绑定 10 把秘钥');
  const listed = (await call('list')) as CanvasAssetKey[];
  expect([listed.length, listed[0]]).toMatchObject([10, { name: '主号', lastUsedAt: expect.any(Number) }]);
  expect(JSON.stringify(listed) + (await readFile(keyFile, 'utf8'))).not.toContain(DEV_ASSET_KEY);
  expect((await stat(keyFile)).mode & 0o077).toBe(0);

  await call('change', { id, key: ' revoked ' });
  await call('copy', id);
  expect([runtime.clipboard, await ask()]).toMatchObject(['revoked', { status: 403 }]);
  await expect(ask('/../api/auth/me')).rejects.toThrow('请求路径不合法');
  await expect(call('update', { id, baseUrl: 'http://example.com' })).rejects.toThrow('必须是 https');
  await expect(call('update', { id, baseUrl: ' / ' })).rejects.toThrow('请填写画布服务地址');
  await call('change', { id, key: 'with\nbreak' });
  await expect(ask()).rejects.toThrow('无法连接素材服务');
  await call('remove', id);
  await expect(ask()).rejects.toThrow('秘钥不存在');
});

test('keys: a damaged file is kept beside the next one', async () => {
  const { folder, call, binding, keyFile } = await start({ hasSecrets: false });
  await writeFile(keyFile, '[{"id":"half');
  await call('add', binding);
  expect(Object.values(await filesIn(join(folder, 'user')))).toContain('[{"id":"half');
});

test('keys: one stored without a key service is encrypted once there is one, and no prefix is a whole secret', async () => {
  const { call, id, keyFile } = await start();
  const [entry] = (await call('list')) as CanvasAssetKey[];
  await writeFile(keyFile, JSON.stringify([{ ...entry, keyPlain: 'short-secret' }]));
  expect(await call('update', { id, name: '副号' })).toMatchObject({ keyPrefix: 'short-' });
  expect(await readFile(keyFile, 'utf8')).not.toContain('short-secret');
});

test('a file arrives whole behind further redirects, large or compressed; one that is cut off does not', async () => {
  const { backend, root, download } = await start();
  const film = randomBytes(1_300_000);
  const answers = {
    large: { body: film },
    compressed: { body: gzipSync(film), headers: { 'content-encoding': 'gzip' } },
    cut: { body: film, headers: { 'content-length': '2000000', connection: 'close' } },
  };
  for (const [name, answer] of Object.entries(answers)) {
    backend.answer(`GET /dev/assets/file/${name}`, () => ({ status: 302, headers: { location: `/dev/a/${name}` } }));
    backend.answer(`GET /dev/a/${name}`, () => ({ status: 307, headers: { location: `../b/${name}` } }));
    backend.answer(`GET /dev/b/${name}`, () => answer);
  }
  for (const name of ['large', 'compressed']) {
    expect(film.equals(await readFile((await download(name)).absolutePath))).toBe(true);
  }
  await expect(download('cut')).rejects.toThrow('无法连接素材服务');
  expect(await readdir(join(root, 'assets/a'))).toEqual(['compressed.png', 'large.png']);
  expect(backend.calls.at(-1)?.headers.authorization).toBeUndefined();
});

test('an asset arrives once, under a free name, and keeps the name that scenes may link', async () => {
  const { backend, root, download } = await start();
  const twice = await Promise.all([download('cat'), download('cat', { baseName: 'other' })]);
  expect(twice).toMatchObject([
    { relativePath: 'assets/a/cat.png' },
    { relativePath: 'assets/a/cat.png', skipped: true },
  ]);
  expect(backend.storage.requests).toEqual(['GET cat']);
  await download('lion', { baseName: '.c/a:t...' });
  await download('owl', { baseName: '' });
  await download('owl');
  await writeFile(join(root, 'assets/a/cat.png'), 'CAT');
  await download('cat');
  // As after a kill before the index was saved.
  await rm(join(root, INDEX));
  await download('owl');
  expect(await filesIn(join(root, 'assets/a'))).toEqual({
    'cat.png': 'CAT',
    'cat-1.png': 'lion',
    'cat-2.png': 'cat',
    'owl.png': 'owl',
    '素材.png': 'owl',
  });
});

test('assets of two services are two, though both number them alike', async () => {
  const { backend, call, binding, root, download } = await start();
  const { id: other } = (await call('add', { ...binding, baseUrl: `${backend.url}/dev/other/` })) as CanvasAssetKey;
  backend.answer('GET /dev/other/file/12', () => ({ status: 302, headers: { location: '/dev/other/12' } }));
  backend.answer('GET /dev/other/12', () => ({ body: 'a film' }));
  await download('12');
  expect((await download('12', { keyId: other, baseName: 'film' })).skipped).toBeUndefined();
  expect(await filesIn(join(root, 'assets/a'))).toEqual({ '12.png': '12', 'film.png': 'a film' });
  // An earlier studio didn't note the service: there was one.
  const [entry] = Object.values(JSON.parse(await readFile(join(root, INDEX), 'utf8')) as object);
  await writeFile(join(root, INDEX), JSON.stringify({ 'v3:path:/file/12': entry }));
  expect((await download('12')).skipped).toBe(true);
});

test('downloads beyond the number at once wait their turn, and can be cancelled there', async () => {
  const { backend, call, download } = await start();
  backend.storage.setFault('stall', 'tiger');
  const outcomes = ['tiger', 'cat', 'lion', 'owl'].map((name) =>
    download(name, { requestId: name, atOnce: 1 }).then(() => 'done', String),
  );
  await expect.poll(() => backend.storage.requests).toEqual(['GET tiger']);
  await call('abortDownload', 'cat');
  expect(await outcomes[1]).toContain('已取消');
  await call('abortDownload', 'tiger');
  expect(await Promise.all(outcomes.slice(2))).toEqual(['done', 'done']);
  expect(backend.storage.requests).toEqual(['GET tiger', 'GET lion', 'GET owl']);
});

test('neither a destination nor an entry of the index leads out of the project', async () => {
  const { folder, root, download } = await start();
  await symlink(join(folder, 'outside'), join(root, 'link'));
  const entry = { size: 3, sha256: createHash('sha256').update('cat').digest('hex') };
  const index = {
    'v3:a': { ...entry, relPath: '../outside/素材.png' },
    'v3:b': { ...entry, relPath: 'link/素材.png' },
  };
  await putFiles(root, { [INDEX]: JSON.stringify({ ...index, 'v3:c': null }) });
  for (const ossKey of ['a', 'b']) expect((await download('cat', { ossKey })).skipped).toBeUndefined();
  for (const destDirRelative of ['../outside', `${root}-old`, 'link', '.HV']) {
    await expect(download('cat', { destDirRelative })).rejects.toThrow(/落盘目录|越出/);
  }
  await expect(download('cat', { projectRoot: join(folder, 'outside') })).rejects.toThrow('越出');
  expect(await filesIn(join(folder, 'outside'))).toEqual({ '素材.png': 'cat' });
});

test('a download that is refused or cancelled says why, and leaves no file', async () => {
  const { backend, window, call, root, download } = await start();
  backend.storage.setFault('expired');
  await expect(download('cat')).rejects.toThrow('下载失败（403）');
  await expect(download('cat', { path: '/api/v1/library/assets/none/download' })).rejects.toThrow('素材不存在');
  backend.setFault('html', '/dev/assets/api');
  await expect(download('cat', { path: '/api/v1/x' })).rejects.toThrow('取下载地址失败（200）');

  backend.storage.setFault('stall');
  const stalled = download('tiger', { requestId: 'r' });
  await expect.poll(() => window.sent.at(-1)?.[1]).toMatchObject({ phase: 'downloading', percent: 60 });
  expect(await filesIn(root)).toEqual({});
  await call('abortDownload', 'r');
  await expect(stalled).rejects.toThrow('已取消');
  expect(window.sent.at(-1)?.[1]).toMatchObject({ phase: 'cancelled' });
  expect(await readdir(join(root, '.HV/downloading'))).toEqual([]);
});
