export function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}

/**
 * Moves a center so that the whole item lies in its box. A larger item is centred. Both numbers are fractions of the
 * box; 0 is its middle.
 */
export function clampCenter(center: number, size: number): number {
  return size >= 1 ? 0 : clamp(center, -0.5 + size / 2, 0.5 - size / 2);
}

export function roundTo(value: number, decimals: number): number {
  return Math.round(value * 10 ** decimals) / 10 ** decimals;
}
