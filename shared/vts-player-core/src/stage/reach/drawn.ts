/** Entities as they are drawn, and the rectangles that they take on the surface. */
import type { StageEntity } from '#schema';
import { clamp } from '../clamp.ts';
import {
  centreOf,
  computeStageEntityGeometry,
  type StageBox,
  type StageEntityGeometry,
  type StagePoint,
} from '../geometry.ts';

/** `grown`: factors by which the entity is drawn larger than stored, for a finger, or smaller, to fit the screen. */
export interface PresentedEntity extends StageEntity {
  grown?: { width: number; height: number };
}

/** The geometry of an entity at the size at which it is drawn. */
export function drawnGeometry(
  entity: PresentedEntity,
  targetBox: StageBox,
  baseBox?: StageBox | null,
): StageEntityGeometry {
  const stored = computeStageEntityGeometry(entity, targetBox, baseBox);
  if (!entity.grown) return stored;
  const { width, height } = entity.grown;
  const [pixelW, pixelH] = [Math.round(stored.pixelW * width), Math.round(stored.pixelH * height)];
  const { x, y } = centreOf(entity.transform, targetBox);
  const scale = entity.visual.normalizeVisual === false ? 1 : Math.max(width, height);
  return {
    pixelX: Math.round(x - pixelW / 2),
    pixelY: Math.round(y - pixelH / 2),
    pixelW,
    pixelH,
    visualScale: stored.visualScale * scale,
    scaledFontSize: stored.scaledFontSize * scale,
    scaledBorderRadius: Math.round(stored.scaledBorderRadius * scale),
    scaledBorderWidth: Math.round(stored.scaledBorderWidth * scale),
    scaledGlowPx: stored.scaledGlowPx * scale,
    blurPx: stored.blurPx * scale,
  };
}

/** A rectangle by its centre. */
export interface Extent extends StagePoint {
  width: number;
  height: number;
}

export interface Room extends StageBox {
  /** The corner under the player's own buttons, where viewers can't press. */
  controls: Extent;
  question?: Extent | undefined;
}

/** The rectangle that an entity covers, with its rotation. */
export function extentOf({ pixelX, pixelY, pixelW, pixelH }: StageEntityGeometry, rotation = 0): Extent {
  const angle = (rotation * Math.PI) / 180;
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))];
  return {
    x: pixelX + pixelW / 2,
    y: pixelY + pixelH / 2,
    width: pixelW * cos + pixelH * sin,
    height: pixelW * sin + pixelH * cos,
  };
}

export function extentOfAll(extents: readonly Extent[]): Extent {
  const left = Math.min(...extents.map(({ x, width }) => x - width / 2));
  const top = Math.min(...extents.map(({ y, height }) => y - height / 2));
  const width = Math.max(...extents.map((extent) => extent.x + extent.width / 2)) - left;
  const height = Math.max(...extents.map((extent) => extent.y + extent.height / 2)) - top;
  return { x: left + width / 2, y: top + height / 2, width, height };
}

/** How far two rectangles must move apart along an axis, so as not to overlap. Negative if there is a gap. */
export const overlapOf = (a: Extent, b: Extent, axis: 'x' | 'y') =>
  axis === 'x' ? (a.width + b.width) / 2 - Math.abs(a.x - b.x) : (a.height + b.height) / 2 - Math.abs(a.y - b.y);

/** Whether two rectangles overlap by more than a pixel, since rounding may make neighbours touch. */
export const isOver = (a: Extent, b: Extent) => overlapOf(a, b, 'x') > 1 && overlapOf(a, b, 'y') > 1;

const within = (centre: number, size: number, from: number, length: number) =>
  size >= length ? from + length / 2 : clamp(centre, from + size / 2, from + length - size / 2);

export const movedInto = ({ left, top, width, height }: StageBox, extent: Extent): StagePoint => ({
  x: within(extent.x, extent.width, left, width),
  y: within(extent.y, extent.height, top, height),
});
