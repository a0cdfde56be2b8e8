/** How much room texts take. It is estimated, so that stages are laid out alike with and without a page. */
import type { StickerLook } from './looks.ts';

/** Chinese letters are square, others about half as wide. */
const lengthOf = (text: string) => 0.56 * text.length + 0.44 * text.replace(/[^\u2e80-\uffff]/g, '').length;

const LINE_HEIGHT = 1.2;

const heightOf = (text: string, fontSize: number, width: number) =>
  text.split('\n').reduce((lines, line) => lines + Math.max(1, Math.ceil((lengthOf(line) * fontSize) / width)), 0) *
  fontSize *
  LINE_HEIGHT;

const READABLE = 12;

/** Keeps a text readable on screens that are smaller than its stage was made for, as far as the given part of its box has room. */
export function readableFontSize(
  { text, paint, geometry }: Pick<StickerLook, 'text' | 'paint' | 'geometry'>,
  part: number,
  mostLines = Infinity,
): number {
  const { scaledFontSize, pixelW, pixelH } = geometry;
  let size = Math.min(READABLE, paint.fontSize);
  const isTooLarge = () =>
    heightOf(text, size, part * pixelW) > Math.min(part * pixelH, mostLines * size * LINE_HEIGHT);
  while (size > scaledFontSize && isTooLarge()) size--;
  return Math.max(size, scaledFontSize);
}
