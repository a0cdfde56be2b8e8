/*
 * Checks how cards share, cancel and cache the stills of videos. Most tests decode a real small
 * video in the page; the one about project files puts a stubbed main process in front of it. The
 * cache and the settings belong to the module, so they are reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  clearNodeVideoThumbnailCache,
  getCachedThumbnail,
  projectRelativePath,
  requestNodeVideoThumbnail,
  setFirstFramePerfConfig,
} from './firstFrames.ts';
import { TEST_VIDEO } from './testVideo.ts';

afterEach(() => {
  clearNodeVideoThumbnailCache();
  setFirstFramePerfConfig({ mode: 'mount', width: 480, concurrency: 2 });
});

/** The same video under another address. */
const copy = (name: string) => `${TEST_VIDEO}#${name}`;

test('a still is small, made once for all cards, and given up with the last of them', async () => {
  // With one decoder, `a` runs while `b` and `c` wait, so `b` is cancelled before its turn.
  setFirstFramePerfConfig({ width: 32, concurrency: 1 });
  const [card, other] = [copy('a'), copy('a')].map((src) => requestNodeVideoThumbnail(src, null));
  const waiting = requestNodeVideoThumbnail(copy('b'), null);
  const last = requestNodeVideoThumbnail(copy('c'), null);
  card!.cancel();
  // The second call must not count. Otherwise the two cancels would use up both requests for `a`
  // and stop the one that `other` still awaits.
  card!.cancel();
  waiting.cancel();
  await expect(waiting.promise).rejects.toThrow('cancelled');

  const picture = new Image();
  picture.src = await other!.promise;
  await picture.decode();
  // The height shrinks by the same factor as the width: 32 × 9 / 16 = 18.
  expect([picture.width, picture.height]).toEqual([32, 18]);
  await last.promise;
  expect(['a', 'b', 'c'].map((name) => Boolean(getCachedThumbnail(copy(name))))).toEqual([true, false, true]);

  setFirstFramePerfConfig({ mode: 'off' });
  expect(await requestNodeVideoThumbnail(copy('d'), null).promise).toBe('');
});

test('nothing of a project that has been left comes back', async () => {
  const { promise } = requestNodeVideoThumbnail(copy('left'), null);
  // Clearing aborts the running task and forgets it, so its promise rejects and no late still
  // enters the cache.
  clearNodeVideoThumbnailCache();
  await expect(promise).rejects.toThrow('cancelled');
  expect(getCachedThumbnail(copy('left'))).toBeUndefined();
});

test('videos of the project get their stills from the main process, which may have none', async () => {
  const make = vi.fn<() => Promise<object>>(async () => ({ success: true, thumbnailRelativePath: 'still.webp' }));
  vi.stubGlobal('vantoroDesktop', { project: { getOrGenerateThumbnail: make } });
  const request = (path: string) => requestNodeVideoThumbnail(`vantoro-local://local${path}`, '/w').promise;
  expect(await request('/w/a.mp4')).toBe('vantoro-local://local/w/still.webp');
  // Without a thumbnail the page tries the video itself, which fails here because no such file
  // exists.
  make.mockResolvedValue({ success: false });
  await expect(request('/w/b.mp4')).rejects.toThrow('Failed to decode');
  await expect(request('/elsewhere/a.mp4')).rejects.toThrow('Failed to decode');
  // The file outside `/w` went straight to the page, so only `a.mp4` and `b.mp4` were asked for.
  expect(make).toHaveBeenCalledTimes(2);
});

// Escapes are decoded and backslashes in the root are accepted. A folder that merely starts alike,
// a step upwards and a broken escape all give undefined.
test.each([
  ['/w/clips/a%20b%23.mp4', '/w/', 'clips/a b#.mp4'],
  ['/C:/w/a.mp4', 'C:\\w', 'a.mp4'],
  ['/w2/a.mp4', '/w', undefined],
  ['/w/../secret.mp4', '/w', undefined],
  ['/w/%E0.mp4', '/w', undefined],
])('%s in the project %s', (path, root, expected) => {
  expect(projectRelativePath(`vantoro-local://local${path}`, root)).toBe(expected);
});
