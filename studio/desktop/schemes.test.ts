/*
 * Checks which files the studio's two schemes hand to pages, against a real folder tree with a
 * secret beside the served folders and links that lead out of them. The vantoro-local handler is
 * called through a fake runtime and decides by the asking window and frame, while serveFromFolder
 * is called directly for the player. Both give answers whose bodies may be streams, so most checks
 * first pass them through one helper that reads them to the end. The tree is shared by the tests
 * and removed after the last.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readlink, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { fakeRuntime, FakeWindow } from './runtime/fakeRuntime.ts';
import type { SchemeAnswer } from './runtime/index.ts';
import { byteRange, registerLocalAssetProtocol, serveFromFolder } from './schemes.ts';
import { ServedFiles } from './servedFiles.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'schemes-'));
  // "player-old" begins with the same letters as "player", so comparing paths by bare prefix would
  // wrongly count it as inside.
  for (const name of ['film/.HV/certs', 'film/.HV/cache', 'film/assets', 'player/assets', 'player-old']) {
    await mkdir(join(folder, name), { recursive: true });
  }
  // The space, "#", "?" and non-ASCII letters survive only if the address is encoded and decoded
  // properly, and the upper-case ending must still give video/mp4.
  await writeFile(join(folder, 'film/assets/雨 #1?.MP4'), '0123456789');
  await writeFile(join(folder, 'film/empty.txt'), '');
  await writeFile(join(folder, 'secret.txt'), 'secret');
  await writeFile(join(folder, 'film/.HV/certs/release.key'), 'secret');
  await writeFile(join(folder, 'film/.HV/cache/cover.webp'), 'cover');
  await symlink(join(folder, 'secret.txt'), join(folder, 'film/link.txt'));
  // This link sits inside the work but leads to the folder above it, so a path through it reaches
  // secret.txt without containing "..".
  await symlink(folder, join(folder, 'film/.HV/edits'));
  await writeFile(join(folder, 'player/index.html'), 'player');
  await writeFile(join(folder, 'player-old/index.html'), 'old');
});
afterAll(() => rm(folder, { recursive: true }));

/**
 * Puts the headers beside status and body, so that one toMatchObject call can check all three.
 */
const read = async ({ status, headers, body }: SchemeAnswer) => ({
  status,
  ...headers,
  body: body ? (typeof body === 'string' ? body : await text(body as NodeJS.ReadableStream)) : undefined,
});

// Both ends are inclusive. An end past the file is cut to its last byte, and "-100" means the last
// 100 bytes, 900 to 999. Several ranges or a malformed one give the whole file. A start beyond the
// end, as in 1000 to 999 or 0 to -1, stands for a range that holds no bytes.
test.each([
  ['bytes=0-', 1000, 0, 999],
  [' bytes=500-2000 ', 1000, 500, 999],
  ['bytes=-100', 1000, 900, 999],
  ['bytes=-2000', 1000, 0, 999],
  ['bytes=1000-', 1000, 1000, 999],
  ['bytes=0-1,5-6', 1000, 0, 999],
  ['bytes=-', 1000, 0, 999],
  ['bytes=0-', 0, 0, -1],
])('the range %j of %i bytes', (header, size, start, end) => {
  expect(byteRange(header, size)).toEqual({ start, end });
});

