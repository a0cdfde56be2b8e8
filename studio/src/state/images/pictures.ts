/** Loads pictures, draws them on canvases and encodes them. */
import { clamp } from '#core';
import { translate } from '#studio/i18n/language.tsx';

export interface Size {
  width: number;
  height: number;
}

/** A picture that isn't shown in the page, so that `width` and `height` are its size in pixels. */
export type Picture = HTMLImageElement | HTMLCanvasElement | ImageBitmap;

export type Pen = CanvasRenderingContext2D;

/** A part of a picture, from its top left corner. In percent of the picture, unless pixels are mentioned. */
export interface CropRect extends Size {
  x: number;
  y: number;
}

export const bakeFailure = (key: string, text: string, cause?: unknown): Error =>
  new Error(translate(`canvas.imageNode.bakeEffects.${key}`, text), { cause });

/** Loads an image with CORS, so that its pixels may be read. */
export function loadCanvasImage(url: string, failure = 'image load failed'): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    image.crossOrigin = 'anonymous';
    image.onload = () => resolve(image);
    image.onerror = () => reject(new Error(failure));
    image.src = url;
  });
}

export async function loadBlobImage(blob: Blob, failure?: string): Promise<HTMLImageElement> {
  const url = URL.createObjectURL(blob);
  return loadCanvasImage(url, failure).finally(() => URL.revokeObjectURL(url));
}

/** Decodes a picture outside the page's thread. Drawing a large photo's element would block the page for seconds. */
export const decodePicture = (blob: Blob, failure?: string): Promise<Picture> =>
  // The browser makes no bitmap of vector drawings and damaged files, so these are loaded as elements.
  createImageBitmap(blob).catch(() => loadBlobImage(blob, failure));

/** The EXIF tag of a photo that is stored on its side, upside down or mirrored, in both byte orders. */
// oxlint-disable-next-line no-control-regex -- a tag's bytes
const TURNED = /\x01\x12\0\x03\0{3}\x01\0[\x02-\x08]|\x12\x01\x03\0\x01\0{3}[\x02-\x08]\0/;

/** Returns a photo with its pixels turned upright, for readers that may ignore the EXIF tag. */
export async function uprightPicture(blob: Blob): Promise<Blob> {
  if (!TURNED.test(new TextDecoder('latin1').decode(await blob.arrayBuffer()))) return blob;
  return encodeCanvas(shrinkPicture(await decodePicture(blob)), blob.type);
}

export const loadImageSize = (url: string): Promise<Size | undefined> =>
  loadCanvasImage(url).then(
    ({ width, height }) => (width > 0 && height > 0 ? { width, height } : undefined),
    () => undefined,
  );

/** Whether a picture has several frames. False also when the decoder can't read it. */
export async function isAnimatedPicture(blob: Blob): Promise<boolean> {
  if (!/^image\/(?:gif|webp|a?png|avif)$/.test(blob.type)) return false;
  const decoder = new ImageDecoder({ data: await blob.arrayBuffer(), type: blob.type, preferAnimation: true });
  return decoder.tracks.ready
    .then(
      () => (decoder.tracks.selectedTrack?.frameCount ?? 1) > 1,
      () => false,
    )
    .finally(() => decoder.close());
}

/** Creates a canvas in main memory, since its pixels are read back. `lang` selects the Chinese fonts. */
export function createPen(width: number, height: number): Pen {
  const { lang } = document.documentElement;
  const canvas = Object.assign(document.createElement('canvas'), { width, height, lang });
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) throw bakeFailure('imageProcessFailed', '图片处理失败，请重试');
  return pen;
}

export const readPixels = (pen: Pen): ImageData => pen.getImageData(0, 0, pen.canvas.width, pen.canvas.height);

/** Draws a copy of this size, rounded to whole pixels and at least one pixel each way. */
export function drawAtSize(picture: Picture, width: number, height: number): Pen {
  const pen = createPen(Math.max(1, Math.round(width)), Math.max(1, Math.round(height)));
  pen.imageSmoothingQuality = 'medium';
  pen.drawImage(picture, 0, 0, pen.canvas.width, pen.canvas.height);
  return pen;
}

/** Draws a copy whose longer side is at most `maxSize`. */
export function shrinkPicture(picture: Picture, maxSize = Infinity): HTMLCanvasElement {
  const scale = Math.min(1, maxSize / Math.max(picture.width, picture.height));
  return drawAtSize(picture, picture.width * scale, picture.height * scale).canvas;
}

/** Converts a crop to whole pixels inside the picture. A fractional offset would blur the whole result. */
export function cropRegion(size: Size, rect: CropRect): CropRect {
  const along = (length: number, start: number, share: number) => {
    const from = clamp(Math.round((length * start) / 100), 0, length - 1);
    return [from, clamp(Math.round((length * share) / 100), 1, length - from)] as const;
  };
  const [x, width] = along(size.width, rect.x, rect.width);
  const [y, height] = along(size.height, rect.y, rect.height);
  return { x, y, width, height };
}

export function cropPicture(picture: Picture, rect: CropRect): HTMLCanvasElement {
  const { x, y, width, height } = cropRegion(picture, rect);
  const pen = createPen(width, height);
  pen.drawImage(picture, -x, -y, picture.width, picture.height);
  return pen.canvas;
}

/** Encodes a canvas. Throws if the canvas is empty or too large for the browser, which then returns no data. */
export async function encodeCanvas(canvas: HTMLCanvasElement, type = 'image/png', quality = 0.92): Promise<Blob> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
  if (!blob?.size) throw bakeFailure('exportFailed', '图片导出失败，请重试');
  return blob;
}
