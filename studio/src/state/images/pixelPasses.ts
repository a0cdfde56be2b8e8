/** Loops over a picture's RGBA bytes. They handle millions of pixels, so they create no object for a pixel. */
import { type AdjustSettings, HSL_CHANNELS, type HslAdjust, isCurvesActive, isShifted } from './adjustments.ts';
import { buildLut } from './toneCurve.ts';

/** Sharpens a picture by increasing each colour's difference from its blurred surroundings. Alpha stays the same. */
export function sharpenImageData(pixels: Uint8ClampedArray, blurred: Uint8ClampedArray, amount: number): void {
  for (let at = 0; at < pixels.length; at++) {
    if (at % 4 < 3) pixels[at]! += 4 * amount * (pixels[at]! - blurred[at]!);
  }
}

/** Applies clarity (against a blurred copy), then highlights and shadows, colour bands and curves. */
export function applyTone(pixels: Uint8ClampedArray, adjust: AdjustSettings, blurred?: Uint8ClampedArray): void {
  const clarity = (0.8 * adjust.clarity) / 100;
  const highlights = (adjust.highlights / 100) * 80;
  const shadows = (adjust.shadows / 100) * 80;
  const bands = computeHslWeights(adjust.hsl);
  const levels = isCurvesActive(adjust.curves) ? joinCurves(adjust) : undefined;
  const shifted = new Float64Array(3);

  for (let at = 0; at < pixels.length; at += 4) {
    let r = pixels[at]!;
    let g = pixels[at + 1]!;
    let b = pixels[at + 2]!;
    if (blurred) {
      r += (r - blurred[at]!) * clarity;
      g += (g - blurred[at + 1]!) * clarity;
      b += (b - blurred[at + 2]!) * clarity;
    }
    if (highlights !== 0 || shadows !== 0) {
      const light = (0.299 * r + 0.587 * g + 0.114 * b) / 255;
      const lift = highlights * light * light + shadows * (1 - light) * (1 - light);
      r += lift;
      g += lift;
      b += lift;
    }
    r = within(r, 255);
    g = within(g, 255);
    b = within(b, 255);
    if (bands.length > 0 && shiftHsl(r / 255, g / 255, b / 255, bands, shifted)) {
      r = within(shifted[0]!, 255);
      g = within(shifted[1]!, 255);
      b = within(shifted[2]!, 255);
    }
    pixels[at] = levels ? levels[r | 0]! : r;
    pixels[at + 1] = levels ? levels[256 + (g | 0)]! : g;
    pixels[at + 2] = levels ? levels[512 + (b | 0)]! : b;
  }
}

const within = (value: number, most: number) => (value < 0 ? 0 : value > most ? most : value);

/** Joins the lookup tables of red, green and blue in one array. Each of them contains the master curve too. */
function joinCurves({ curves }: AdjustSettings): Uint8Array {
  const master = [...buildLut(curves.master)];
  const channels = [curves.r, curves.g, curves.b].map(buildLut);
  return Uint8Array.from(channels.flatMap((table) => master.map((level) => table[level]!)));
}

/** Returns four numbers for each colour band that is adjusted: its hue, and the shifts of h, s and l. */
const computeHslWeights = (hsl: HslAdjust): Float64Array =>
  Float64Array.from(
    HSL_CHANNELS.flatMap(({ key, center }) =>
      isShifted(hsl[key]) ? [center, hsl[key].h, hsl[key].s, hsl[key].l] : [],
    ),
  );

/** Shifts a pixel's hue, saturation and lightness. Takes channels 0 to 1, writes 0 to 255. False if no band applies. */
function shiftHsl(r: number, g: number, b: number, bands: Float64Array, out: Float64Array): boolean {
  const max = r > g ? (r > b ? r : b) : g > b ? g : b;
  const min = r < g ? (r < b ? r : b) : g < b ? g : b;
  const spread = max - min;
  if (spread === 0) return false;
  let hue: number;
  if (max === r) hue = ((g - b) / spread + (g < b ? 6 : 0)) / 6;
  else hue = (max === g ? (b - r) / spread + 2 : (r - g) / spread + 4) / 6;

  let moreHue = 0;
  let moreSaturation = 0;
  let moreLight = 0;
  for (let at = 0; at < bands.length; at += 4) {
    const apart = Math.abs(hue * 360 - bands[at]!);
    const weight = 1 - (apart > 180 ? 360 - apart : apart) / 60;
    if (weight <= 0) continue;
    moreHue += bands[at + 1]! * weight;
    moreSaturation += bands[at + 2]! * weight;
    moreLight += bands[at + 3]! * weight;
  }
  if (moreHue === 0 && moreSaturation === 0 && moreLight === 0) return false;

  const lightBefore = (max + min) / 2;
  const saturationBefore = spread / (lightBefore > 0.5 ? 2 - max - min : max + min);
  const saturation = within(saturationBefore * (1 + moreSaturation / 100), 1);
  // Pixels with little colour hardly change in lightness, since their hue is only noise.
  const light = within(lightBefore + (moreLight / 200) * within(4 * spread, 1) ** 2, 1);
  hue += moreHue / 360 + 1;
  hue -= Math.floor(hue);
  const high = light < 0.5 ? light * (1 + saturation) : light + saturation - light * saturation;
  const low = 2 * light - high;
  out[0] = 255 * channelAt(hue + 1 / 3, low, high);
  out[1] = 255 * channelAt(hue, low, high);
  out[2] = 255 * channelAt(hue - 1 / 3, low, high);
  return true;
}

function channelAt(hue: number, low: number, high: number): number {
  const t = hue < 0 ? hue + 1 : hue > 1 ? hue - 1 : hue;
  if (t < 1 / 6) return low + (high - low) * 6 * t;
  if (t < 1 / 2) return high;
  return t < 2 / 3 ? low + (high - low) * (2 / 3 - t) * 6 : low;
}

/** Adds film grain. A grain is 1/2000 of the longer side, so the preview shows the same grains as the file. */
export function applyGrain({ data, width, height }: ImageData, grain: number, lengthUnit: number): void {
  const amplitude = (grain / 100) * 40;
  const hashesAlong = (length: number, factor: number) =>
    Int32Array.from({ length }, (_, i) => Math.imul(Math.round((2 * i) / lengthUnit) + 1, factor));
  const columns = hashesAlong(width, 374_761_393);
  const rows = hashesAlong(height, 668_265_263);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      const noise = deterministicGrainNoise(columns[x]! ^ rows[y]!) * amplitude;
      data[at]! += noise;
      data[at + 1]! += noise;
      data[at + 2]! += noise;
    }
  }
}

/** Returns noise from -1 to 1. The same place always gets the same value. */
function deterministicGrainNoise(place: number): number {
  const mixed = Math.imul(place ^ (place >>> 13), 1_274_126_177);
  return (((mixed ^ (mixed >>> 16)) >>> 0) / 4_294_967_295) * 2 - 1;
}
