/** Estimates the room that texts take, since the core has no page to measure them in. */
import {
  DEFAULT_INTERACTION_LAYOUT,
  type InteractionLayout,
  resolveStickerVisual,
  type StageEntity,
  type StageVisualConfig,
} from '#schema';
import type { StickerLook } from './looks.ts';

/** A text's length in font sizes. Chinese characters are square, others about half as wide. */
const lengthOf = (text: string) => 0.56 * text.length + 0.44 * text.replace(/[^\u2e80-\uffff]/g, '').length;

const LINE_HEIGHT = 1.2;

const heightOf = (text: string, fontSize: number, width: number) =>
  text.split('\n').reduce((lines, line) => lines + Math.max(1, Math.ceil((lengthOf(line) * fontSize) / width)), 0) *
  fontSize *
  LINE_HEIGHT;

const READABLE = 12;

/**
 * The font size of a text. If the text would be too small to read on a small screen, the size is larger, as far as the
 * given part of its box has room.
 */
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

/** The space above and below a text of several lines together, in pixels. */
const AIR = 16;

/** How far choices are widened: those of a row together, as a part of the screen, and each, in Chinese characters. */
const MOST_WIDTH = { part: 0.8, letters: 32 };

/** Makes the theme's buttons larger if a choice's text doesn't fit: first wider, then higher. */
export function withRoomForTexts(
  themeLayout: InteractionLayout | null | undefined,
  choices: readonly StageEntity[],
  screenWidth: number,
): InteractionLayout {
  const layout = themeLayout ?? DEFAULT_INTERACTION_LAYOUT;
  const { optionHeight, optionsPerRow, optionMaxWidth, optionLineClamp, optionFontSize } = layout;
  const { optionsSizing, optionMargin, overlayPadding } = layout;
  const hasOwnWay = layout.optionWidth <= 0 || optionHeight <= 0 || optionLineClamp > 0;
  const columns = Math.min(optionsPerRow || choices.length, choices.length);
  const share = Math.max(1, (screenWidth - 2 * overlayPadding - (columns - 1) * optionMargin) / columns);
  const optionWidth = optionsSizing === 'percent' ? Math.min(share, optionMaxWidth || share) : layout.optionWidth;
  const labels = choices
    .map((choice) => resolveStickerVisual(choice, layout))
    .filter(({ backgroundType }) => backgroundType !== 'image');
  // Each line holds at least a character, even if padding fills the button, or the height would be infinite.
  const roomIn = (width: number, { fontSize, padding = 8 }: StageVisualConfig) =>
    Math.max(fontSize, width - 2 * padding);
  const heightIn = (width: number) =>
    Math.max(0, ...labels.map((label) => heightOf(label.text, label.fontSize, roomIn(width, label))));
  const fits = (label: StageVisualConfig) => {
    const height = heightOf(label.text, label.fontSize, roomIn(optionWidth, label));
    const isWrapped = height > heightOf(label.text, label.fontSize, Infinity);
    return height + (isWrapped ? AIR : 0) <= optionHeight;
  };
  if (hasOwnWay || labels.every(fits)) return layout;

  const most = Math.min((MOST_WIDTH.part * screenWidth) / columns, MOST_WIDTH.letters * optionFontSize);
  const longest = Math.max(...labels.map(({ text, fontSize, padding = 8 }) => lengthOf(text) * fontSize + 4 * padding));
  const width = Math.max(optionWidth, Math.min(most, longest, optionMaxWidth || most));
  return { ...layout, optionWidth: width, optionHeight: Math.max(optionHeight, heightIn(width) + AIR) };
}
