/** Draws the layers over the baked base image, as the preview shows them. */
import { bakeFailure, createPen, loadCanvasImage, type Pen, type Size } from '#studio/state/images/pictures.ts';
import { type Drawing, drawLayerToCanvas } from './drawing.ts';
import { idOfKey, kindOfKey, type LayerKey } from './order.ts';
import {
  findLayer,
  type PlacedLayer,
  type StickerLayer,
  TEXT_SHADOW_COLOR,
  type TextLayer,
  textMetricsOf,
} from './records.ts';

export interface Layers extends Drawing {
  stickerLayers: readonly StickerLayer[];
  textLayers: readonly TextLayer[];
  layerOrder: readonly LayerKey[];
}

export function layerAt(layers: Layers, key: LayerKey): StickerLayer | TextLayer | undefined {
  const list: readonly (StickerLayer | TextLayer)[] =
    kindOfKey(key) === 'text' ? layers.textLayers : layers.stickerLayers;
  return key === 'draw' ? undefined : findLayer(list, idOfKey(key));
}

/** `shown` is the picture's size on the screen, by which the drawing is scaled. */
export async function flattenLayers(pen: Pen, layers: Layers, shown: Size): Promise<void> {
  for (const key of layers.layerOrder) {
    const layer = layerAt(layers, key);
    if (key === 'draw') drawLayerToCanvas(pen, layers, shown);
    else if (!layer || layer.hidden) continue;
    else if ('src' in layer) await drawSticker(pen, layer);
    else drawText(pen, layer);
  }
}

function moveOnto(pen: Pen, { xPct, yPct, rotation }: PlacedLayer): void {
  pen.translate((xPct / 100) * pen.canvas.width, (yPct / 100) * pen.canvas.height);
  pen.rotate((rotation * Math.PI) / 180);
}

async function drawSticker(pen: Pen, layer: StickerLayer): Promise<void> {
  const image = await loadCanvasImage(layer.src).catch((error: unknown) => {
    throw bakeFailure('stickerDrawFailed', '贴图图层绘制失败，请重试', error);
  });
  const width = (layer.widthPct / 100) * pen.canvas.width;
  const height = width / layer.aspect;
  pen.save();
  moveOnto(pen, layer);
  if (layer.mirrored) pen.scale(-1, 1);
  Object.assign(pen, { globalAlpha: layer.opacity, imageSmoothingQuality: 'medium' });
  pen.drawImage(image, -width / 2, -height / 2, width, height);
  pen.restore();
}

function drawText(pen: Pen, layer: TextLayer): void {
  const { width, height } = pen.canvas;
  if (layer.opacity < 1) {
    // The text is drawn solid first and faded as a whole, so that outline and shadow don't show through the letters.
    const solid = createPen(width, height);
    drawText(solid, { ...layer, opacity: 1 });
    pen.globalAlpha = layer.opacity;
    pen.drawImage(solid.canvas, 0, 0);
    pen.globalAlpha = 1;
    return;
  }
  const { font, outline, shadowDrop, shadowBlur } = textMetricsOf(layer, width);
  pen.save();
  moveOnto(pen, layer);
  Object.assign(pen, { font, textAlign: 'center', fillStyle: layer.color });
  // CSS centres a line between the font's ascent and descent. The canvas's own "middle" baseline is elsewhere.
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = pen.measureText(layer.content);
  const baseline = (fontBoundingBoxAscent - fontBoundingBoxDescent) / 2;
  if (layer.shadow) Object.assign(pen, { shadowColor: TEXT_SHADOW_COLOR, shadowOffsetY: shadowDrop, shadowBlur });
  if (outline > 0) {
    if (layer.shadow) pen.fillText(layer.content, 0, baseline);
    Object.assign(pen, { strokeStyle: layer.strokeColor, lineWidth: outline, lineJoin: 'round' });
    pen.strokeText(layer.content, 0, baseline);
    pen.shadowColor = 'transparent';
  }
  pen.fillText(layer.content, 0, baseline);
  pen.restore();
}
