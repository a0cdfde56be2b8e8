// Converts the author's icon into the square PNG that packages need.
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { withMediaOnly } from './ffmpegJob.ts';
import { getFfmpegPath } from './ffmpegProgram.ts';
import { runProgram } from './installation.ts';
import { isShippableSource } from './shippedFiles.ts';
import { messageOf } from '../unknownValues.ts';

const MAX_REMEMBERED = 16;
/** Caches icons by content and size, the least recently used first. */
const conversions = new Map<string, Promise<Buffer>>();

/** Crops a picture to its middle and turns it upright. An animated picture gives its first frame. */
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

/** Converts the few kinds of pictures that only ffmpeg reads. */
async function convertWithFfmpeg(source: Buffer, size: number): Promise<Buffer> {
  const filter = `crop=min(iw\\,ih):min(iw\\,ih),scale=${size}:${size}:flags=lanczos`;
  const args = ['-y', '-i', 'pipe:0', '-vf', filter, '-frames:v', '1', '-f', 'image2pipe', '-vcodec', 'png', 'pipe:1'];
  try {
    const run = runProgram(getFfmpegPath(), withMediaOnly(args), {
      encoding: 'buffer',
      maxBuffer: 2 ** 24,
      windowsHide: true,
    });
    // ffmpeg may stop reading once it has a frame or fails. Its exit code tells which, so a failed write is ignored.
    run.child.stdin?.on('error', () => undefined).end(source);
    const { stdout } = await run;
    // ffmpeg reports success even if it has found no frame.
    if (stdout.length === 0) throw new Error('no frame');
    return stdout;
  } catch (cause) {
    console.warn('[iconNormalizer] FFmpeg 图标转码异常:', messageOf(cause).slice(-300));
    throw new Error('应用图标不是可识别的图片，请改用 PNG、JPEG 或 WebP', { cause });
  }
}
