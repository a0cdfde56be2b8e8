/** How a button sticker looks: three nested elements, styled the same in the editor and in the player. */
import type { StageVisualConfig } from '#schema';
import { DEFAULT_SLICE, formatStageNineSliceCss } from './colors.ts';

/** CSS values with their units, by camelCase property name. */
export type StageCss = Record<string, string>;

export interface StageButtonLook {
  /** Border, font and shadow. */
  frame: StageCss;
  /** Background, padding and alignment. */
  inner: StageCss;
  text: StageCss;
}

export interface StageButtonLookInput {
  visual: Partial<StageVisualConfig>;
  visualScale: number;
  scaledFontSize: number;
  scaledBorderRadius: number;
  scaledBorderWidth: number;
  blurPx: number;
  /** Addresses of the pictures; empty without one. */
  bgImageUrl: string;
  borderImageUrl: string;
  hovered: boolean;
}

export const FONT_WEIGHTS: Partial<Record<string, string>> = { bold: '700', medium: '600' };
export const FLEX_ENDS: Partial<Record<string, string>> = { left: 'flex-start', right: 'flex-end' };
const px = (length: number) => `${length}px`;

/** Some browsers refuse to draw smaller text, so it is laid out at this size and shrunk as a whole. */
const SMALLEST_FONT = 12;

export function stageButtonVisualCss(input: StageButtonLookInput): StageButtonLook {
  const { visual, scaledFontSize, bgImageUrl, borderImageUrl } = input;
  const fit = visual.backgroundFit ?? visual.imageFit ?? 'cover';
  const look: StageButtonLook = {
    frame: frameCss(input),
    inner: innerCss(input, fit),
    text: textCss(visual, scaledFontSize > 0 && scaledFontSize < SMALLEST_FONT ? scaledFontSize / SMALLEST_FONT : 1),
  };
  if (borderImageUrl) Object.assign(look.frame, borderImageCss(input));
  if (visual.backgroundType !== 'image' || !bgImageUrl) return look;
  if (fit === 'nine_slice' && !borderImageUrl)
    Object.assign(look.frame, nineSliceCss(visual, input.visualScale, bgImageUrl));
  else Object.assign(look.inner, pictureCss(bgImageUrl, fit));
  return look;
}

function frameCss({ visual, hovered, ...input }: StageButtonLookInput): StageCss {
  const { scaledFontSize: fontSize, scaledBorderWidth: border, blurPx } = input;
  const blur = (hovered ? visual.hoverShadowBlur : undefined) ?? visual.shadowBlur ?? 0;
  const shadowColor = (hovered ? visual.hoverShadowColor : undefined) ?? visual.shadowColor;
  const x = (visual.shadowX ?? 0) * input.visualScale;
  const y = (visual.shadowY ?? 0) * input.visualScale;
  const hasShadow = blur !== 0 || x !== 0 || y !== 0;
  return {
    width: '100%',
    height: '100%',
    boxSizing: 'border-box',
    borderRadius: px(input.scaledBorderRadius),
    borderWidth: px(border),
    borderStyle: border > 0 ? 'solid' : 'none',
    borderColor: (hovered && visual.hoverBorderColor) || visual.borderColor || '',
    fontSize: px(fontSize > 0 && fontSize < SMALLEST_FONT ? SMALLEST_FONT : Math.round(fontSize)),
    color: visual.fontColor || '#ffffff',
    fontWeight: FONT_WEIGHTS[visual.fontWeight ?? ''] ?? '400',
    boxShadow: hasShadow ? `${px(x)} ${px(y)} ${px(blur * input.visualScale)} ${shadowColor || 'transparent'}` : 'none',
    userSelect: 'none',
    ...stageBlurCss(blurPx),
  };
}

/** The styles that blur an element and what lies behind it. */
export function stageBlurCss(blurPx: number): StageCss {
  return blurPx > 0 ? { filter: `blur(${blurPx}px)`, backdropFilter: `blur(${blurPx}px)` } : {};
}

