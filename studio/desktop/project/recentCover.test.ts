import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { VTS_OSS_DOMAIN } from '../backend/objectStorage.ts';
import { readRecentProjectCover } from './recentCover.ts';
import { type Files, folderWith, putFiles } from './testFolder.ts';

const picture = (width: number, height: number, kind: 'png' | 'jpeg' | 'webp' = 'png') =>
  sharp({ create: { width, height, channels: 3, background: '#406080' } })
    .toFormat(kind)
    .toBuffer();

const mainWith = (gameCoverAssetId: unknown, more = {}) => JSON.stringify({ meta: { gameCoverAssetId }, ...more });

async function sizeOf(cover: string | undefined) {
  const { format, width, height } = await sharp(Buffer.from(cover?.split(',')[1] ?? '', 'base64')).metadata();
  return [format, width, height];
}

test('the cover is found by path or in the resource pool and made small, once', async () => {
  const pool = { assets: [], children: [{ assets: [{ id: 'c', url: ' ', ossKey: 'a/tall.png' }], children: [] }] };
  const root = await folderWith({
    'main.json': mainWith('a/wide.png'),
    'a/wide.png': await picture(1920, 1080),
    'a/tall.png': await sharp(await picture(300, 100))
      .withMetadata({ orientation: 6 })
      .toBuffer(),
    'res.json': JSON.stringify({ images: pool, videos: ' '.repeat(2 * 1024 * 1024) }),
  });
  expect(await sizeOf(await readRecentProjectCover(root))).toEqual(['jpeg', 360, 202]);
  const scale = vi.fn<() => void>();
  sharp.queue.on('change', scale);
  await readRecentProjectCover(root);
  expect(scale).not.toHaveBeenCalled();
  await putFiles(root, { 'main.json': mainWith('c', { resources: { path: 'res.json' } }) });
  expect(await sizeOf(await readRecentProjectCover(root))).toEqual(['jpeg', 100, 300]);
  await putFiles(root, { 'main.json': mainWith('  ') });
  expect(await readRecentProjectCover(root)).toBeUndefined();
});

test('a cloud draft shows only the template service as the place of a cover that is yet to come; a WebP that cannot be decoded goes as it is', async () => {
  const object = 'template-verified/00000000-0000-0000-0000-000000000000?OSSAccessKeyId=a&Signature=b&Expires=1';
  const root = await folderWith({ 'main.json': mainWith('c.png') });
  const coverAt = async (downloadUrl: string) => {
    await putFiles(root, { 'vts-remote.json': JSON.stringify({ assets: { 'c.png': { downloadUrl } } }) });
    return readRecentProjectCover(root);
  };
  const own = `https://films.oss-cn-a.${VTS_OSS_DOMAIN}/${object}`;
  expect([await coverAt(own), await coverAt(`https://spy.example/${object}`)]).toEqual([own, undefined]);
  await putFiles(root, { 'main.json': mainWith('c.webp'), 'c.webp': 'RIFF____WEBPbroken' });
  expect(await readRecentProjectCover(root)).toMatch(/^data:image\/webp;base64,/);
});

test('a cover that may not be read is left out and logged once for each reason', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  const outside = await folderWith({ 'c.png': await picture(8, 8) });
  const cases: [reason: string, files: Files][] = [
    ['non-local-path', { 'main.json': mainWith('https://a/c.png') }],
    ['non-local-path', { 'main.json': mainWith('/etc/c.png') }],
    ['unsafe-relative-path', { 'main.json': mainWith('../c.png') }],
    ['unsafe-relative-path', { 'main.json': mainWith('NUL.png') }],
    ['symlink', { 'main.json': mainWith('link/c.png') }],
    ['unsupported-image', { 'main.json': mainWith('c.png'), 'c.png': await picture(8, 8, 'jpeg') }],
    ['decode-failed', { 'main.json': mainWith('c.jpg'), 'c.jpg': Buffer.from([0xff, 0xd8, 0xff, 0]) }],
    ['invalid-json', { 'main.json': '{"meta"' }],
    ['invalid-metadata', { 'main.json': '{}' }],
    ['metadata-limit', { 'main.json': ' '.repeat(1024 * 1024 + 1) }],
  ];
  for (const [reason, files] of cases) {
    const root = await folderWith(files);
    await mkdir(join(root, 'a'));
    await symlink(outside, join(root, 'link'));
    warn.mockClear();
    expect([await readRecentProjectCover(root), await readRecentProjectCover(root)]).toEqual([undefined, undefined]);
    expect(warn.mock.calls.map(([, detail]) => detail.reason)).toEqual([reason]);
    expect(JSON.stringify(warn.mock.calls)).not.toContain(root);
  }
});