test('the files of the work that a window shows are served by range; its keys and all else are not', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const runtime = fakeRuntime();
  const served = new ServedFiles({ shownRoots: (windowId) => (windowId === 1 ? [join(folder, 'film')] : []) });
  const window = new FakeWindow();
  registerLocalAssetProtocol(runtime, served, { allWindows: new Set([Object.assign(window, { id: 1 })]) });
  // Asks as a frame of window 1 unless told otherwise, the window whose shown root is the film
  // folder.
  const load = async (path: string, range?: string, from = { windowId: 1, isFrame: true }) => {
    const request = { address: `vantoro-local://local${path}`, method: 'GET', headers: { range }, ...from };
    return read(await runtime.schemeHandlers.get('vantoro-local')!(request));
  };
  const film = `${folder}/film`;
  const clip = `${film}/assets/${encodeURIComponent('雨 #1?.MP4')}`;
  expect(await load(clip)).toMatchObject({ status: 200, 'Content-Type': 'video/mp4', body: '0123456789' });
  expect(await load(clip, 'bytes=2-4')).toMatchObject({ status: 206, 'Content-Range': 'bytes 2-4/10', body: '234' });
  expect(await load(`${film}/empty.txt`)).toMatchObject({ status: 200, 'Content-Length': 0 });
  // An empty file has no byte 0, so even "bytes=0-" can't be met, though the same file without a
  // range gives 200.
  expect(await load(`${film}/empty.txt`, 'bytes=0-')).toMatchObject({ status: 416, 'Content-Range': 'bytes */0' });
  const others = [`${film}/assets`, `${film}/gone.png`, `${film}/link.txt`, `${folder}/secret.txt`, '/%zz'];
  others.push(
    `${film}/.HV/certs/release.key`,
    `${film}/.HV/cache/../certs/release.key`,
    `${film}/.HV/edits/secret.txt`,
  );
  // A refused file gets the same 404 as a missing one, so the status doesn't reveal that it
  // exists.
  const statuses = await Promise.all(others.map(async (path) => (await load(path)).status));
  expect(statuses).toEqual(others.map(() => 404));
  expect(window.sent).toContainEqual(['app:failure', expect.stringMatching(/^「link.txt」是链接/)]);
  expect(await load(`${film}/.HV/cache/cover.webp`)).toMatchObject({ status: 200, body: 'cover' });

  // What the user picks in a page is for that page alone, not for the code in its frames.
  served.give(2, join(folder, 'secret.txt'));
  // The order is window 1 frame, window 1 page, window 2 frame, window 2 page; only the last was
  // given the file.
  const askers = [1, 2].flatMap((windowId) => [true, false].map((isFrame) => ({ windowId, isFrame })));
  const given = await Promise.all(askers.map((from) => load(`${folder}/secret.txt`, undefined, from)));
  expect(given.map(({ status }) => status)).toEqual([404, 404, 404, 200]);
  expect((await load(clip, undefined, { windowId: 2, isFrame: true })).status).toBe(404);
});

test.runIf(existsSync('/proc/self/fd'))('a film that stands still in its middle is not open', async () => {
  const file = join(folder, 'player/film.mp4');
  // Two MiB is more than the first piece, so the stream is still unfinished when reading stops.
  await writeFile(file, new Uint8Array(2 ** 21));
  const request = { address: 'vantoro-player://player/film.mp4', method: 'GET', headers: {} };
  const { body } = await serveFromFolder(join(folder, 'player'), request);
  const pieces = (body as Readable)[Symbol.asyncIterator]();
  await pieces.next();
  // Each entry links to the file it has open. A descriptor may close between listing and reading,
  // and then counts as an empty name.
  const openFiles = async () =>
    Promise.all((await readdir('/proc/self/fd')).map((fd) => readlink(`/proc/self/fd/${fd}`).catch(() => '')));
  await vi.waitFor(async () => expect(await openFiles()).not.toContain(file));
  await pieces.return!();
});

// A path that names nothing and has no file ending gets index.html, but a missing script or an
// existing folder gets 404. "%2F" keeps ".." from being resolved while the address is parsed, so
// the climb appears only after decoding.
test.each([
  ['', 200, 'player'],
  ['/', 200, 'player'],
  ['/pages/start?x=1', 200, 'player'],
  ['/gone.js', 404, 'Not found'],
  ['/assets', 404, 'Not found'],
  ['/..%2Fsecret.txt', 403, 'Forbidden'],
  ['/..%2Fplayer-old/index.html', 403, 'Forbidden'],
])('the player answers %j with %i', async (path, status, body) => {
  const request = { address: `vantoro-player://player${path}`, method: 'GET', headers: {} };
  expect(await read(await serveFromFolder(join(folder, 'player'), request))).toMatchObject({ status, body });
});
