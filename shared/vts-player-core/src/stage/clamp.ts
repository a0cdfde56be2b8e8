export function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}

/** Keeps the whole of something inside its box; both are shares of the box, whose middle is 0. */
export function clampCenter(center: number, size: number): number {
  return size >= 1 ? 0 : clamp(center, -0.5 + size / 2, 0.5 - size / 2);
}

export function roundTo(value: number, decimals: number): number {
  return Math.round(value * 10 ** decimals) / 10 ** decimals;
}
