/** Reads the layers of a PSD or PSB file, without groups. The library's memory limit refuses huge layers. */
import { type Layer, readPsd } from 'ag-psd';
import type { Point } from '../layers/drawing.ts';
import type { PsdImportLayer, PsdLayerText, ReadPsd } from './records.ts';
import { offscreenPen, serve } from './workerSide.ts';

const THUMB_MAX = 128;

const offscreen = (canvas: HTMLCanvasElement) => canvas as unknown as OffscreenCanvas;

serve(async (file: Blob): Promise<ReadPsd> => {
  const bytes = await file.arrayBuffer();
  const { width, height, children } = readPsd(bytes, { skipCompositeImageData: true, skipThumbnail: true });
  const leaves = collectLeafLayers(children);
  const onCanvas = leaves.filter(
    ({ canvas, left = 0, top = 0 }) =>
      canvas && left < width && top < height && left + canvas.width > 0 && top + canvas.height > 0,
  );
  if (onCanvas.length > 0)
    return {
      width,
      height,
      layers: await Promise.all(onCanvas.map((layer) => toImportLayer(placeable(layer, width, height)))),
      leftOut: leaves
        .filter(({ canvas, adjustment, vectorFill }) => !canvas && (adjustment ?? vectorFill))
        .map(({ name = '' }) => name),
    };

  const { canvas } = readPsd(bytes, { skipLayerImageData: true, skipThumbnail: true });
  if (!canvas) throw new Error('PSD 中未找到合成图（请用 Photoshop 以"最大兼容性"重新保存）');
  return { width, height, layers: [], leftOut: [], composite: await offscreen(canvas).convertToBlob() };
});

/** Lists the layers without groups, with masks and clipping to other layers applied, since the editor has neither. */
function collectLeafLayers(nodes: Layer[] = []): Layer[] {
  let base: Layer[] = [];
  return nodes.flatMap((node) => {
    const leaves = leavesOf(node);
    if (node.clipping) return leaves.map((leaf) => clippedTo(base, leaf));
    return (base = leaves);
  });
}

function leavesOf(node: Layer): Layer[] {
  if (node.children) return collectLeafLayers(node.children).map((leaf) => inGroup(leaf, node));
  applyMask(node, node.mask);
  return [node];
}

/** Applies a group's mask, visibility, opacity, blend mode and effects to one of its layers. */
function inGroup(leaf: Layer, group: Layer): Layer {
  applyMask(leaf, group.mask);
  return {
    ...leaf,
    hidden: leaf.hidden || group.hidden,
    opacity: (leaf.opacity ?? 1) * opacityOf(group),
    blendMode: isBlended(group) ? group.blendMode : leaf.blendMode,
    effects: hasEffects(group) ? group.effects : leaf.effects,
  };
}

/** "Fill" is a second opacity, which only layer effects are exempt from. */
const opacityOf = ({ opacity = 1, fillOpacity = 1 }: Layer) => opacity * fillOpacity;

function hasEffects({ effects = {} }: Layer): boolean {
  const all = Object.values(effects).flat();
  return !effects.disabled && all.some((effect) => typeof effect === 'object' && effect.enabled);
}

const isBlended = ({ blendMode = 'normal' }: Layer) => blendMode !== 'normal' && blendMode !== 'pass through';

const penOn = ({ canvas }: Layer) => offscreen(canvas!).getContext('2d')!;
const pixelsOf = (layer: Layer) => penOn(layer).getImageData(0, 0, layer.canvas!.width, layer.canvas!.height);

/** Cuts a layer to the shape of the layers that it is clipped to. It fades and hides with them. */
function clippedTo(base: Layer[], layer: Layer): Layer {
  const isSeen = base.length === 0 || base.some(({ hidden }) => !hidden);
  const clipped = { ...layer, hidden: layer.hidden || !isSeen };
  const shown = base.filter(({ canvas, hidden }) => canvas && !(isSeen && hidden));
  if (!layer.canvas || shown.length === 0) return clipped;
  // The editor's letters may have another shape, so both stay pictures where both are seen.
  for (const each of layer.hidden ? [clipped] : [clipped, ...shown]) delete each.text;
  const pen = penOn(layer);
  const shape = offscreenPen(pen.canvas.width, pen.canvas.height);
  for (const { canvas, left = 0, top = 0, ...each } of shown) {
    shape.globalAlpha = opacityOf(each);
    shape.drawImage(canvas!, left - (layer.left ?? 0), top - (layer.top ?? 0));
  }
  pen.globalCompositeOperation = 'destination-in';
  pen.drawImage(shape.canvas, 0, 0);
  return clipped;
}

