/** Converts looks, as authors set them, to numbers and CSS at the scale of a renderer. */
import { DEFAULT_INTERACTION_LAYOUT, type InteractionLayout, type StageVisualConfig } from '#schema';
import { clamp } from './clamp.ts';

/**
 * Every notation ends in this one shape, so a renderer needs no parser of its own. The colour
 * channels are whole numbers here, while alpha stays a fraction.
 */
export interface StageColor {
  /** From 0 to 255. */
  r: number;
  g: number;
  b: number;
  /** From 0 to 1. */
  a: number;
}

/**
 * Keys have to be in lower case, since the parser lowers its text before the lookup, and values
 * have to be hexadecimal, since they go to `hexColor`.
 */
const NAMED_COLORS: Readonly<Record<string, string>> = {
  black: '#000000',
  white: '#ffffff',
  red: '#ff0000',
  green: '#008000',
  blue: '#0000ff',
  gray: '#808080',
  grey: '#808080',
  silver: '#c0c0c0',
  yellow: '#ffff00',
  orange: '#ffa500',
  purple: '#800080',
  cyan: '#00ffff',
  magenta: '#ff00ff',
};

/**
 * Shared by several results, so callers get a spread copy; `Readonly` binds the compiler only, and
 * a write to the shared object would change later results.
 */
const TRANSPARENT: Readonly<StageColor> = { r: 0, g: 0, b: 0, a: 0 };

function hexColor(text: string): StageColor | undefined {
  // Exactly 3, 4, 6 or 8 digits pass, so the steps below need no check of their own for length or
  // for stray characters.
  if (!/^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(text)) return undefined;
  const digits = text.slice(1);
  // Short forms double each digit: `#f80` becomes `ff8800`, which splits into `ff`, `88` and `00`.
  const pairs = (digits.length < 6 ? digits.replace(/./g, '$&$&') : digits).match(/../g) ?? [];
  // Without a fourth pair, alpha falls back to 255 and the colour is opaque. `#00000080` gives 128
  // / 255, about 0.5.
  const [r = 0, g = 0, b = 0, alpha = 255] = pairs.map((pair) => Number.parseInt(pair, 16));
  return { r, g, b, a: alpha / 255 };
}

/**
 * Holds exactly one capturing group, so that its four uses below yield groups 1 to 4 in the order
 * of the channels. Spaces around the number stay outside the group.
 */
const COMPONENT = String.raw`\s*(-?(?:\d+\.?\d*|\.\d+)%?)\s*`;
/**
 * Commas are required, so `rgb(1 2 3)` doesn't match. The fourth component is optional under both
 * names, `rgb` and `rgba`.
 */
const RGB_FUNCTION = new RegExp(String.raw`^rgba?\(${COMPONENT},${COMPONENT},${COMPONENT}(?:,${COMPONENT})?\)$`);

/** Reads hexadecimal, `rgb()` and some named colours. Undefined for any other notation or name. */
export function parseCssColor(text: string | null | undefined): StageColor | undefined {
  const written = text?.trim().toLowerCase() ?? '';
  // An absent or blank colour is a valid, fully transparent one; undefined is kept for text that
  // can't be read.
  if (written === '' || written === 'transparent' || written === 'none') return { ...TRANSPARENT };
  // `Object.hasOwn` keeps out names that each object inherits, such as `constructor`.
  if (Object.hasOwn(NAMED_COLORS, written)) return hexColor(NAMED_COLORS[written]!);
  if (written.startsWith('#')) return hexColor(written);

  // Without a match the three channels are empty texts, which `readComponent` turns into
  // undefined, so unknown notations fail at the check below. A missing alpha means opaque.
  const [, red = '', green = '', blue = '', alpha = '1'] = RGB_FUNCTION.exec(written) ?? [];
  const [r, g, b] = [red, green, blue].map((channel) => readComponent(channel, 255));
  const a = readComponent(alpha, 1);
  if (r === undefined || g === undefined || b === undefined || a === undefined) return undefined;
  // Percentages may give fractions: `50%` is 127.5 and becomes 128. Alpha is left unrounded.
  return { r: Math.round(r), g: Math.round(g), b: Math.round(b), a };
}

/**
 * Reads a number, or a percentage as a share of `full`, and limits it to the range from 0 to
 * `full`: with 255, `300` gives 255 and `-5` gives 0.
 */
