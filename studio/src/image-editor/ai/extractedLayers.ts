/** Turns extracted text into layers. Cut-outs and text boxes come unordered, so they are matched by shape and size. */
import { clamp } from '#core';
import { translate } from '#studio/i18n/language.tsx';
import type { Size } from '#studio/state/images/pictures.ts';
import { createLayerId, createSticker, type StickerLayer } from '../layers/records.ts';
import type { OcrBox } from './ocrBoxes.ts';
import type { TextExtractImage } from './records.ts';

const areaOf = ({ width, height }: Size) => width * height;
const aspectOf = ({ width, height }: Size) => width / height;
/**
 * At least 1 pixel each way, because an empty box would lead to a division by zero or the
 * logarithm of zero.
 */
const sizeOfBox = ({ x1, y1, x2, y2 }: OcrBox): Size => ({ width: Math.max(1, x2 - x1), height: Math.max(1, y2 - y1) });

/** How much two numbers differ as a ratio: half and double are equally far apart. */
const apart = (a: number, b: number) => Math.abs(Math.log(a / b));

/**
 * Sorting is stable, so the earlier item wins a tie. An empty list gives undefined.
 */
const lowest = <Item>(items: readonly Item[], score: (item: Item) => number): Item | undefined =>
  items.toSorted((a, b) => score(a) - score(b))[0];

/** Matches each cut-out with the most similar free text box. The repaired background, if there is one, comes first. */
export function resolveExtractImages(images: TextExtractImage[], boxes: OcrBox[], base: Size): TextExtractImage[] {
  // Only pictures with a known size can become the background here, and the `size!` below relies
  // on this filter.
  const measured = images.filter(({ size }) => size);
  const offBase = ({ size }: TextExtractImage) => apart(areaOf(size!), areaOf(base));
  let background = lowest(measured, offBase);
  // The logarithm 0.75 is a factor of about 2.1 in area. If even the closest picture is further
  // off, a background is assumed only when there are more pictures than boxes, and then the
  // largest is taken.
  if (background && offBase(background) > 0.75) {
    background = images.length > boxes.length ? lowest(measured, ({ size }) => -areaOf(size!)) : undefined;
  }

  const pool = new Set(boxes);
  const cutOuts = images
    .filter((image) => image !== background)
    .map(({ url, size }) => {
      // Shape counts twice as much as area. A cut-out of 210 by 50 scores about 0.15 against a box
      // of 200 by 50, and 2.92 against one of 100 by 100. Without a size all boxes score 0, so the
      // first free one is taken.
      const unlike = (other: Size) =>
        size ? 2 * apart(aspectOf(size), aspectOf(other)) + apart(areaOf(size), areaOf(other)) : 0;
      const box = lowest([...pool], (candidate) => unlike(sizeOfBox(candidate)));
      // Each box is used once, so the order of the pictures matters. Those left when the boxes run
      // out get neither box nor text.
      if (box) pool.delete(box);
      return { url, size, box, text: box?.text };
    });
  return background ? [background, ...cutOuts] : cutOuts;
}

/**
 * True for a first result without a box, which is where resolveExtractImages puts the background.
 * Otherwise the shape must be within a factor of about 1.28 of the base, and the picture must be
 * large.
 */
export function isBackground({ size, box }: TextExtractImage, position: number, base: Size): boolean {
  if (!box && position === 0) return true;
  if (!size || apart(aspectOf(size), aspectOf(base)) >= 0.25) return false;
  return (
    Math.min(size.width / base.width, size.height / base.height) >= 0.45 || Math.min(size.width, size.height) >= 400
  );
}

export const plainResultName = (): string => translate('canvas.image_node.text_panel.extract_result', '提取结果');
export const backgroundName = (): string => translate('canvas.image_node.text_panel.repaired_background', '修复背景');

export function buildExtractStickerLayer(result: TextExtractImage, position: number, base: Size): StickerLayer {
  const { url, size, box, text } = result;
  const layer: StickerLayer = {
    ...createSticker(url, aspectOf(size ?? base)),
    id: createLayerId('text-extract'),
    source: 'ai-layer',
    name: text || plainResultName(),
  };
  if (isBackground(result, position, base)) {
    return { ...layer, aspect: aspectOf(base), widthPct: 100, name: backgroundName() };
  }
  // Set only after the background has returned. The text replacement card reads it as the original
  // text.
  if (text) layer.detectedText = text;
  // Without a box the position from createSticker stays. The width is limited: 900 pixels on a
  // base of 1000 would be 90 percent and becomes 50.
  if (!box) return { ...layer, widthPct: size ? clamp((size.width / base.width) * 100, 10, 50) : 28 };
  // Position means the centre, in percent of the base. A box from x 400 to 600 on a width of 1000
  // gives xPct 50 and widthPct 20.
  return {
    ...layer,
    aspect: aspectOf(sizeOfBox(box)),
    widthPct: clamp((sizeOfBox(box).width / base.width) * 100, 0.1, 100),
    xPct: ((box.x1 + box.x2) / 2 / base.width) * 100,
    yPct: ((box.y1 + box.y2) / 2 / base.height) * 100,
  };
}

/** Compares addresses without host and query, since the same result may come again with another signature. */
export function isSameExtractUrl(a: string, b: string): boolean {
  // `URL.parse` returns null for a relative address, where cutting off the query has to do.
  const keyOf = (url: string) => URL.parse(url)?.pathname ?? url.split('?', 1)[0];
  return keyOf(a) === keyOf(b);
}
