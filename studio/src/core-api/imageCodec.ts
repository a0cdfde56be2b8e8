/** Encodes pictures for model requests: as PNG, JPEG or WebP, and within a number of bytes. */
import { decodeBase64ToBytes, uint8ToBase64 } from '#studio/platform/base64.ts';

const MIB = 1024 * 1024;
export const MAX_IMAGE_BYTES = 2 * MIB;
export const MAX_IMAGE_TOTAL_BYTES = 6 * MIB;
export const MAX_IMAGE_COUNT = 8;
export const ESTIMATED_IMAGE_TOKENS = 1600;

const MAX_SOURCE_BYTES = 32 * MIB;
const MAX_PIXELS = 40_000_000;
const MAX_SIDE = 2048;
const MAX_PASSES = 6;
const SHRINK = 0.7;
const JPEG_QUALITIES = [0.88, 0.72, 0.55];

export const isVisionImagePath = (path: string): boolean => /\.(?:png|jpe?g|webp)$/i.test(path);

/**
 * The type is read from the leading bytes, so neither a file name nor a declared type can decide
 * it. Twelve bytes are enough: a WebP file has RIFF at 0 to 3, a length at 4 to 7 and WEBP at 8 to
 * 11. Shorter or empty input matches nothing and throws.
 */
function rasterMime(bytes: Uint8Array): string {
  const head = String.fromCharCode(...bytes.subarray(0, 12));
  if (head.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (head.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (head.startsWith('RIFF') && head.slice(8) === 'WEBP') return 'image/webp';
  throw new Error('仅支持真实 PNG、JPEG、WebP 图片；SVG、GIF、BMP 等请先安全转为 PNG。');
}

export const bytesDataUrl = (bytes: Uint8Array, mime: string): string => `data:${mime};base64,${uint8ToBase64(bytes)}`;

/**
 * Text that doesn't match the pattern leaves body undefined and so ends in the same error as a
 * body whose length is no multiple of 4. After decoding, the declared type must also agree with
 * the signature.
 */
export function decodeAgentImage(url: string): Uint8Array<ArrayBuffer> {
  const [, mime, body] = /^data:(image\/(?:png|jpeg|webp));base64,([A-Za-z0-9+/]+={0,2})$/.exec(url) ?? [];
  if (!body || body.length % 4 !== 0) throw new Error('图片必须是完整 PNG、JPEG、WebP data URL。');
  const bytes = decodeBase64ToBytes(body);
  if (rasterMime(bytes) !== mime) throw new Error('图片内容与声明格式不一致。');
  return bytes;
}

export const imageDataBytes = (url: string): number => decodeAgentImage(url).length;

/** Encodes a picture as a data URL. If it is small enough, it stays unchanged. */
export async function encodeAgentImage(bytes: Uint8Array, budget: number): Promise<string> {
  const mime = rasterMime(bytes);
  if (bytes.length > MAX_SOURCE_BYTES) throw new Error('源图片超过 32 MiB，请先缩小后再发送。');
  const bitmap = await createImageBitmap(new Blob([new Uint8Array(bytes)], { type: mime }));
  try {
    const { width, height } = bitmap;
    // The product is compared with a strict greater-than, so 8000 x 5000, exactly 40,000,000
    // pixels, still passes.
    if (width === 0 || height === 0 || width * height > MAX_PIXELS) {
      throw new Error('图片尺寸无效或超过 4000 万像素，请先缩小。');
    }
    const limit = Math.min(MAX_IMAGE_BYTES, budget);
    // Both conditions must hold: a 1 MiB file that is 3000 pixels wide is encoded again for its
    // side alone.
    if (bytes.length <= limit && Math.max(width, height) <= MAX_SIDE) return bytesDataUrl(bytes, mime);
    // The generator is lazy, so a smaller encoding is computed only after the one before it was
    // too big.
    for await (const encoded of smallerEncodings(bitmap, mime === 'image/png')) {
      if (encoded.size <= limit) return bytesDataUrl(new Uint8Array(await encoded.arrayBuffer()), encoded.type);
    }
    throw new Error('图片压缩后仍超限，请缩小图片后重试。');
  } finally {
    bitmap.close();
  }
}

/** Encodes the picture again and again, from the best quality to the smallest file. */
async function* smallerEncodings(bitmap: ImageBitmap, isPng: boolean): AsyncGenerator<Blob> {
  // The factor is capped at 1, so small pictures aren't enlarged. For 4096 x 1000 it is 0.5: pass
  // 0 draws 2048 x 500, pass 1 draws 1434 x 350.
  const fitting = Math.min(1, MAX_SIDE / Math.max(bitmap.width, bitmap.height));
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const scaled = (side: number) => Math.max(1, Math.round(side * fitting * SHRINK ** pass));
    // Each pass needs a new canvas, because the white fill below would otherwise remain in the
    // next pass's PNG.
    const canvas = new OffscreenCanvas(scaled(bitmap.width), scaled(bitmap.height));
    const pen = canvas.getContext('2d');
    if (!pen) throw new Error('无法创建图片编码画布。');
    pen.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
    // This must come before the white fill, or the PNG would lose its transparency.
    if (isPng) yield canvas.convertToBlob({ type: 'image/png' });
    // A white background, since JPEG has no transparency and would show black instead.
    pen.globalCompositeOperation = 'destination-over';
    pen.fillStyle = '#ffffff';
    pen.fillRect(0, 0, canvas.width, canvas.height);
    for (const quality of JPEG_QUALITIES) yield canvas.convertToBlob({ type: 'image/jpeg', quality });
  }
}
