/** Reads the layers of a PSD or PSB file, without groups. The library's memory limit refuses huge layers. */
import { type Layer, type LayerTextData, readPsd } from 'ag-psd';
import type { PsdImportLayer, PsdLayerText, ReadPsd } from './records.ts';
import { offscreenPen, serve } from './workerSide.ts';

const THUMB_MAX = 128;

const offscreen = (canvas: HTMLCanvasElement) => canvas as unknown as OffscreenCanvas;

serve(async (file: Blob): Promise<ReadPsd> => {
  const bytes = await file.arrayBuffer();
  const { width, height, children } = readPsd(bytes, { skipCompositeImageData: true, skipThumbnail: true });
  const onCanvas = collectLeafLayers(children).filter(
    ({ canvas, left = 0, top = 0 }) =>
      canvas && left < width && top < height && left + canvas.width > 0 && top + canvas.height > 0,
  );
  if (onCanvas.length > 0)
    return {
      width,
      height,
      layers: await Promise.all(onCanvas.map((layer) => toImportLayer(placeable(layer, width, height)))),
    };

  const { canvas } = readPsd(bytes, { skipLayerImageData: true, skipThumbnail: true });
  if (!canvas) throw new Error('PSD 中未找到合成图（请用 Photoshop 以"最大兼容性"重新保存）');
  return { width, height, layers: [], composite: await offscreen(canvas).convertToBlob() };
});

/** Lists the layers without groups, with masks and clipping to other layers applied, since the editor has neither. */
function collectLeafLayers(nodes: Layer[] = []): Layer[] {
  let base: Layer | undefined;
  return nodes.flatMap((node) => {
    if (!node.clipping) base = node;
    if (node.children?.length) return collectLeafLayers(node.children).map((leaf) => inGroup(leaf, node));
    if (!node.canvas) return [];
    applyMask(node, node.mask);
    if (node.clipping && base?.canvas) clipTo(base, node);
    return [node];
  });
}

/** Applies a group's mask, visibility, opacity and blend mode to one of its layers. */
function inGroup(leaf: Layer, { mask, hidden, opacity = 1, blendMode }: Layer): Layer {
  applyMask(leaf, mask);
  return {
    ...leaf,
    hidden: leaf.hidden || hidden,
    opacity: (leaf.opacity ?? 1) * opacity,
    blendMode: isBlended({ blendMode }) ? blendMode : leaf.blendMode,
  };
}

const isBlended = ({ blendMode = 'normal' }: Layer) => blendMode !== 'normal' && blendMode !== 'pass through';

const penOn = ({ canvas }: Layer) => offscreen(canvas!).getContext('2d')!;

function clipTo({ canvas, left = 0, top = 0 }: Layer, layer: Layer): void {
  const pen = penOn(layer);
  pen.globalCompositeOperation = 'destination-in';
  pen.drawImage(canvas!, left - (layer.left ?? 0), top - (layer.top ?? 0));
}

/** Applies a mask to a layer's pixels. A mask is a grey picture, white where the layer is visible. */
function applyMask(layer: Layer, mask: Layer['mask']): void {
  const { left = 0, top = 0 } = layer;
  if (!mask || mask.disabled) return;
  const pen = penOn(layer);
  const { width, height } = pen.canvas;
  const cover = offscreenPen(width, height);
  cover.fillStyle = mask.defaultColor ? '#fff' : '#000';
  cover.fillRect(0, 0, width, height);
  if (mask.canvas) cover.drawImage(mask.canvas, (mask.left ?? 0) - left, (mask.top ?? 0) - top);
  const shown = cover.getImageData(0, 0, width, height).data;
  const pixels = pen.getImageData(0, 0, width, height);
  for (let at = 3; at < shown.length; at += 4) pixels.data[at]! *= shown[at - 1]! / 255;
  pen.putImageData(pixels, 0, 0);
}

/** Cuts a layer to the canvas if it is too large or too far out for the editor to place. */
function placeable(layer: Layer, width: number, height: number): Layer {
  const { left = 0, top = 0 } = layer;
  const canvas = layer.canvas!;
  const [x, y] = [left + canvas.width / 2, top + canvas.height / 2];
  if (x >= 0 && x <= width && y >= 0 && y <= height && canvas.width <= 2 * width) return layer;
  const cut = { left: Math.max(0, left), top: Math.max(0, top) };
  const pen = offscreenPen(
    Math.min(width, left + canvas.width) - cut.left,
    Math.min(height, top + canvas.height) - cut.top,
  );
  pen.drawImage(canvas, left - cut.left, top - cut.top);
  return { ...layer, ...cut, canvas: pen.canvas as unknown as HTMLCanvasElement };
}

async function toImportLayer(layer: Layer): Promise<PsdImportLayer> {
  const { name, left = 0, top = 0, opacity = 1, hidden, text } = layer;
  const canvas = offscreen(layer.canvas!);
  const { width, height } = canvas;
  const scaled = (side: number) => Math.max(1, Math.round(side * Math.min(1, THUMB_MAX / Math.max(width, height))));
  const small = offscreenPen(scaled(width), scaled(height));
  small.drawImage(canvas, 0, 0, scaled(width), scaled(height));
  // Image and thumbnail are PNG files, since a JPEG has no transparency.
  const [image, thumbnail] = await Promise.all([canvas.convertToBlob(), small.canvas.convertToBlob()]);
  const place = { left, top, width, height };
  return {
    name: name ?? '',
    ...place,
    opacity,
    visible: !hidden,
    isBlended: isBlended(layer),
    image,
    thumbnail,
    text: textOf(text),
  };
}

function textOf(data: LayerTextData | undefined): PsdLayerText | undefined {
  if (typeof data?.text !== 'string') return undefined;
  const { font, fontSize, fillColor, fauxBold, fauxItalic } = { ...data.styleRuns?.[0]?.style, ...data.style };
  // The font size doesn't include scaling by the transform tool.
  const [xx = 1, xy = 0, yx = 0, yy = 1] = data.transform ?? [];
  return {
    content: data.text,
    fontFamily: font?.name,
    fontSize: fontSize && fontSize * Math.hypot(yx, yy),
    rotation: Math.round((Math.atan2(xy, xx) * 180) / Math.PI),
    color: fillColor && 'r' in fillColor ? fillColor : undefined,
    bold: fauxBold === true,
    italic: fauxItalic === true,
  };
}
