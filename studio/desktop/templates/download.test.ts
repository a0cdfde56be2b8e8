import { existsSync } from 'node:fs';
import { readdir, readFile, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { CloudDraftManifest, LocalizeResult, TemplateDownloadProgress } from '../bridge/templateRecords.ts';
import { filesIn, folderWith, putFiles } from '../project/testFolder.ts';
import { storageFetch } from '../backend/objectStorage.ts';
import { TemplateDownloadManager } from './downloadManager.ts';
import { studioWindow, templateStudio } from './testTemplate.ts';

const FILES = { 'a/one.png': 'one', 'b/same.png': 'one', 'two.png': 'second' };
const markerOf = async (root: string): Promise<CloudDraftManifest> =>
  JSON.parse(await readFile(join(root, 'vts-remote.json'), 'utf8'));

test('a download becomes a draft of its own; equal files are fetched once and counted for each path', async () => {
  const { call, publish, storage, window, project, drafts, backend } = await templateStudio();
  const { templateId } = publish(FILES);
  await putFiles(drafts, { '.tmp-7-1700000000000-1/main.json': 'of a download that was killed' });
  const { projectRoot } = await call('download', { templateId, requestId: 'r' });
  expect(await readdir(drafts)).toEqual(['雨夜']);
  expect(await filesIn(projectRoot)).toMatchObject(FILES);
  expect(storage.requests).toHaveLength(2);
  expect(backend.calls[0]!.headers.authorization).toBeUndefined();
  expect(await project.meta.readProjectMeta(projectRoot)).not.toHaveProperty('sourceTemplateID');
  expect(await project.recent.getRecentProjectEntries()).toMatchObject([{ path: projectRoot, title: '雨夜' }]);
  expect(project.open.getOpenedProjectRoot(window.id)).toBe(projectRoot);

  const events = window.sent.map(([, event]) => event as TemplateDownloadProgress);
  expect(events.filter(({ assetState }) => assetState === 'done')).toHaveLength(3);
  expect(events.filter(({ assetPath }) => !assetPath)).toEqual(
    Object.entries({ manifest: [0, 0], assets: [0, 12], committing: [12, 12], done: [12, 12] }).map(
      ([phase, [completedBytes, totalBytes]]) => ({ templateId, requestId: 'r', phase, completedBytes, totalBytes }),
    ),
  );
});

test.each([
  ['wrong-digest', 'SHA-256 或精确大小校验失败'],
  ['expired', '下载模版素材失败（HTTP 403）'],
  ['redirect', '下载模版素材失败（网络请求失败）'],
] as const)('%s stops the other files and leaves nothing behind', async (fault, message) => {
  const { call, publish, storage, drafts } = await templateStudio();
  const { templateId, keys } = publish(FILES);
  storage.setFault('stall', keys['a/one.png']);
  storage.setFault(fault, keys['two.png']);
  await expect(call('download', { templateId })).rejects.toThrow(message);
  expect(await readdir(drafts)).toEqual([]);
});

test('answers that are too long, too slow or no JSON fail with their own words', async () => {
  const { backend, publish, storage, drafts } = await templateStudio();
  const { templateId } = publish({ 'a.png': 'abc' });
  const led = storageFetch({ isPackaged: false }, backend.url);
  const download = (answer: (isManifest: boolean) => Response | false, timeoutMs?: number) =>
    new TemplateDownloadManager({
      getBackendBaseUrl: () => `${backend.url}/`,
      getDraftsDirectory: async () => drafts,
      writeProjectMeta: async () => {},
      touchRecentProject: async () => {},
      fetch: async (url, init) => answer(url.endsWith('/manifest')) || led(url, init),
      timeoutMs,
    }).download(1, { templateId });
  await expect(download(() => new Response('<html>'))).rejects.toThrow('不是合法 JSON');
  await expect(download(() => new Response(' '.repeat(4 * 2 ** 20 + 1)))).rejects.toThrow('响应大小超限');
  await expect(download((isManifest) => !isManifest && new Response('abcd'))).rejects.toThrow('大小超限');
  await expect(download((isManifest) => !isManifest && new Response('ab'))).rejects.toThrow('校验失败');
  storage.setFault('stall');
  await expect(download(() => false, 200)).rejects.toThrow('超时');
  expect(await readdir(drafts)).toEqual([]);
});

test('a window has one transfer at a time, which ends with it; other pages get none', async () => {
  const { call, publish, storage, window, drafts } = await templateStudio();
  const { templateId } = publish(FILES);
  storage.setFault('stall');
  const stalled = call('download', { templateId });
  await expect.poll(() => storage.requests).toHaveLength(2);
  await expect(call('open-online', { templateId })).rejects.toThrow('请勿重复下载');
  await expect(call('download-review', { templateId })).rejects.toThrow('审核模板下载只接受');
  await call('open-online', { templateId }, studioWindow());
  const other = Object.assign(studioWindow(), { address: 'http://studio.localhost/other.html' });
  await expect(call('open-online', { templateId }, other)).rejects.toThrow('仅允许 Studio 主页面');
  await window.destroy();
  await expect(stalled).rejects.toThrow('已取消或超时');
  expect(await readdir(drafts)).toEqual(['雨夜']);
});

test('localizing goes on after bad files and after a crash, and replaces nothing', async () => {
  const { call, publish, storage } = await templateStudio();
  const { templateId, keys } = publish({ ...FILES, 'mine.png': 'theirs' });
  const { projectRoot } = await call('open-online', { templateId });
  const localize = async (onlyPaths?: string[]) =>
    (await call<LocalizeResult>('localize', { projectRoot, onlyPaths })).failures.map(({ path }) => path).toSorted();
  expect([await localize([]), storage.requests]).toEqual([[], []]);

  await putFiles(projectRoot, { 'a/one.png': 'one', 'mine.png': 'my own' });
  storage.setFault('wrong-digest', keys['two.png']);
  expect(await localize()).toEqual(['mine.png', 'two.png']);
  expect(Object.values((await markerOf(projectRoot)).assets).map(({ downloaded }) => downloaded)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect((await readdir(projectRoot)).filter((name) => /png$|part$/.test(name))).toEqual(['mine.png']);
  expect(await filesIn(projectRoot)).toMatchObject({ 'mine.png': 'my own' });

  storage.setFault(null, keys['two.png']);
  await rm(join(projectRoot, 'mine.png'));
  expect(await localize()).toEqual([]);
  expect(await filesIn(projectRoot)).toMatchObject(FILES);
  expect(storage.requests).toHaveLength(4);
});

test('a connection that has gone silent fails its file, although localizing has no time limit', async () => {
  const { call, publish, storage } = await templateStudio();
  const { projectRoot } = await call('open-online', { templateId: publish({ 'a.png': 'abc' }).templateId });
  storage.setFault('stall');
  const wait = setTimeout;
  vi.stubGlobal('setTimeout', (then: () => void, ms: number, ...rest: []) =>
    wait(then, ms === 60_000 ? 50 : ms, ...rest),
  );
  const { failures } = await call<LocalizeResult>('localize', { projectRoot });
  expect(failures).toEqual([{ path: 'a.png', error: '模板下载已取消或超时' }]);
});

test('a hostile draft writes nothing outside its folder', async () => {
  const { call, publish } = await templateStudio();
  const { projectRoot } = await call('open-online', { templateId: publish({ 'a/b/one.png': 'one' }).templateId });
  const outside = await folderWith();
  await symlink(outside, join(projectRoot, 'a'));
  expect((await call<LocalizeResult>('localize', { projectRoot })).failures[0]!.error).toMatch('符号链接');
  expect(await readdir(outside)).toEqual([]);

  const marker = await markerOf(projectRoot);
  const entry = marker.assets['a/b/one.png']!;
  await putFiles(outside, { 'vts-remote.json': JSON.stringify(marker) });
  for (const channel of ['localize', 'refresh-online']) {
    await expect(call(channel, { projectRoot: outside })).rejects.toThrow('越出允许的作品目录');
  }
  for (const [assets, message] of [
    [{ '../x.png': entry }, '禁止目录'],
    [{ 'Official-Extensions.json': entry }, '不允许结构路径'],
    [{ 'x.png': { ...entry, downloadUrl: 'https://example.com/x' } }, '只允许 HTTPS OSS'],
  ] as const) {
    await putFiles(projectRoot, { 'vts-remote.json': JSON.stringify({ ...marker, assets }) });
    await expect(call('localize', { projectRoot })).rejects.toThrow(message);
  }
});

test('a review goes by its ticket; renewing keeps the address of a file that has changed', async () => {
  const { call, publish, backend, project } = await templateStudio();
  const { templateId } = publish(FILES, 'pending_review');
  const asked = await fetch(`${backend.url}/api/template-review/${templateId}/download-ticket`, {
    method: 'POST',
    headers: { authorization: 'Bearer dev-token' },
  });
  const { ticket: ticket64hex } = await asked.json();
  const downloaded = await call('download-review', { templateId, ticket64hex });
  expect(downloaded).toHaveProperty('snapshot.main.meta.title', '雨夜');
  expect(await project.meta.readProjectMeta(downloaded.projectRoot)).toHaveProperty('sourceTemplateID', templateId);

  const { projectRoot } = await call('open-online-review', { templateId, ticket64hex });
  expect(existsSync(join(projectRoot, 'two.png'))).toBe(false);
  const marker = await markerOf(projectRoot);
  for (const asset of Object.values(marker.assets)) asset.downloadUrl += '&old';
  marker.assets['two.png']!.size++;
  await putFiles(projectRoot, { 'vts-remote.json': JSON.stringify({ ...marker, signedAt: 1 }) });
  await expect(call('refresh-online', { projectRoot, ticket64hex: '' })).rejects.toThrow('需要 ticket');
  const renewed: CloudDraftManifest = JSON.parse(await call<string>('refresh-online', { projectRoot, ticket64hex }));
  expect(Object.values(renewed.assets).map(({ downloadUrl }) => downloadUrl.endsWith('&old'))).toEqual([
    false,
    false,
    true,
  ]);
  expect(renewed.signedAt).toBeGreaterThan(1);
  expect(await markerOf(projectRoot)).toEqual(renewed);
});
