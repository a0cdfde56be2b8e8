/*
 * Turns the few points of a tone curve into a table with one output for each of the 256 levels.
 * `buildLut` orders the points, gets a slope for each from `tangentsOf`, and blends the two points
 * around a level by these slopes.
 */
import { clamp } from '#core';
import type { Curve } from './adjustments.ts';

export const clamp255 = (value: number): number => Math.round(clamp(value, 0, 255));

/** Returns the output level for each input level, on a monotone cubic curve through the points (Fritsch–Carlson). */
export function buildLut(curve: Curve): Uint8Array {
  // Of two points with the same x the later one wins, so no span below is 0.
  const points = [...new Map(curve.map(({ x, y }) => [x, y]))].sort(([a], [b]) => a - b);
  if (points.length === 0) return Uint8Array.from({ length: 256 }, (_, level) => level);
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  const slopes = tangentsOf(xs, ys);
  return Uint8Array.from({ length: 256 }, (_, level) => {
    const k = xs.findLastIndex((x) => x <= level);
    // Before the first point and from the last one on, the curve stays flat.
    if (k < 0 || k === xs.length - 1) return clamp255(ys[Math.max(0, k)]!);
    const span = xs[k + 1]! - xs[k]!;
    const t = (level - xs[k]!) / span;
    return clamp255(
      (2 * t ** 3 - 3 * t ** 2 + 1) * ys[k]! +
        (t ** 3 - 2 * t ** 2 + t) * span * slopes[k]! +
        (-2 * t ** 3 + 3 * t ** 2) * ys[k + 1]! +
        (t ** 3 - t ** 2) * span * slopes[k + 1]!,
    );
  });
}

function tangentsOf(xs: number[], ys: number[]): number[] {
  const secants = xs.slice(1).map((x, k) => (ys[k + 1]! - ys[k]!) / (x - xs[k]!));
  const slopes = xs.map((_, k) => {
    const [before, after] = [secants[k - 1], secants[k]];
    if (before === undefined || after === undefined) return before ?? after ?? 0;
    return before * after <= 0 ? 0 : (before + after) / 2;
  });
  secants.forEach((secant, k) => {
    // With secants 1 and 9 the slopes are 1, 5 and 9. The first span's steepness is about 5.1, so
    // its slopes shrink to about 0.59 and 2.94. On a level span the factor becomes 0.
    const steepness = secant === 0 ? Infinity : Math.hypot(slopes[k]! / secant, slopes[k + 1]! / secant);
    if (steepness <= 3) return;
    slopes[k]! *= 3 / steepness;
    slopes[k + 1]! *= 3 / steepness;
  });
  return slopes;
}
