/** Position, size and angle of a layer during a drag, and the values that they snap to. */
import { clamp } from '#core';
import type { StickerLayer, TextLayer } from './records.ts';

const SNAP_PERCENT = 1.5;
const SNAP_DEGREES = 3;
const ROTATION_SNAP_TARGETS = [0, 90, -90, 180, -180];

export const STICKER_TRANSFORM_BOUNDS = { minScale: 0.5, maxScale: 400 };
const TEXT_TRANSFORM_BOUNDS = { minScale: 1, maxScale: 20 };

const toTenths = (value: number) => Math.round(value * 10) / 10;

const snap = (value: number, targets: number[], reach: number) =>
  targets.find((target) => Math.abs(value - target) <= reach) ?? value;

/** Snaps a layer's position to the picture's centre lines, or else its sides to the picture's sides. */
export function snapLayerPosition(x: number, y: number, widthPct: number, heightPct: number) {
  const along = (centre: number, half: number) =>
    toTenths(snap(clamp(centre, 0, 100), half > 0 && half < 50 ? [50, half, 100 - half] : [50], SNAP_PERCENT));
  return { xPct: along(x, widthPct / 2), yPct: along(y, heightPct / 2) };
}

/** The layer's width and height in percent of a picture with this aspect ratio. For text they are estimated. */
export function extentOf(layer: StickerLayer | TextLayer, pictureAspect: number): [number, number] {
  if ('src' in layer) return [layer.widthPct, (layer.widthPct / layer.aspect) * pictureAspect];
  return [layer.fontSizePct * 0.6 * (layer.content.length || 4), layer.fontSizePct * 1.2 * pictureAspect];
}

function scaled(value: number, { minScale, maxScale }: typeof TEXT_TRANSFORM_BOUNDS, targets: number[] = []): number {
  const bounded = (size: number) => clamp(toTenths(size), minScale, maxScale);
  return bounded(snap(bounded(value), targets, SNAP_PERCENT));
}

/** Scales a layer's width. It snaps when the layer touches the picture's nearer side, and at full and half width. */
export function scaleSticker({ widthPct, xPct }: StickerLayer, factor: number): number {
  const touching = 2 * Math.min(xPct, 100 - xPct);
  return scaled(widthPct * factor, STICKER_TRANSFORM_BOUNDS, touching > 0 ? [touching, 100, 50] : [100, 50]);
}

export const scaleText = ({ fontSizePct }: TextLayer, factor: number): number =>
  scaled(fontSizePct * factor, TEXT_TRANSFORM_BOUNDS);

/** Rounds an angle to whole degrees from -180 to 180, and snaps it to quarter turns. */
export const snapRotation = (degrees: number): number =>
  snap(Math.round(((((degrees + 180) % 360) + 360) % 360) - 180), ROTATION_SNAP_TARGETS, SNAP_DEGREES);
