/** Adjustments, filters and turns of a whole picture, and their CSS for the quick preview. */
import type { Size } from './pictures.ts';

export interface CurvePoint {
  x: number;
  y: number;
}
export type Curve = readonly CurvePoint[];
export type CurveSet = Record<'master' | 'r' | 'g' | 'b', Curve>;

export const DEFAULT_CURVE: Curve = [
  { x: 0, y: 0 },
  { x: 255, y: 255 },
];
export const DEFAULT_CURVES: CurveSet = { master: DEFAULT_CURVE, r: DEFAULT_CURVE, g: DEFAULT_CURVE, b: DEFAULT_CURVE };

const isCurveDefault = (curve: Curve): boolean =>
  curve.length === 2 && curve.every(({ x, y }, index) => x === index * 255 && y === x);

export const isCurvesActive = (curves: CurveSet): boolean => !Object.values(curves).every(isCurveDefault);

/** `center` is the band's hue in degrees. */
export const HSL_CHANNELS = [
  { key: 'red', center: 0, label: '红', swatch: '#ef4444' },
  { key: 'yellow', center: 60, label: '黄', swatch: '#eab308' },
  { key: 'green', center: 120, label: '绿', swatch: '#22c55e' },
  { key: 'cyan', center: 180, label: '青', swatch: '#06b6d4' },
  { key: 'blue', center: 240, label: '蓝', swatch: '#3b82f6' },
  { key: 'magenta', center: 300, label: '品红', swatch: '#d946ef' },
] as const;

export type HslChannel = (typeof HSL_CHANNELS)[number]['key'];
/** Each from -100 to 100. */
export type HslShift = Record<'h' | 's' | 'l', number>;
export type HslAdjust = Record<HslChannel, HslShift>;

export const DEFAULT_HSL_CHANNEL: HslShift = { h: 0, s: 0, l: 0 };
export const DEFAULT_HSL = Object.fromEntries(HSL_CHANNELS.map(({ key }) => [key, DEFAULT_HSL_CHANNEL])) as HslAdjust;

export const isShifted = ({ h, s, l }: HslShift): boolean => h !== 0 || s !== 0 || l !== 0;
export const isHslActive = (hsl: HslAdjust): boolean => Object.values(hsl).some(isShifted);

const slider = <Key extends string>(key: Key, label: string, min: number, max: number, unit = '', step = 1) => ({
  key,
  label,
  min,
  max,
  unit,
  step,
});

export const ADJUST_GROUPS = [
  {
    id: 'light',
    label: '光感',
    sliders: [
      slider('brightness', '亮度', 0, 200, '%'),
      slider('contrast', '对比度', 0, 200, '%'),
      slider('highlights', '高光', -100, 100),
      slider('shadows', '阴影', -100, 100),
      slider('clarity', '清晰度', -100, 100),
    ],
  },
  {
    id: 'color',
    label: '颜色',
    sliders: [
      slider('saturate', '饱和度', 0, 200, '%'),
      slider('hueRotate', '色相', 0, 360, '°'),
      slider('warmth', '色温', -100, 100),
    ],
  },
  {
    id: 'texture',
    label: '质感',
    sliders: [
      slider('sharpen', '锐化', 0, 100),
      slider('vignette', '暗角', 0, 100),
      slider('grain', '颗粒', 0, 100),
      slider('pixelate', '像素化', 0, 100),
      slider('blur', '模糊', 0, 10, '', 0.1),
    ],
  },
] as const;

export type AdjustSlider = (typeof ADJUST_GROUPS)[number]['sliders'][number];
export type AdjustKey = AdjustSlider['key'];
export const ADJUST_SLIDERS = ADJUST_GROUPS.flatMap(({ sliders }): readonly AdjustSlider[] => sliders);

export interface AdjustSettings extends Record<AdjustKey, number> {
  hsl: HslAdjust;
  curves: CurveSet;
}

export const DEFAULT_ADJUST: AdjustSettings = {
  brightness: 100,
  contrast: 100,
  saturate: 100,
  hueRotate: 0,
  blur: 0,
  warmth: 0,
  sharpen: 0,
  vignette: 0,
  grain: 0,
  pixelate: 0,
  highlights: 0,
  shadows: 0,
  clarity: 0,
  hsl: DEFAULT_HSL,
  curves: DEFAULT_CURVES,
};

export const needsTonePass = ({ highlights, shadows, clarity, hsl, curves }: AdjustSettings): boolean =>
  highlights !== 0 || shadows !== 0 || clarity !== 0 || isHslActive(hsl) || isCurvesActive(curves);

/** Whether there is an adjustment that CSS shows only roughly or not at all, so that the preview needs baked pixels. */
export const needsPixels = (adjust: AdjustSettings): boolean =>
  adjust.blur + adjust.sharpen + adjust.vignette + adjust.grain + adjust.pixelate > 0 || needsTonePass(adjust);

