/*
 * Tests both animation players and the disk cache in a real page, with canvas pixels and
 * IndexedDB. The players run through loading, playing to the end, and being destroyed during a
 * load; the cache runs with a clock that the test controls.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { DotLottiePlayerAdapter, PagPlayerAdapter } from './adapters.ts';
import { AssetDiskCache } from './diskCache.ts';

/** Both are red and last two seconds of 30 frames. */
const LOTTIE = {
  v: '5.7.0',
  fr: 30,
  ip: 0,
  op: 60,
  w: 9,
  h: 9,
  layers: [{ ty: 1, sc: '#ff0000', sw: 9, sh: 9, ip: 0, op: 60, st: 0, ks: {} }],
};
const PAG = 'data:application/octet-stream;base64,UEFHAScAAABVowABygBkZDwAAPBBAAAAUgECAoIBATxBAwDFAf8AAGRkAAAAAAAA';

function createHost(): HTMLElement {
  const host = document.body.appendChild(document.createElement('div'));
  host.style.cssText = 'width: 40px; height: 20px; transform: scale(0.25) rotate(90deg)';
  onTestFinished(() => host.remove());
  return host;
}

/**
 * The 9 by 9 Lottie picture, fitted into 80 by 40 dots, covers x from 20 to 60, so the dot at (30,
 * 10) lies inside it.
 */
const isRed = (host: HTMLElement) =>
  host.querySelector('canvas')!.getContext('2d')!.getImageData(30, 10, 1, 1).data[0] === 255;

test.each([
  [DotLottiePlayerAdapter, LOTTIE],
  [PagPlayerAdapter, PAG],
])('animation %# keeps its dots in a zoomed and turned host, and ends once', async (Adapter, source) => {
  const onComplete = vi.fn();
  const [player, host] = [new Adapter({ speed: 5, onComplete }), createHost()];
  onTestFinished(() => player.destroy());
  await player.load(source, host);
  expect([player.getDuration(), player.getTotalFrames()]).toEqual([2, 60]);
  // The host's client size ignores transforms, so it stays 40 by 20 and the canvas gets 80 by 40
  // dots.
  expect(host.querySelector('canvas')).toMatchObject({ width: 80, height: 40 });
  await expect.poll(player.isPlaying).toBe(false);
  expect([onComplete.mock.calls.length, player.getCurrentFrame(), isRed(host)]).toEqual([1, 59, true]);

  // Destroying a player during its load must let the promise resolve quietly and leave no frames
  // behind.
  const dropped = new Adapter();
  const loading = dropped.load(source, createHost());
  dropped.destroy();
  await loading;
  expect(dropped.getTotalFrames()).toBe(0);
});

test('an empty file and a damaged archive are refused', async () => {
  for (const text of ['', 'PK\x03\x04']) {
    const data = await new Blob([text]).arrayBuffer();
    await expect(new DotLottiePlayerAdapter().load(data, createHost())).rejects.toThrow('动效解析失败');
  }
});

test('the cache drops what was used longest ago', async () => {
  const dbName = `cache-${crypto.randomUUID()}`;
  onTestFinished(() => void indexedDB.deleteDatabase(dbName));
  let now = 0;
  vi.spyOn(Date, 'now').mockImplementation(() => ++now);
  const cache = new AssetDiskCache({ dbName, maxBytes: 10 });
  for (const url of ['a', 'b']) await cache.put(url, new ArrayBuffer(4));
  // The clock gives a = 1, b = 2, then a = 3 by this read, and c = 4. The total of 13 bytes
  // exceeds 10, so b goes and 9 remain.
  await cache.get('a');
  await cache.put('c', new ArrayBuffer(5));
  expect(await Promise.all(['a', 'b', 'c'].map(async (url) => (await cache.get(url))?.byteLength))).toEqual([
    4,
    undefined,
    5,
  ]);
});
