/*
 * Checks that pictures for the agent keep within a byte budget and that their bytes match their
 * declared type. Noise makes the PNG too large to fit unchanged, and the transparent half shows
 * which background is filled in.
 */
import { expect, test } from 'vitest';
import { bytesDataUrl, decodeAgentImage, encodeAgentImage, imageDataBytes } from './imageCodec.ts';

/** Noise on the right, which no PNG can pack; transparent on the left. */
async function noisyPng(width: number, height: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height);
  const noise = new ImageData(width / 2, height);
  // Every fourth byte is alpha and stays at 255, so the noise is opaque.
  noise.data.forEach((_, index) => (noise.data[index] = index % 4 === 3 ? 255 : Math.random() * 256));
  canvas.getContext('2d')!.putImageData(noise, width / 2, 0);
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}

test('a picture that fits stays as it is; a larger one shrinks into its budget, on white', async () => {
  const small = await noisyPng(20, 20);
  expect(decodeAgentImage(await encodeAgentImage(small, 10_000))).toEqual(small);

  const url = await encodeAgentImage(await noisyPng(3000, 200), 100_000);
  expect(imageDataBytes(url)).toBeLessThanOrEqual(100_000);
  const bitmap = await createImageBitmap(new Blob([decodeAgentImage(url)]));
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  pen.drawImage(bitmap, 0, 0);
  // The width drops from 3000 to 2048, and the once transparent corner is opaque white.
  expect([bitmap.width, ...pen.getImageData(0, 0, 1, 1).data]).toEqual([2048, 255, 255, 255, 255]);

  await expect(encodeAgentImage(small, 10)).rejects.toThrow('压缩后仍超限');
  // PNG bytes declared as JPEG must be refused.
  expect(() => decodeAgentImage(bytesDataUrl(small, 'image/jpeg'))).toThrow('与声明格式不一致');
  await expect(encodeAgentImage(new TextEncoder().encode('GIF89a'), 100)).rejects.toThrow('仅支持真实');
});
