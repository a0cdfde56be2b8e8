export interface Size {
  width: number;
  height: number;
}

export type ScaleMode = 'fit' | number;

/** The strip that a ruler takes at its edge of the shell. */
export const RULER_SIZE = 24;
/** Room for the device's body and some air, on both sides. */
const MARGIN = 56;
const LEAST_ROOM = 80;
/** Small devices don't fill a large screen: their pixels would show. */
const MAX_FIT_SCALE = 1.5;

export function fitScale(room: Size, device: Size, showRulers = false): number {
  const margin = showRulers ? MARGIN + RULER_SIZE : MARGIN;
  const free = (length: number) => Math.max(LEAST_ROOM, length - margin);
  return Math.min(free(room.width) / device.width, free(room.height) / device.height, MAX_FIT_SCALE);
}

const FILM_RATIO = 16 / 9;

/**
 * The next scale at which the sides that a film reaches are whole pixels long. With a part of a pixel left over, the film shines
 * through as a thin line beneath everything that darkens it.
 */
export function wholePixelScale(scale: number, { width, height }: Size): number {
  const [short, long] = width < height ? [width, height] : [height, width];
  // On a device of the film's own shape the film reaches all four sides.
  const sameShape = long * 9 === short * 16;
  const steps = sameShape ? short / 9 : long / short > FILM_RATIO ? short : long;
  return Math.max(1, Math.round(steps * scale)) / steps;
}

export interface RulerRange {
  /** Along the ruler, in screen pixels. */
  length: number;
  /** In device pixels. */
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
