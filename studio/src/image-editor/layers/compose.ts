/** Joins separated layers into one PNG, within limits for its size. */
import { translate } from '#studio/i18n/language.tsx';
import { createPen, encodeCanvas, loadCanvasImage } from '#studio/state/images/pictures.ts';

const MAX_EXPORT_PIXELS = 16_000_000;
const MAX_EXPORT_SIDE = 4096;
const MAX_EXPORT_BYTES = 30 * 1024 * 1024;
const SHRINK = 0.85;
const SMALLEST_SIDE = 256;

const text = (key: string, fallback: string) => translate(`canvas.image_node.ai_layers.${key}`, fallback);

/** `x` and `y` are the pixels from a common origin to the picture's centre. */
interface ComposedLayer {
  url: string;
  x: number;
  y: number;
  opacity: number;
}

/** Draws the layers, bottom first, into a picture that just contains them all. `scale` is below 1 if it was shrunk. */
export async function composeLayersToPngBlob(
  layers: readonly ComposedLayer[],
  { maxEdge = MAX_EXPORT_SIDE, maxBytes = MAX_EXPORT_BYTES } = {},
) {
  if (layers.length === 0) throw new Error('当前没有可见图层可导出');
  const placed = await Promise.all(
    layers.map(async ({ url, x, y, opacity }) => {
      const image = await loadCanvasImage(url, text('layer_not_loaded', '图层图片加载失败'));
      return { image, opacity, left: x - image.width / 2, top: y - image.height / 2 };
    }),
  );
  const minX = Math.min(...placed.map(({ left }) => left));
  const minY = Math.min(...placed.map(({ top }) => top));
  const fullWidth = Math.ceil(Math.max(...placed.map(({ left, image }) => left + image.width)) - minX);
  const fullHeight = Math.ceil(Math.max(...placed.map(({ top, image }) => top + image.height)) - minY);
  const fitting = Math.min(Math.sqrt(MAX_EXPORT_PIXELS / (fullWidth * fullHeight)), maxEdge / fullWidth);

  for (let scale = Math.min(1, fitting, maxEdge / fullHeight); ; scale *= SHRINK) {
    const width = Math.max(1, Math.floor(fullWidth * scale));
    const height = Math.max(1, Math.floor(fullHeight * scale));
    const pen = createPen(width, height);
    pen.scale(scale, scale);
    for (const { image, opacity, left, top } of placed) {
      pen.globalAlpha = opacity;
      pen.drawImage(image, left - minX, top - minY);
    }
    const blob = await encodeCanvas(pen.canvas);
    if (blob.size <= maxBytes) return { blob, width, height, scale };
    if (Math.min(width, height) <= SMALLEST_SIDE) {
      throw new Error(text('composition_too_large', '导出图体积过大，请减少图层或降低位移范围后重试'));
    }
  }
}