export const isAdjusted = (adjust: AdjustSettings): boolean =>
  adjust !== DEFAULT_ADJUST &&
  (ADJUST_SLIDERS.some(({ key }) => adjust[key] !== DEFAULT_ADJUST[key]) || needsTonePass(adjust));

export const FILTER_PRESETS = [
  { key: 'none', label: '原图', css: '' },
  { key: 'bw', label: '黑白', css: 'grayscale(1)' },
  { key: 'sepia', label: '复古', css: 'sepia(0.7) contrast(1.1)' },
  { key: 'warm', label: '暖色', css: 'sepia(0.3) saturate(1.3) hue-rotate(-10deg)' },
  {
    key: 'cold',
    label: '冷色',
    css: 'hue-rotate(180deg) sepia(0.4) saturate(1.3) hue-rotate(180deg) brightness(0.95)',
  },
  { key: 'film', label: '电影感', css: 'contrast(1.15) saturate(1.1) brightness(0.95) sepia(0.15)' },
  { key: 'vivid', label: '鲜艳', css: 'saturate(1.6) contrast(1.1)' },
  { key: 'fade', label: '褪色', css: 'saturate(0.6) contrast(0.9) brightness(1.05)' },
  { key: 'dramatic', label: '黑金', css: 'grayscale(1) contrast(1.4) brightness(0.8) sepia(0.6) saturate(1.8)' },
] as const;

export type FilterKey = (typeof FILTER_PRESETS)[number]['key'];

export interface TransformSettings {
  /** Degrees clockwise, in quarter turns. The picture is mirrored first. */
  rotation: number;
  flipH: boolean;
  flipV: boolean;
}

export const DEFAULT_TRANSFORM: TransformSettings = { rotation: 0, flipH: false, flipV: false };

export const isTransformed = ({ rotation, flipH, flipV }: TransformSettings): boolean =>
  rotation !== 0 || flipH || flipV;

/** Whether the turn swaps width and height. */
export const isOnItsSide = ({ rotation }: TransformSettings): boolean => rotation % 180 !== 0;

/** Returns the flip setting for a direction on the screen. Both settings are swapped if the picture is on its side. */
export const flipAsShown = (transform: TransformSettings, direction: 'across' | 'upDown'): 'flipH' | 'flipV' =>
  (direction === 'across') === isOnItsSide(transform) ? 'flipV' : 'flipH';

/** The unit of lengths such as the blur radius. With it, effects look the same in all opened pictures above 500 pixels. */
export const lengthUnitOf = ({ width, height }: Size): number => Math.max(500, width, height) / 1000;

/** Returns the blur radius in pixels. */
export const blurRadiusOf = ({ blur }: AdjustSettings, lengthUnit: number): number => 2 * blur * lengthUnit;

/** Builds the CSS filter. Blur needs a length unit, and sharpening the id of an SVG filter. */
export function buildCssFilter(adjust: AdjustSettings, preset: FilterKey, lengthUnit = 0, sharpenId = ''): string {
  const { brightness, contrast, saturate, hueRotate, warmth, sharpen } = adjust;
  const blurRadius = blurRadiusOf(adjust, lengthUnit);
  return joinTerms([
    brightness !== 100 && `brightness(${brightness}%)`,
    contrast !== 100 && `contrast(${contrast}%)`,
    saturate !== 100 && `saturate(${saturate}%)`,
    hueRotate !== 0 && `hue-rotate(${hueRotate}deg)`,
    warmth !== 0 && warmthTerms(warmth),
    blurRadius > 0 && `blur(${blurRadius}px)`,
    sharpen > 0 && sharpenId && `url(#${sharpenId})`,
    FILTER_PRESETS.find(({ key }) => key === preset)?.css,
  ]);
}

/** Returns CSS filters for a warmer or colder picture. For a colder one, hues are turned by 180° before and after. */
function warmthTerms(warmth: number): string {
  const amount = Math.abs(warmth);
  // Takes hundredths, since 0.285 is stored slightly too small and would be rounded down.
  const fixed = (hundredths: number, decimals: number) =>
    (Math.round((hundredths * 10 ** decimals) / 100) / 10 ** decimals).toFixed(decimals);
  const tint = `sepia(${fixed(amount / 2, 2)}) saturate(${fixed(10_000 + 30 * amount, 0)}%)`;
  return warmth > 0
    ? `${tint} hue-rotate(-${fixed(8 * amount, 1)}deg)`
    : `hue-rotate(180deg) ${tint} hue-rotate(180deg)`;
}

export const buildCssTransform = ({ rotation, flipH, flipV }: TransformSettings): string =>
  joinTerms([rotation !== 0 && `rotate(${rotation}deg)`, flipH && 'scaleX(-1)', flipV && 'scaleY(-1)']);

const joinTerms = (terms: (string | false | undefined)[]) => terms.filter(Boolean).join(' ');
