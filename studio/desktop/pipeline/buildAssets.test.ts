import { readdir, rm, stat, symlink, truncate } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderWith, putFiles } from '../project/testFolder.ts';
import { FakeWindow } from '../runtime/fakeRuntime.ts';
import { type BuildAssetsNeeds, exportBuildDistAssets } from './buildAssets.ts';
import { cancelActiveExport } from './buildCancellation.ts';
import { prepareBuildMedia } from './prepareBuildMedia.ts';

async function workWith(files: Record<string, string>) {
  const root = await folderWith(files);
  const window = new FakeWindow();
  const log = vi.fn<BuildAssetsNeeds['log']>();
  const run = (paths: string[], more: Partial<BuildAssetsNeeds> = {}, options = {}) => {
    const needs = { log, prepare: prepareBuildMedia, acquirePackagingJob: vi.fn<never>(), ...more };
    return exportBuildDistAssets(root, paths, options, window, needs);
  };
  const details = () => window.sent.splice(0).map(([, progress]) => (progress as { detail: string }).detail);
  return { root, assets: join(root, 'build/dist/assets'), run, details };
}

test('equal files are stored once, shared with the source, and made again only when they are damaged', async () => {
  const { root, assets, run, details } = await workWith({ 'a.svg': 'same', 'art/b.svg': 'same', 'c.PAG': 'other' });
  await symlink('art/b.svg', join(root, 'b.svg'));
  const first = await run(['b.svg', 'a.svg', 'c.PAG']);
  expect(first).toMatchObject({ failures: [], cancelled: false });
  const names = first.entries.map(({ fileName }) => fileName);
  expect(names).toEqual([names[0], names[0], expect.stringMatching(/^[0-9a-f]{64}\.pag$/)]);
  expect((await stat(join(assets, names[0]!))).ino).toBe((await stat(join(root, 'b.svg'))).ino);

  details();
  const unused = `${'a'.repeat(64)}.png`;
  await putFiles(assets, {
    '.tmp-1-1700000000000-1': '',
    [unused]: '',
    'PlayPage-CBnCARN.js': 'script',
    '../app-config.json': 'key',
  });
  expect(await run(['c.PAG'])).toEqual({ ...first, entries: [first.entries[2]] });
  expect(details()).toEqual(['[缓存复用] 增量构建保持最新: c.PAG']);
  expect(new Set(await readdir(assets))).toEqual(new Set([names[2], 'PlayPage-CBnCARN.js']));
  expect(await readdir(join(assets, '..'))).toEqual(['.build-manifest.json', 'assets']);

  await rm(join(assets, names[2]!));
  await putFiles(assets, { [names[2]!]: 'x' });
  await truncate(join(assets, names[2]!), 2);
  expect(await run(['c.PAG'])).toEqual({ ...first, entries: [first.entries[2]] });
  expect((await stat(join(assets, names[2]!))).size).toBe(5);
});

test('one bad film spoils no other file, and nothing is cleaned away', async () => {
  const { assets, run } = await workWith({ 'a.svg': 'a', 'bad.mov': 'none', 'build/dist/assets/old.png': 'old' });
  expect(await run(['bad.mov', 'a.svg'])).toMatchObject({
    entries: [{ relativePath: 'a.svg' }],
    failures: [{ relativePath: 'bad.mov' }],
  });
  expect(await readdir(assets)).toContain('old.png');
});

test('files that cannot be exported are named before any other is converted', async () => {
  const { run, details } = await workWith({
    'a.svg': 'a',
    'empty.svg': '',
    'web.m3u8': '#EXTM3U\nhttps://films.test/0.ts\n',
    'pieces.m3u8': '#EXTM3U\n0.ts\n',
  });
  const film = `../${basename(await folderWith({ 'private.mp4': 'film' }))}/private.mp4`;
  const { entries, failures } = await run([
    'a.svg',
    'web.m3u8',
    'gone.svg',
    'empty.svg',
    film,
    'films.new/开场',
    'pieces.m3u8',
  ]);
  expect([entries, details()]).toEqual([[], []]);
  expect(failures).toEqual([
    { relativePath: 'gone.svg', error: expect.stringContaining('ENOENT') },
    { relativePath: 'empty.svg', error: expect.stringContaining('must be a non-empty file') },
    { relativePath: film, error: '作品文件夹以外和系统目录中的文件不能导出' },
    { relativePath: 'films.new/开场', error: expect.stringContaining('没有扩展名') },
    { relativePath: 'pieces.m3u8', error: expect.stringContaining('播放列表') },
  ]);
});

