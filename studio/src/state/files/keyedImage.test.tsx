import { expect, test, vi } from 'vitest';
import type { StudioFsBridge } from '../operations/executionContext.ts';
import { createKeyedImageAsset, keyOutBackground, type KeyMode } from './keyedImage.ts';

test.for<[KeyMode, number, number[], number[]]>([
  ['black', 0, [0, 0, 0, 255], [0, 0, 0, 0]],
  ['black', 0, [255, 0, 0, 255], [255, 0, 0, 255]],
  ['black', 0, [128, 128, 128, 255], [255, 255, 255, 128]],
  ['white', 0, [255, 255, 255, 255], [255, 255, 255, 0]],
  ['white', 0, [128, 128, 128, 255], [0, 0, 0, 127]],
  ['black', 55, [155, 0, 0, 255], [255, 0, 0, 78]],
  ['black', 255, [255, 255, 255, 255], [255, 255, 255, 0]],
])('on %s with noise up to %i, %j becomes %j', ([mode, threshold, pixel, expected]) => {
  const pixels = new Uint8ClampedArray(pixel);
  keyOutBackground(pixels, mode, threshold);
  expect([...pixels]).toEqual(expected);
});

async function drawSpark(): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(3, 2);
  const context = canvas.getContext('2d')!;
  context.fillRect(0, 0, 3, 2);
  context.fillStyle = '#f80';
  context.fillRect(1, 0, 1, 1);
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}

test('the same content is keyed once, whatever its name and however many ask', async () => {
  const spark = await drawSpark();
  const files = new Map([
    ['spark.png', spark],
    ['copy.webp', spark],
  ]);
  const writeBinaryFile = vi.fn<(path: string, bytes: Uint8Array) => Promise<void>>(
    async (path, bytes) => void files.set(path, bytes),
  );
  const readBinaryFileIfExists = async (path: string) => files.get(path) ?? null;
  const fs = { readBinaryFileIfExists, writeBinaryFile } as Partial<StudioFsBridge> as StudioFsBridge;
  const key = (path: string, noiseThreshold?: number) =>
    createKeyedImageAsset(fs, path, 'black', { cacheScope: '/works/rain', noiseThreshold });

  const [first, second] = await Promise.all([key('spark.png'), key('copy.webp')]);
  expect(first).toEqual({
    path: expect.stringMatching(/^assets\/images\/keyed\/keyed\w{64}\.png$/),
    width: 3,
    height: 2,
  });
  expect([second, await key('spark.png')]).toEqual([first, first]);
  expect(writeBinaryFile).toHaveBeenCalledOnce();

  files.set(first.path, new Uint8Array([1, 2, 3]));
  await expect(key('spark.png')).rejects.toThrow('请移除损坏文件后重试');
  await expect(key('spark.png', 256)).rejects.toThrow('去噪门限');
  await expect(key('spark.gif')).rejects.toThrow('仅支持 PNG / JPG / WebP / BMP 图片: spark.gif');
});
