// The author's picture as the square PNG that packages want.
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { withMediaOnly } from './ffmpegJob.ts';
import { getFfmpegPath } from './ffmpegProgram.ts';
import { runProgram } from './installation.ts';
import { isShippableSource } from './shippedFiles.ts';
import { messageOf } from '../unknownValues.ts';

const MAX_REMEMBERED = 16;
/** By content and size, the least recently used first. */
const conversions = new Map<string, Promise<Buffer | null>>();

const isPng = (bytes: Buffer): boolean => bytes.length > 24 && bytes.toString('latin1', 0, 4) === '\x89PNG';
const isPicture = (bytes: Buffer): boolean =>
  isPng(bytes) || /^(?:\xff\xd8\xff|GIF8|RIFF.{4}WEBP)/s.test(bytes.toString('latin1', 0, 12));

export async function readAppIcon(projectRoot: string, path: string): Promise<Buffer> {
  if (!(await isShippableSource(projectRoot, path))) throw new Error(`应用图标必须是作品文件夹内的图片: ${path}`);
  const bytes = await readFile(path);
  if (bytes.length === 0) throw new Error('应用图标源文件为空');
  return bytes;
}

/** A picture that ffmpeg cannot convert is answered as it is. */
export async function normalizeAppIcon(source: Buffer, size = 512): Promise<Buffer> {
  const key = `${createHash('sha256').update(source).digest('hex')}:${size}:icon-v1`;
  const conversion = conversions.get(key) ?? convert(source, size);
  conversions.delete(key);
  conversions.set(key, conversion);
  if (conversions.size > MAX_REMEMBERED) conversions.delete(conversions.keys().next().value!);

  const converted = await conversion;
  if (converted) return Buffer.from(converted);
  conversions.delete(key);
  if (!isPicture(source)) throw new Error('应用图标不是可识别的图片，请改用 PNG、JPEG 或 WebP');
  return source;
}

async function convert(source: Buffer, size: number): Promise<Buffer | null> {
  const filter = `crop=min(iw\\,ih):min(iw\\,ih),scale=${size}:${size}:flags=lanczos`;
  const args = ['-y', '-i', 'pipe:0', '-vf', filter, '-frames:v', '1', '-f', 'image2pipe', '-vcodec', 'png', 'pipe:1'];
  try {
    const run = runProgram(getFfmpegPath(), withMediaOnly(args), {
      encoding: 'buffer',
      maxBuffer: 2 ** 24,
      windowsHide: true,
    });
    // ffmpeg stops reading when it has its frame or has given up; its exit tells which.
    run.child.stdin?.on('error', () => undefined).end(source);
    const { stdout } = await run;
    return isPng(stdout) ? stdout : null;
  } catch (error) {
    console.warn('[iconNormalizer] FFmpeg 图标转码异常，回退读取原图 Buffer:', messageOf(error).slice(-300));
    return null;
  }
}
