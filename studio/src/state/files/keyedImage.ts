/**
 * Makes the plain black or white background of an image transparent, as around sparks or an ink seal. The same content
 * with the same settings always gives the same file, which is made once.
 */
import { digestHex, suffixOf } from './assetFiles.ts';
import { StudioApiError } from '../operations/studioApi.ts';
import type { StudioFsBridge } from '../operations/executionContext.ts';
import { assertReadableProjectPath } from './projectPaths.ts';

export type KeyMode = 'black' | 'white';

export interface KeyedImage {
  path: string;
  width: number;
  height: number;
}

export interface KeyOptions {
  /** Pixels this close to the background become fully transparent; 0 to 255. */
  noiseThreshold?: number | null;
  /** Equal calls with the same scope, such as the project's folder, share one run. */
  cacheScope?: string;
}

/** Default threshold for JPEGs, which are noisy. */
const JPEG_NOISE = 8;
const KEYABLE_IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'bmp'];
/** Goes into the hash that names each output. Change it with the algorithm, so that new files are made. */
const KEY_ALGORITHM_VERSION = 'background-key-v1';

type Tasks = Map<string, Promise<KeyedImage>>;
const projectTasks = new Map<string, Tasks>();
const bridgeTasks = new WeakMap<StudioFsBridge, Tasks>();

export const isKeyableImageName = (fileName: string): boolean =>
  KEYABLE_IMAGE_EXTENSIONS.includes(suffixOf(fileName).slice(1));

export async function createKeyedImageAsset(
  fs: StudioFsBridge,
  relativePath: string,
  mode: KeyMode,
  { noiseThreshold, cacheScope = '' }: KeyOptions = {},
): Promise<KeyedImage> {
  const source = assertReadableProjectPath(relativePath);
  if (!isKeyableImageName(source)) {
    throw new StudioApiError('UNSUPPORTED_OPERATION', `仅支持 PNG / JPG / WebP / BMP 图片: ${source}`);
  }
  if (!fs.writeBinaryFile || !fs.readBinaryFileIfExists) {
    throw new StudioApiError('UNSUPPORTED_OPERATION', '当前环境不支持写入图片文件，请在 Studio 桌面端中执行');
  }
  const bytes = await fs.readBinaryFileIfExists(source);
  if (!bytes?.length) throw new StudioApiError('ASSET_NOT_FOUND', `找不到图片文件: ${source}`);
  const threshold = noiseThreshold ?? (/\.jpe?g$/i.test(source) ? JPEG_NOISE : 0);
  if (!(threshold >= 0 && threshold <= 255)) {
    throw new StudioApiError('INVALID_PARAMETERS', '去噪门限必须是 0~255 的有限数值');
  }

  const content = new Uint8Array(bytes);
  const settings = JSON.stringify([KEY_ALGORITHM_VERSION, await digestHex(content), mode, threshold]);
  const key = await digestHex(new TextEncoder().encode(settings));
  const output = `assets/images/keyed/keyed${key}.png`;
  if (output === source) throw new StudioApiError('INVALID_PATH', '不能覆盖源图片');
  return shareTask(fs, cacheScope, key, () => generateKeyedImage(fs, content, output, mode, threshold));
}

async function shareTask(
  fs: StudioFsBridge,
  cacheScope: string,
  key: string,
  generate: () => Promise<KeyedImage>,
): Promise<KeyedImage> {
  const scope = scopeKey(cacheScope);
  const tasks: Tasks = (scope ? projectTasks.get(scope) : bridgeTasks.get(fs)) ?? new Map();
  const running = tasks.get(key);
  if (running) return running;
  if (scope) projectTasks.set(scope, tasks);
  else bridgeTasks.set(fs, tasks);
  const task = generate();
  tasks.set(key, task);
  try {
    return await task;
  } finally {
    tasks.delete(key);
    if (tasks.size === 0) projectTasks.delete(scope);
  }
}

/** Ignores the letter case of Windows paths, as Windows does. */
function scopeKey(scope: string): string {
  const path = scope.replaceAll('\\', '/').replace(/\/+$/, '');
  return /^(?:[A-Za-z]:\/|\/\/)/.test(path) ? path.toLowerCase() : path;
}

async function generateKeyedImage(
  fs: StudioFsBridge,
  source: Uint8Array<ArrayBuffer>,
  output: string,
  mode: KeyMode,
  threshold: number,
): Promise<KeyedImage> {
  const existing = await fs.readBinaryFileIfExists?.(output);
  if (existing?.length) return { path: output, ...readPngDimensions(existing) };

  const image = await createImageBitmap(new Blob([source]));
  const { width, height } = image;
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new StudioApiError('UNSUPPORTED_OPERATION', '当前环境无法创建 2D 画布');
  context.drawImage(image, 0, 0);
  image.close();
  const pixels = context.getImageData(0, 0, width, height);
  keyOutBackground(pixels.data, mode, threshold);
  context.putImageData(pixels, 0, 0);
  const png = await canvas.convertToBlob({ type: 'image/png' });
  await fs.writeBinaryFile?.(output, new Uint8Array(await png.arrayBuffer()));
  return { path: output, width, height };
}

/** Makes each pixel more transparent the closer it is to the background, and restores its full colour. */
export function keyOutBackground(pixels: Uint8ClampedArray, mode: KeyMode, threshold: number): void {
  const isWhite = mode === 'white';
  const seen = (channel: number) => (isWhite ? 255 - channel : channel);
  for (let i = 0; i < pixels.length; i += 4) {
    const r = seen(pixels[i]!);
    const g = seen(pixels[i + 1]!);
    const b = seen(pixels[i + 2]!);
    const peak = Math.max(r, g, b);
    if (peak <= threshold) {
      pixels[i + 3] = 0;
      continue;
    }
    const strength = 255 / peak;
    pixels[i] = seen(r * strength);
    pixels[i + 1] = seen(g * strength);
    pixels[i + 2] = seen(b * strength);
    const alpha = (peak * pixels[i + 3]!) / 255;
    pixels[i + 3] = threshold > 0 ? Math.round((alpha * (peak - threshold)) / (255 - threshold)) : alpha;
  }
}

const PNG_START = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52];
const PNG_HEADER_LENGTH = 33;

function readPngDimensions(bytes: Uint8Array): { width: number; height: number } {
  if (bytes.length < PNG_HEADER_LENGTH || PNG_START.some((byte, i) => bytes[i] !== byte)) {
    throw new StudioApiError('INVALID_ASSET', '已有去背景产物不是有效的 PNG，请移除损坏文件后重试');
  }
  const header = new DataView(bytes.buffer, bytes.byteOffset);
  const width = header.getUint32(16);
  const height = header.getUint32(20);
  if (width === 0 || height === 0) throw new StudioApiError('INVALID_ASSET', '已有去背景 PNG 尺寸无效');
  return { width, height };
}
