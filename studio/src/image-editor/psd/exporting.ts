/** Exports base image and visible layers as a PSD file. Adjustments, filters, drawings and a pending crop are left out. */
import { parseToRgba } from '#studio/components/inputs/colors.ts';
import { notify } from '#studio/components/notice.tsx';
import { joined, type TextValues, translate } from '#studio/i18n/language.tsx';
import { downloadBlob } from '#studio/platform/downloadBlob.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { drawEffects } from '#studio/state/images/bake.ts';
import { createPen, loadCanvasImage, type Pen, type Size } from '#studio/state/images/pictures.ts';
import type { ImageEditor } from '../core/ImageEditor.ts';
import { currentImage, hasPendingCrop, isTabDirty, UNTOUCHED } from '../core/state.ts';
import { layerAt } from '../layers/flatten.ts';
import { firstFontOf, type PlacedLayer, type StickerLayer, type TextLayer, textMetricsOf } from '../layers/records.ts';
import { turnedSize } from '../layers/reframe.ts';
import type { PsdExportLayer, PsdLayerText, PsdToWrite } from './records.ts';
import { createWorkerClient } from './workerClient.ts';

/**
 * In pixels, for the longer side after the picture is turned. A side of exactly this length still
 * passes.
 */
const MAX_PSD_SIDE = 16_384;

/**
 * The URL stays written out inside `new Worker`, since bundlers recognise a worker file by this
 * pattern.
 */
const writePsdFile = createWorkerClient<PsdToWrite, Blob>(
  () => new Worker(new URL('./psdWriteWorker.ts', import.meta.url), { type: 'module' }),
);

const text = (key: string, fallback: string, values?: TextValues) =>
  translate(`canvas.imageNode.usePsdImport.${key}`, fallback, values);
const ofLayers = (key: string, fallback: string, values?: TextValues) =>
  translate(`canvas.image_node.layers_panel.${key}`, fallback, values);

/**
 * Turns a failure into a notice instead of passing it to the caller. The busy text covers the
 * window through `PsdOverlays`, so `finally` has to clear it after success and failure alike.
 */
export async function handleExportPsd(editor: ImageEditor): Promise<void> {
  editor.set({ psdParsing: text('generatingPsd', '正在生成 PSD…') });
  try {
    downloadBlob(await exportToPsd(editor), `canvas-${Date.now()}.psd`);
    // Names the tabs whose work isn't in the file. Turns and flips are exported, so for the crop
    // tab only a pending crop counts.
    const left = (['crop', 'adjust', 'filter', 'draw'] as const).filter((tab) =>
      tab === 'crop' ? hasPendingCrop(editor.state) : isTabDirty(editor.state, tab),
    );
    const names = joined(left.map((tab) => translate(`canvas.imageNode.editorConstants.tab_${tab}`)));
    if (names) notify('warning', text('notInPsd', 'PSD 中不含：{names}', { names }));
  } catch (error) {
    notify('error', text('exportFailedAlert', 'PSD 导出失败：') + errorText(error));
  } finally {
    editor.set({ psdParsing: '' });
  }
}

/**
 * Renders the base picture and then each visible layer into a bitmap of its own, and hands them
 * all to the worker. A base picture that fails to load ends the export, while an unreadable
 * sticker is left out with a notice.
 */
export async function exportToPsd(editor: ImageEditor): Promise<Blob> {
  const { edit } = editor.state;
  const { url, ...size } = currentImage(editor.state);
  // The layers' percentages refer to the turned picture: 4000×3000 on its side gives a base of
  // 3000×4000. The size is checked before anything is loaded or drawn.
  const base = turnedSize(size, edit.transform);
  const { width, height } = base;
  if (Math.max(width, height) > MAX_PSD_SIDE) {
    const values = { width, height, most: MAX_PSD_SIDE };
    throw new Error(text('tooLarge', '图像尺寸 {width}×{height} 超过 PSD 单边上限 {most}', values));
  }
  const { transform, bgHidden } = edit;
  // Only the turn and the background's visibility replace values of `UNTOUCHED`, which keeps the
  // other edits out of the bitmap.
  const background = await drawEffects(await editor.loadPicture(url), { ...UNTOUCHED, transform, bgHidden });
  const layers: PsdExportLayer[] = [
    { name: ofLayers('background', '背景'), left: 0, top: 0, bitmap: await takeBitmap(background) },
  ];

  // Default names count the visible stickers in the order of this list, not of the stack: if the
  // second of three is hidden, the third gets number 2. `indexOf` compares identity, so the layers
  // must not be copied on the way.
  const stickers = edit.stickerLayers.filter(({ hidden }) => !hidden);
  // Goes from the bottom layer to the top, one at a time, so that the pushes keep the stacking
  // order despite the awaits.
  for (const layer of edit.layerOrder.map((key) => layerAt(edit, key))) {
    if (!layer || layer.hidden) continue;
    if ('src' in layer) {
      const name = ofLayers('sticker_name', '贴图 {index}', { index: stickers.indexOf(layer) + 1 });
      const image = await loadCanvasImage(layer.src).catch(() => undefined);
      if (image) layers.push({ name, ...(await centred(renderSticker(image, layer, base), layer, base)) });
      else notify('warning', text('layerLeftOut', '图层「{name}」无法读取，未写入 PSD', { name: layer.name || name }));
    } else if (layer.content.trim()) {
      // A text is written both as pixels and as a type record. Text of blanks alone is skipped.
      const { pen, textStart } = renderText(layer, base);
      const pixels = await centred(pen, layer, base);
      layers.push({ name: layer.content.slice(0, 20), ...pixels, text: typeRecordOf(layer, base), textStart });
    }
  }
  const bitmaps = layers.map(({ bitmap }) => bitmap);
  return writePsdFile({ width, height, layers }, bitmaps);
}