test('on a full disk the export ends with the first file, and says why', async () => {
  const { run } = await workWith({ 'a.mov': 'film', 'b.mov': 'film' });
  const prepare = vi.fn<BuildAssetsNeeds['prepare']>(() =>
    Promise.reject(new Error('视频转码失败：Error writing trailer of /a.mp4: No space left on device')),
  );
  await expect(run(['a.mov', 'b.mov'], { prepare })).rejects.toThrow('ENOSPC: ');
  expect(prepare).toHaveBeenCalledOnce();
});

test('the next film is converted meanwhile, but told of when its turn comes', async () => {
  const { root, run, details } = await workWith({ 'a.mov': 'a', 'b.svg': 'b', 'c.mov': 'c', 'x.mp4': 'converted' });
  const begun = new Set<string>();
  const prepare: BuildAssetsNeeds['prepare'] = async (source, path, ...rest) => ({
    ...(await prepareBuildMedia(source, 'x.svg', ...rest)),
    cacheOptions: { path },
    async process(_projectRoot, notify) {
      notify(path);
      begun.add(path);
      if (path === 'a.mov') await vi.waitUntil(() => begun.has('c.mov'));
      return { path: join(root, 'x.mp4'), result: { usedEncoder: '' } };
    },
  });
  expect((await run(['a.mov', 'b.svg', 'c.mov'], { prepare })).entries).toHaveLength(3);
  expect(details()).toEqual(['a.mov', 'b.svg', 'c.mov', 'c.mov']);
});

test('converted media take their own name, and tell of the software encoder', async () => {
  const { root, run, assets } = await workWith({ 'a.mov': 'film', 'cache/x.mp4': 'converted' });
  const prepare: BuildAssetsNeeds['prepare'] = async () => ({
    targetExt: '.mp4',
    rawExt: '.mov',
    cacheOptions: { mediaKind: 'video' },
    process: async () => ({ path: join(root, 'cache/x.mp4'), result: { usedEncoder: 'libx264-fallback' } }),
  });
  const result = await run(['a.mov'], { prepare });
  expect(result.hardwareFallbacks).toEqual(['a.mov']);
  expect(result.entries[0]).toMatchObject({ size: 9, fileName: expect.stringMatching(/\.mp4$/) });
  expect(await readdir(assets)).toEqual([result.entries[0]!.fileName]);
});

test('one export at a time; it ends early when it or its packaging job is cancelled', async () => {
  const { run } = await workWith({ 'a.svg': 'a', 'b.svg': 'b' });
  const cancelling: BuildAssetsNeeds['prepare'] = async (source, path, ...rest) => {
    await expect(run(['a.svg'])).rejects.toThrow('已有素材构建正在执行');
    if (path === 'b.svg') cancelActiveExport();
    return prepareBuildMedia(source, path, ...rest);
  };
  expect(await run(['a.svg', 'b.svg'], { prepare: cancelling })).toMatchObject({
    entries: [{ relativePath: 'a.svg' }],
    failures: [],
    cancelled: true,
  });

  const process = () => {
    queueMicrotask(cancelActiveExport);
    return new Promise<never>(() => {});
  };
  const endless: BuildAssetsNeeds['prepare'] = async (...film) => ({ ...(await prepareBuildMedia(...film)), process });
  expect(await run(['b.svg'], { prepare: endless })).toMatchObject({ entries: [], cancelled: true });

  const release = vi.fn<() => void>();
  const acquirePackagingJob = () => ({ signal: AbortSignal.abort(), release });
  expect(await run(['a.svg'], { acquirePackagingJob }, { cancellationId: 'job' })).toMatchObject({ cancelled: true });
  expect(release).toHaveBeenCalledOnce();
});