function innerCss({ visual, visualScale, ...input }: StageButtonLookInput, fit: string): StageCss {
  const { backgroundType, padding } = visual;
  const start = visual.backgroundColor || '#2c2c2e';
  const isGradient = backgroundType === 'gradient';
  const isBare = isGradient || backgroundType === 'none' || backgroundType === 'image';
  const defaultPadding =
    fit === 'nine_slice' ? '0px' : `${Math.round(4 * visualScale)}px ${Math.round(8 * visualScale)}px`;
  return {
    display: 'flex',
    alignItems: 'center',
    justifyContent: FLEX_ENDS[visual.textAlign ?? ''] ?? 'center',
    width: '100%',
    height: '100%',
    boxSizing: 'border-box',
    overflow: 'hidden',
    padding: padding === undefined ? defaultPadding : px(padding * visualScale),
    // The radius of the border's inner edge. With the outer radius, the page would show through at the corners.
    borderRadius: px(input.borderImageUrl ? 0 : Math.max(0, input.scaledBorderRadius - input.scaledBorderWidth)),
    backgroundColor: isBare ? 'transparent' : start,
    ...(isGradient && {
      backgroundImage: `linear-gradient(${visual.gradientAngle ?? 90}deg, ${start}, ${visual.gradientColorEnd || '#1c1c1e'})`,
    }),
  };
}

function textCss({ textAlign, lineClamp = 0 }: Partial<StageVisualConfig>, scale: number): StageCss {
  const align = textAlign || 'center';
  const room = `${Math.round(100 / scale)}%`;
  return {
    display: 'block',
    pointerEvents: 'none',
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
    wordBreak: 'break-word',
    lineHeight: '1.15',
    textAlign: align,
    // The margin shows the tails of g and y, which Chinese fonts draw below the line. The next line stays hidden.
    overflow: 'clip',
    overflowClipMargin: '0.12em',
    textOverflow: 'ellipsis',
    width: room,
    maxWidth: room,
    maxHeight: room,
    ...(scale < 1 && { flexShrink: '0', transform: `scale(${scale})`, transformOrigin: `${align} center` }),
    ...(lineClamp > 0 && { display: '-webkit-box', WebkitBoxOrient: 'vertical', WebkitLineClamp: String(lineClamp) }),
  };
}

function borderImageCss({ visual, scaledBorderWidth, borderImageUrl }: StageButtonLookInput): StageCss {
  return {
    borderStyle: 'solid',
    borderColor: 'transparent',
    borderWidth: px(scaledBorderWidth),
    borderImageSource: cssUrl(borderImageUrl),
    borderImageSlice: `${visual.borderSlice || visual.borderWidth || 0} fill`,
    borderImageWidth: px(scaledBorderWidth),
    borderImageRepeat: 'repeat',
  };
}

/** The styles that stretch a picture over an element as a nine-slice border. The picture's corners keep their shape. */
export function nineSliceCss(visual: Partial<StageVisualConfig>, scale: number, imageUrl: string): StageCss {
  const slice = { ...DEFAULT_SLICE, ...visual.nineSlice };
  const drawn = (inset: number) => Math.round(inset * scale);
  const width = {
    top: drawn(slice.top),
    right: drawn(slice.right),
    bottom: drawn(slice.bottom),
    left: drawn(slice.left),
  };
  return {
    borderStyle: 'solid',
    borderColor: 'transparent',
    borderImageSource: cssUrl(imageUrl),
    ...formatStageNineSliceCss({ slice, width, edge: 'stretch', fill: true }),
  };
}

const PICTURE_SIZES: Partial<Record<string, string>> = {
  fill: '100% 100%',
  repeat: 'auto',
  center: 'auto',
  contain: 'contain',
};

function pictureCss(url: string, fit: string): StageCss {
  return {
    backgroundImage: cssUrl(url),
    backgroundSize: PICTURE_SIZES[fit] ?? 'cover',
    backgroundPosition: fit === 'repeat' ? '0 0' : 'center',
    backgroundRepeat: fit === 'repeat' ? 'repeat' : 'no-repeat',
  };
}

export const cssUrl = (address: string) => `url(${JSON.stringify(address)})`;