/** Copies the canvas into a bitmap, and frees the canvas's memory at once. */
const takeBitmap = ({ canvas }: Pen) => createImageBitmap(canvas).finally(() => (canvas.width = 0));

/**
 * The corner must be worked out before `takeBitmap`, which sets the canvas width to 0. With the
 * centre at 500 and a canvas 301 wide, `left` is 349.5, rounded to 350. It is negative for a layer
 * that sticks out on the left.
 */
async function centred(pen: Pen, { xPct, yPct }: PlacedLayer, base: Size) {
  const left = Math.round((xPct / 100) * base.width - pen.canvas.width / 2);
  const top = Math.round((yPct / 100) * base.height - pen.canvas.height / 2);
  return { left, top, bitmap: await takeBitmap(pen) };
}

/** Rounds up to whole pixels, but ignores the rounding error that a quarter turn leaves. */
const wholePixels = (length: number) => Math.max(1, Math.ceil(length - 1e-6));

/** Makes a canvas just large enough for a rotated box. The origin is its centre. */
function createTurnedPen(width: number, height: number, { rotation, opacity }: PlacedLayer): Pen {
  const angle = (rotation * Math.PI) / 180;
  // Absolute values, since the sides of the surrounding box are lengths at any angle. A box of
  // 200×100 turned by 45 degrees needs 212.13 pixels each way, so 213.
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))];
  const pen = createPen(wholePixels(width * cos + height * sin), wholePixels(width * sin + height * cos));
  pen.translate(pen.canvas.width / 2, pen.canvas.height / 2);
  pen.rotate(angle);
  pen.globalAlpha = opacity;
  return pen;
}

function renderSticker(image: HTMLImageElement, layer: StickerLayer, base: Size): Pen {
  const width = (layer.widthPct / 100) * base.width;
  const height = width / layer.aspect;
  const pen = createTurnedPen(width, height, layer);
  // Canvas transforms act on the drawing in reverse order, so this flip comes before the rotation
  // set by `createTurnedPen`, as `mirrored` requires.
  if (layer.mirrored) pen.scale(-1, 1);
  pen.imageSmoothingQuality = 'medium';
  pen.drawImage(image, -width / 2, -height / 2, width, height);
  return pen;
}

function renderText(layer: TextLayer, base: Size) {
  const { font } = textMetricsOf(layer, base.width);
  // The canvas size depends on the text's measures, so a canvas of one pixel measures first. The
  // font is set again on the final pen, because each context has its own.
  const measured = Object.assign(createPen(1, 1), { font }).measureText(layer.content);
  const { width, fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = measured;
  const pen = createTurnedPen(width, ascent + descent, layer);
  Object.assign(pen, { font, fillStyle: layer.color });
  // The baseline that centres the box vertically: with an ascent of 40 and a descent of 10, the
  // box runs from -25 to 25 and the baseline is at 15.
  const start = { x: -width / 2, y: (ascent - descent) / 2 };
  pen.fillText(layer.content, start.x, start.y);
  // Repeats the layer's placement on the whole picture, to find where the baseline starts there.
  // With the centre at (500, 400) and a quarter turn, the start (-100, 15) lands on (485, 300).
  const onPicture = new DOMMatrix()
    .translate((layer.xPct / 100) * base.width, (layer.yPct / 100) * base.height)
    .rotate(layer.rotation);
  const { x, y } = onPicture.transformPoint(start);
  return { pen, textStart: { x, y } };
}

/**
 * The font size is in pixels of the base, so 6% of a width of 1000 is 60. Only the first font of
 * the list is kept, and the colour loses its alpha.
 */
function typeRecordOf(layer: TextLayer, base: Size): PsdLayerText {
  const { content, fontFamily, fontSizePct, rotation, color, bold, italic } = layer;
  const { r, g, b } = parseToRgba(color);
  const fontSize = (fontSizePct / 100) * base.width;
  return { content, fontFamily: firstFontOf(fontFamily), fontSize, rotation, color: { r, g, b }, bold, italic };
}
