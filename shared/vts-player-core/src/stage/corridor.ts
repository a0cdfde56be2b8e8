/** The corridor in which a damped sticker is dragged to its target, for the studio and the game. */
import type { StageDraggableConfig } from '#schema';
import { clamp } from './clamp.ts';

type Damping = NonNullable<StageDraggableConfig['damping']>;

export function resolveDampingStretchLimit(baseMaxStretch: number, intensity: number): number {
  const level = clamp(intensity, 1, 10);
  const factor = level <= 5 ? 2 - (level - 1) / 4 : 1 - (0.75 * (level - 5)) / 5;
  return Math.max(0.005, baseMaxStretch * factor);
}

export interface CorridorRadii {
  /** The radius of the circle that stands for the sticker's box. */
  own: number;
  /** Within this distance the sticker moves freely. */
  comfort: number;
  /** The sticker can't be pulled beyond this distance. */
  limit: number;
}

export function resolveCorridorRadii(
  { width, height }: { width: number; height: number },
  { corridorHalfWidth, maxStretch, intensity }: Damping,
): CorridorRadii {
  const own = Math.max(Math.min(width, height) / 2, Math.max(width, height) / 4);
  const comfort = Math.max(0.005, own * (1 + corridorHalfWidth));
  return { own, comfort, limit: comfort * (1 + resolveDampingStretchLimit(maxStretch, intensity) / 2) };
}
