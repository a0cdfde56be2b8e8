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
const conversions = new Map<string, Promise<Buffer>>();

/** The picture's middle, upright as its camera marked it. Of an animated picture it is the first frame. */
export async function readAppIcon(projectRoot: string, path: string, size = 512): Promise<Buffer> {
  if (!(await isShippableSource(projectRoot, path))) throw new Error(`应用图标必须是作品文件夹内的图片: ${path}`);
  const source = await readFile(path);
  if (source.length === 0) throw new Error('应用图标源文件为空');

  const key = `${createHash('sha256').update(source).digest('hex')}:${size}`;
  const conversion = conversions.get(key) ?? convert(source, size);
  conversions.delete(key);
  conversions.set(key, conversion);
  if (conversions.size > MAX_REMEMBERED) conversions.delete(conversions.keys().next().value!);
  try {
    return Buffer.from(await conversion);
  } catch (error) {
    conversions.delete(key);
    throw error;
  }
}

async function convert(source: Buffer, size: number): Promise<Buffer> {
  const { default: sharp } = await import('sharp');
  try {
    return await sharp(source).rotate().resize(size, size).png().toBuffer();
  } catch {
    return convertWithFfmpeg(source, size);
  }
}

/** For the few kinds of pictures that only ffmpeg reads. */
async function convertWithFfmpeg(source: Buffer, size: number): Promise<Buffer> {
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
    // It also succeeds without a frame.
    if (stdout.length === 0) throw new Error('no frame');
    return stdout;
  } catch (cause) {
    console.warn('[iconNormalizer] FFmpeg 图标转码异常:', messageOf(cause).slice(-300));
    throw new Error('应用图标不是可识别的图片，请改用 PNG、JPEG 或 WebP', { cause });
  }
}