function readComponent(component: string, full: number): number | undefined {
  const value = component.endsWith('%') ? (Number.parseFloat(component) * full) / 100 : Number.parseFloat(component);
  return Number.isFinite(value) ? clamp(value, 0, full) : undefined;
}

type Visual = Partial<StageVisualConfig> | null | undefined;

/**
 * The glow's blur is 14 px at scale 1 and 7 px at 0.5, but at least 1 px on tiny surfaces. The
 * geometry module takes its glow size from here too, so both agree.
 */
export function glowBlur(scale: number): number {
  return Math.max(1, Math.round(14 * scale));
}

/**
 * The literal zeros make the compiler reject a shifted or spread glow.
 */
export interface StageGlowRecipe {
  color: string;
  rgba: StageColor;
  offsetX: 0;
  offsetY: 0;
  blur: number;
  sigma: number;
  spread: 0;
  radius: 0;
  visible: boolean;
}

/**
 * Gives the glow twice: `color` keeps the authored text for CSS, and `rgba` holds the numbers,
 * fully transparent where the text can't be parsed. Sigma is half of the blur, so scale 1 gives 14
 * and 7.
 */
export function resolveStageGlowRecipe(visual: Visual, { scale }: { scale: number }): StageGlowRecipe {
  const color = visual?.glowColor || 'transparent';
  const blur = glowBlur(scale);
  return {
    color,
    rgba: parseCssColor(color) ?? { ...TRANSPARENT },
    offsetX: 0,
    offsetY: 0,
    blur,
    sigma: blur / 2,
    spread: 0,
    radius: 0,
    visible: Boolean(visual?.glowColor),
  };
}

export interface StageFilterRecipe {
  blurPx: number;
  sigma: number;
  visible: boolean;
}

export function resolveStageFilterRecipe(visual: Visual, { scale }: { scale: number }): StageFilterRecipe {
  const authored = visual?.blur ?? 0;
  // Unlike the glow, a blur has no minimum: 3 at scale 0.1 rounds to 0 and the filter counts as
  // invisible.
  const blurPx = authored > 0 ? Math.round(authored * scale) : 0;
  return { blurPx, sigma: blurPx / 2, visible: blurPx > 0 };
}

