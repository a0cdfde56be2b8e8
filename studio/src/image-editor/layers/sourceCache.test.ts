/*
 * Runs the picture cache against a replaced `fetch` that gives three queued answers in order: a
 * 404, a network failure, then the picture.
 */
import { expect, test, vi } from 'vitest';
import { createImageBlobCache } from './sourceCache.ts';

test('callers share one download, which is tried again only when no answer came, and a failure is not kept', async () => {
  const request = vi
    .spyOn(globalThis, 'fetch')
    .mockResolvedValueOnce(new Response('', { status: 404 }))
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockResolvedValueOnce(new Response('pixels'));
  const fetchImageAsBlob = createImageBlobCache(new AbortController().signal);
  await expect(fetchImageAsBlob('https://cdn/a.png')).rejects.toThrow('原图不存在');
  const [first, second] = await Promise.all([
    fetchImageAsBlob('https://cdn/a.png'),
    fetchImageAsBlob('https://cdn/a.png'),
  ]);
  expect(second).toBe(first);
  // One request got the 404, which isn't retried, and two belong to the download that both callers
  // share.
  expect(request).toHaveBeenCalledTimes(3);
});
