/** Imports a PSD file: a worker parses it, the author chooses layers, and these are placed on the picture. */
import { clamp } from '#core';
import { rgbaToCss } from '#studio/components/inputs/colors.ts';
import { type TextValues, translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createPen, type Size } from '#studio/state/images/pictures.ts';
import { inPendingCrop } from '../core/cropping.ts';
import type { ImageEditor } from '../core/ImageEditor.ts';
import { appendStickerLayers, appendTextLayers } from '../core/layerEdits.ts';
import { currentImage } from '../core/state.ts';
import type { Point } from '../layers/drawing.ts';
import {
  createSticker,
  createText,
  FONT_FAMILIES,
  sanitizeImageEditorTextInput,
  type TextLayer,
  textMetricsOf,
} from '../layers/records.ts';
import { turnedSize } from '../layers/reframe.ts';
import { STICKER_TRANSFORM_BOUNDS } from '../layers/transforms.ts';
import { loadPsdFont } from './fonts.ts';
import type { PsdImportLayer, ReadPsd } from './records.ts';
import { createWorkerClient } from './workerClient.ts';

const PSD_TYPES = /^(?:application\/(?:(?:x-)?photoshop|psd)|image\/(?:vnd\.adobe\.photoshop|psd))$/i;

export const isPsdFile = ({ name, type }: File): boolean => /\.ps[db]$/i.test(name) || PSD_TYPES.test(type);

const readPsdFile = createWorkerClient<Blob, ReadPsd>(
  () => new Worker(new URL('./psdWorker.ts', import.meta.url), { type: 'module' }),
);

/** Reads a PSD file and opens the layer dialog. A file without usable layers is added as one picture. */
export async function importPsd(editor: ImageEditor, file: Blob, busyText: string): Promise<void> {
  editor.set({ psdParsing: busyText });
  try {
    const psd = await readPsdFile(file).catch((error: unknown) => {
      throw new Error(reasonOf(errorText(error)), { cause: error });
    });
    if (psd.composite) {
      const picture = createSticker(editor.hold(psd.composite), psd.width / psd.height);
      appendStickerLayers(editor, [inPendingCrop(editor.state, picture)]);
    } else {
      const layers: PsdImportLayer[] = [];
      // One by one, so that a font of several texts is loaded once.
      for (const layer of psd.layers) layers.push(await withFont(layer));
      editor.set({ psdPicker: { ...psd, layers: layers.map(named) } });
    }
  } finally {
    editor.set({ psdParsing: '' });
  }
}

/** Translates the error messages of the PSD library, which are in English and about the file format. */
function reasonOf(message: string): string {
  const text = (key: string, fallback: string, values?: TextValues) =>
    translate(`canvas.imageNode.usePsdImport.${key}`, fallback, values);
  const mode = /^Color mode not supported: (.*)/.exec(message)?.[1];
  if (mode) return text('colorMode', '不支持 {mode} 颜色模式，请先在原软件中转换为 RGB', { mode: mode.toUpperCase() });
  if (/memory limit/.test(message)) return text('tooMuchMemory', '图层过大，内存不足');
  return /^[\x20-\x7e]*$/.test(message) ? text('damaged', '文件已损坏，或不是 PSD 文件') : message;
}

/** Loads the font of a text. Without the font, the layer stays a picture. */
async function withFont(layer: PsdImportLayer): Promise<PsdImportLayer> {
  const { text } = layer;
  if (!text?.fontFamily) return layer;
  const fontFamily = await loadPsdFont(text.fontFamily);
  return { ...layer, text: fontFamily ? { ...text, fontFamily } : undefined };
}

const named = (layer: PsdImportLayer, index: number): PsdImportLayer => ({
  ...layer,
  name: layer.name || translate('canvas.image_node.ai_layers.layer_default_name', '图层 {index}', { index: index + 1 }),
});

/** Adds the chosen layers. The PSD canvas is fitted into the picture as a whole, so relative positions stay. */
export function importPsdLayers(editor: ImageEditor, picked: readonly PsdImportLayer[], canvas: Size): void {
  const picture = turnedSize(currentImage(editor.state), editor.state.edit.transform);
  const scale = Math.min(picture.width / canvas.width, picture.height / canvas.height);
  /** The picture's size in pixels of the PSD file. */
  const frame = { width: picture.width / scale, height: picture.height / scale };
  for (const layer of picked) {
    const { name, left, top, width, height } = layer;
    const text = toTextLayer(layer, frame);
    const { x, y } = text ? middleOfLine(text, layer, frame) : { x: left + width / 2, y: top + height / 2 };
    const place = {
      xPct: clamp(50 + ((x - canvas.width / 2) / frame.width) * 100, 0, 100),
      yPct: clamp(50 + ((y - canvas.height / 2) / frame.height) * 100, 0, 100),
      opacity: clamp(layer.opacity, 0, 1),
    };
    const widthPct = clamp((width / frame.width) * 100, STICKER_TRANSFORM_BOUNDS.minScale, 200);
    // One by one, so that pictures and texts keep their common order.
    if (text) appendTextLayers(editor, [{ ...text, ...place }]);
    else {
      const sticker = createSticker(editor.hold(layer.image), width / height);
      appendStickerLayers(editor, [{ ...sticker, name, ...place, widthPct }]);
    }
  }
  editor.set({ psdPicker: null });
}

function toTextLayer({ text, height }: PsdImportLayer, frame: Size): TextLayer | undefined {
  const content = text && sanitizeImageEditorTextInput(text.content).trim();
  if (!content) return undefined;
  const { fontSize = 0, fontFamily, rotation = 0, color, bold = false, italic = false } = text;
  const fontSizePct = ((fontSize > 0 ? fontSize : Math.max(12, height * 0.7)) / frame.width) * 100;
  // In a size that the editor doesn't have, the letters would shrink or grow.
  if (fontSizePct < 0.5 || fontSizePct > 50) return undefined;
  return {
    ...createText(),
    content,
    rotation,
    fontSizePct,
    fontFamily: fontFamily || FONT_FAMILIES[0].value,
    color: rgbaToCss({ ...color, a: 1 }),
    bold,
    italic,
    strokeColor: '',
    strokeWidth: 0,
    shadow: false,
  };
}

/** Finds the middle of a text's line, by which the editor places the text. The letters lie above or below it. */
function middleOfLine(line: TextLayer, { text }: PsdImportLayer, frame: Size): Point {
  const pen = Object.assign(createPen(1, 1), { font: textMetricsOf(line, frame.width).font, textAlign: 'center' });
  const box = pen.measureText(line.content);
  const rise = (box.fontBoundingBoxAscent - box.fontBoundingBoxDescent) / 2;
  return new DOMMatrix()
    .translate(text!.middle!.x, text!.middle!.y)
    .rotate(line.rotation)
    .transformPoint({
      x: (box.actualBoundingBoxLeft - box.actualBoundingBoxRight) / 2,
      y: (box.actualBoundingBoxAscent - box.actualBoundingBoxDescent) / 2 - rise,
    });
}