export interface StageEdges {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export const DEFAULT_SLICE: Readonly<StageEdges> = { top: 12, right: 12, bottom: 12, left: 12 };

export interface StageNineSliceRecipe {
  /** Insets into the source image, in its own pixels. */
  slice: StageEdges;
  /** The borders as drawn. */
  width: StageEdges;
  edge: 'stretch';
  fill: true;
}

/**
 * Slices stay in pixels of the source image; only the drawn widths follow the scale. With the
 * default slice of 12 at scale 2, a border wants 24 px, but a box 40 px high limits top and bottom
 * to 20 each.
 */
export function resolveStageNineSliceRecipe(
  visual: Visual,
  box: { scale: number; width: number; height: number },
): StageNineSliceRecipe {
  const authored = visual?.nineSlice;
  // Each edge falls back by itself, and an authored 0 is kept.
  const slice: StageEdges = {
    top: numberOr(authored?.top, DEFAULT_SLICE.top),
    right: numberOr(authored?.right, DEFAULT_SLICE.right),
    bottom: numberOr(authored?.bottom, DEFAULT_SLICE.bottom),
    left: numberOr(authored?.left, DEFAULT_SLICE.left),
  };
  const scale = numberOr(box.scale, 1);
  // Each border takes at most half of the box, so that opposite borders never overlap.
  const halfWidth = numberOr(box.width, 0) / 2;
  const halfHeight = numberOr(box.height, 0) / 2;
  const width: StageEdges = {
    top: Math.min(slice.top * scale, halfHeight),
    right: Math.min(slice.right * scale, halfWidth),
    bottom: Math.min(slice.bottom * scale, halfHeight),
    left: Math.min(slice.left * scale, halfWidth),
  };
  return { slice, width, edge: 'stretch', fill: true };
}

export interface StageNineSliceStyle {
  borderWidth: string;
  borderImageSlice: string;
  borderImageRepeat: string;
}

/**
 * Slice numbers carry no unit, because CSS then reads them as pixels of a raster image. The word
 * `fill` keeps the middle of the image, which CSS would otherwise drop.
 */
export function formatStageNineSliceCss({ slice, width, edge }: StageNineSliceRecipe): StageNineSliceStyle {
  return {
    borderWidth: `${width.top}px ${width.right}px ${width.bottom}px ${width.left}px`,
    borderImageSlice: `${slice.top} ${slice.right} ${slice.bottom} ${slice.left} fill`,
    borderImageRepeat: edge,
  };
}

export interface StageProgressVisualGeometry {
  border: number;
  outerRadius: number;
  innerRadius: number;
  innerWidth: number;
  innerHeight: number;
}

export function computeStageProgressVisualGeometry(
  width: number,
  height: number,
  borderWidth: number,
  radius: number,
): StageProgressVisualGeometry {
  const outerWidth = Math.max(0, width);
  const outerHeight = Math.max(0, height);
  // Half of the short side limits border and radius alike. A bar of 100 by 20 with border 3 and
  // radius 30 gets an outer radius of 10, an inner one of 7 and an inside of 94 by 14.
  const half = Math.min(outerWidth, outerHeight) / 2;
  const border = clamp(borderWidth, 0, half);
  const outerRadius = clamp(radius, 0, half);
  return {
    border,
    outerRadius,
    innerRadius: Math.max(0, outerRadius - border),
    innerWidth: Math.max(0, outerWidth - 2 * border),
    innerHeight: Math.max(0, outerHeight - 2 * border),
  };
}

export interface StageProgressTrackStyle extends Partial<StageNineSliceStyle> {
  position: 'absolute';
  left: number;
  top: number;
  width: string;
  height: string;
  boxSizing: 'border-box';
  pointerEvents: 'none';
  backgroundColor: string;
  backgroundImage?: string;
  backgroundSize?: string;
  backgroundRepeat?: string;
  backgroundPosition?: string;
  borderStyle?: string;
  borderColor?: string;
  borderImageSource?: string;
}

/**
 * Builds one base style and adds to it by background type. `width` and `height` are the track's
 * pixels, needed only to limit nine-slice borders; the style itself fills its parent.
 */
export function resolveStageProgressTrackStyle(
  visual: StageVisualConfig,
  imageUrl: string | null | undefined,
  visualScale: number,
  width: number,
  height: number,
): StageProgressTrackStyle {
  const { backgroundType, backgroundColor, imageFit } = visual;
  const base: StageProgressTrackStyle = {
    position: 'absolute',
    left: 0,
    top: 0,
    width: '100%',
    height: '100%',
    boxSizing: 'border-box',
    pointerEvents: 'none',
    backgroundColor: backgroundType === 'none' ? 'transparent' : backgroundColor,
  };
  if (backgroundType === 'gradient') {
    // In CSS, 90 degrees runs from left to right.
    const angle = visual.gradientAngle ?? 90;
    return { ...base, backgroundImage: `linear-gradient(${angle}deg, ${backgroundColor}, ${visual.gradientColorEnd})` };
  }
  // An image without a URL falls back to the plain background colour.
  if (backgroundType !== 'image' || !imageUrl) return base;

  // `JSON.stringify` adds the quotes and escapes those inside, so a URL with spaces or brackets
  // stays one CSS string.
  const image = `url(${JSON.stringify(imageUrl)})`;
  if (imageFit === 'nine_slice') {
    const recipe = resolveStageNineSliceRecipe(visual, { scale: visualScale, width, height });
    // A nine-slice image is drawn as the border, which needs a style, as CSS gives a border
    // without one no width.
    return {
      ...base,
      borderStyle: 'solid',
      borderColor: 'transparent',
      borderImageSource: image,
      ...formatStageNineSliceCss(recipe),
    };
  }
  // Any fit other than `fill` or `contain` is shown as `cover`.
  return {
    ...base,
    backgroundImage: image,
    backgroundSize: imageFit === 'fill' ? '100% 100%' : imageFit === 'contain' ? 'contain' : 'cover',
    backgroundRepeat: 'no-repeat',
    backgroundPosition: 'center',
  };
}

/**
 * Keeps 0 and negative numbers, but replaces NaN, infinities and numbers written as text.
 */
export function numberOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback;
}

/** The colour of the countdown's bar, which turns red in the last fifth of the time. */
export const countdownColorAt = ({ countdownColor }: InteractionLayout, part: number): string =>
  part <= 0.2 ? '#ef4444' : countdownColor || DEFAULT_INTERACTION_LAYOUT.countdownColor;
