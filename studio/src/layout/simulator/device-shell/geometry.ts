export interface Size {
  width: number;
  height: number;
}

export type ScaleMode = 'fit' | number;

/** The strip that a ruler takes at its edge of the shell. */
export const RULER_SIZE = 24;
/** Room for the device's body and a margin, both sides together. */
const MARGIN = 56;
const LEAST_ROOM = 80;
/** The largest automatic scale. The author can choose a larger one. */
const MAX_FIT_SCALE = 1.5;

export function fitScale(room: Size, device: Size, showRulers = false): number {
  const margin = showRulers ? MARGIN + RULER_SIZE : MARGIN;
  const free = (length: number) => Math.max(LEAST_ROOM, length - margin);
  return Math.min(free(room.width) / device.width, free(room.height) / device.height, MAX_FIT_SCALE);
}

const FILM_RATIO = 16 / 9;

/**
 * Rounds the scale so that a 16:9 video in the device's orientation spans whole pixels between the sides that it
 * reaches. Else a dark layer over the video would leave a thin bright line at the edge.
 */
export function wholePixelScale(scale: number, { width, height }: Size): number {
  const [short, long] = width < height ? [width, height] : [height, width];
  // On a 16:9 device the video reaches all four sides.
  const sameShape = long * 9 === short * 16;
  const steps = sameShape ? short / 9 : long / short > FILM_RATIO ? short : long;
  return Math.max(1, Math.round(steps * scale)) / steps;
}

export interface RulerRange {
  /** The ruler's length in screen pixels. */
  length: number;
  /** The device's side in device pixels. */
  deviceSize: number;
  scale: number;
  /** Where the device's centre lies along the ruler. */
  offset: number;
}

export interface RulerTick {
  at: number;
  size: number;
  label?: string;
}

export function rulerTicks({ length, deviceSize, scale, offset }: RulerRange): RulerTick[] {
  const centre = deviceSize / 2;
  const first = Math.floor((centre - Math.ceil(offset / scale) - 100) / 50) * 50;
  const last = centre + Math.ceil((length - offset) / scale) + 100;
  const ticks: RulerTick[] = [];
  for (let pixel = first; pixel <= last; pixel += 10) {
    const at = offset + (pixel - centre) * scale;
    if (at < 0 || at > length) continue;
    if (pixel % 100 === 0) ticks.push({ at, size: 12, label: String(pixel) });
    else ticks.push({ at, size: pixel % 50 === 0 ? 8 : 4 });
  }
  return ticks;
}