/** Applies a mask to a layer's pixels. A mask is a grey picture, white where the layer is visible. */
function applyMask(layer: Layer, mask: Layer['mask']): void {
  const { left = 0, top = 0 } = layer;
  if (!layer.canvas || !mask || mask.disabled) return;
  delete layer.text;
  const pen = penOn(layer);
  const { width, height } = pen.canvas;
  const cover = offscreenPen(width, height);
  cover.fillStyle = mask.defaultColor ? '#fff' : '#000';
  cover.fillRect(0, 0, width, height);
  if (mask.canvas) cover.drawImage(mask.canvas, (mask.left ?? 0) - left, (mask.top ?? 0) - top);
  const shown = cover.getImageData(0, 0, width, height).data;
  const pixels = pen.getImageData(0, 0, width, height);
  const density = mask.userMaskDensity ?? 1;
  for (let at = 3; at < shown.length; at += 4) pixels.data[at]! *= 1 - density * (1 - shown[at - 1]! / 255);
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
  const { name, left = 0, top = 0, hidden } = layer;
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
    opacity: opacityOf(layer),
    visible: !hidden,
    isBlended: isBlended(layer),
    hasEffects: hasEffects(layer),
    image,
    thumbnail,
    text: textOf(layer),
  };
}

/** Returns the text of a layer if the editor can show it: one straight line in one font, size and colour. */
function textOf(layer: Layer): PsdLayerText | undefined {
  const { text: data, canvas } = layer;
  if (typeof data?.text !== 'string' || /\p{Cc}/u.test(data.text.trim())) return undefined;
  if (data.orientation === 'vertical' || (data.warp?.style ?? 'none') !== 'none') return undefined;
  // The runs of a text hold only what differs between them.
  if (data.styleRuns?.some(({ style }) => style.font ?? style.fontSize ?? style.fillColor)) return undefined;
  const { font, fontSize, fillColor, fauxBold, fauxItalic } = { ...data.styleRuns?.[0]?.style, ...data.style };
  // The font size doesn't include scaling by the transform tool.
  const [xx = 1, xy = 0, yx = 0, yy = 1] = data.transform ?? [];
  const size = fontSize && fontSize * Math.hypot(yx, yy);
  // A paragraph that is clearly higher than its letters has wrapped in its box.
  if (data.shapeType === 'box' && size && Math.min(canvas!.width, canvas!.height) > 1.4 * size) return undefined;
  return {
    content: data.text,
    fontFamily: font?.name,
    fontSize: size,
    rotation: Math.round((Math.atan2(xy, xx) * 180) / Math.PI),
    color: fillColor && 'r' in fillColor ? fillColor : strongestColour(canvas!),
    bold: fauxBold === true,
    italic: fauxItalic === true,
    middle: middleOfLetters(layer),
  };
}

/** Finds the middle of the visible pixels, since programs differ in how much empty space a text's layer has. */
function middleOfLetters(layer: Layer): Point {
  const { data, width, height } = pixelsOf(layer);
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      if (data[at] === 0) continue;
      left = Math.min(left, x);
      right = Math.max(right, x + 1);
      top = Math.min(top, y);
      bottom = y + 1;
    }
  }
  return { x: (layer.left ?? 0) + (left + right) / 2, y: (layer.top ?? 0) + (top + bottom) / 2 };
}

/** Reads a text's colour from its pixels, since files leave out black, and may store others as grey or CMYK. */
function strongestColour(canvas: HTMLCanvasElement) {
  const { data } = pixelsOf({ canvas });
  let at = 0;
  for (let next = 4; next < data.length; next += 4) if (data[next + 3]! > data[at + 3]!) at = next;
  return { r: data[at]!, g: data[at + 1]!, b: data[at + 2]! };
}
