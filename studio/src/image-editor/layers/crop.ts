/** The crop frame, in percent of the picture. A "percent ratio" is a pixel ratio divided by the picture's own. */
import { clamp } from '#core';
import type { CropRect } from '#studio/state/images/pictures.ts';

export const DEFAULT_CROP_RECT: CropRect = { x: 0, y: 0, width: 100, height: 100 };

export const ASPECT_RATIO_PRESETS = ['free', '1:1', '4:3', '3:4', '16:9', '9:16', '3:2', '2:3'] as const;
export type AspectRatioPreset = (typeof ASPECT_RATIO_PRESETS)[number];

/** The handles, named after the sides that they move. */
export const CROP_HANDLES = ['nw', 'ne', 'sw', 'se', 'n', 's', 'w', 'e'] as const;
export type CropHandle = (typeof CROP_HANDLES)[number];

/** Converts a part of the picture from percent of the picture to percent of a frame in it. */
export const rectWithin = (part: CropRect, frame: CropRect): CropRect => ({
  x: ((part.x - frame.x) * 100) / frame.width,
  y: ((part.y - frame.y) * 100) / frame.height,
  width: (part.width * 100) / frame.width,
  height: (part.height * 100) / frame.height,
});

const MIN_FREE_SIDE = 10;
const MIN_FIXED_SIDE = 5;

export const hasPendingCropRect = ({ x, y, width, height }: CropRect): boolean =>
  x !== 0 || y !== 0 || Math.abs(width - 100) > 0.1 || Math.abs(height - 100) > 0.1;

export function getCropPercentRatio(preset: AspectRatioPreset, pictureAspect: number): number | undefined {
  const [across = 1, down] = preset.split(':').map(Number);
  return down ? across / down / pictureAspect : undefined;
}

export const moveCropRect = (rect: CropRect, dx: number, dy: number): CropRect => ({
  ...rect,
  x: clamp(rect.x + dx, 0, 100 - rect.width),
  y: clamp(rect.y + dy, 0, 100 - rect.height),
});

export function resizeCropRect(rect: CropRect, handle: CropHandle, dx: number, dy: number): CropRect {
  const along = (start: number, length: number, shift: number, near: string, far: string) => {
    if (handle.includes(near)) {
      const moved = Math.max(0, Math.min(start + length - MIN_FREE_SIDE, start + shift));
      return [moved, start + length - moved] as const;
    }
    const longer = Math.min(100 - start, Math.max(MIN_FREE_SIDE, length + shift));
    return [start, handle.includes(far) ? longer : length] as const;
  };
  const [x, width] = along(rect.x, rect.width, dx, 'w', 'e');
  const [y, height] = along(rect.y, rect.height, dy, 'n', 's');
  return { x, y, width, height };
}

/** The largest rectangle with this ratio, centred in the frame. */
export function fitCropRectToPercentRatio(rect: CropRect, ratio: number): CropRect {
  const width = Math.min(rect.width, rect.height * ratio);
  const height = width / ratio;
  return { x: rect.x + (rect.width - width) / 2, y: rect.y + (rect.height - height) / 2, width, height };
}

/** Gives a resized frame its fixed ratio. The top left corner stays, and the dragged side decides the size. */
export function constrainCropRectToPercentRatio(rect: CropRect, handle: CropHandle, ratio: number): CropRect {
  const [width, height] = /[ew]/.test(handle) ? [rect.width, rect.width / ratio] : [rect.height * ratio, rect.height];
  const grown = Math.max(1, MIN_FIXED_SIDE / width, MIN_FIXED_SIDE / height);
  const scale = Math.min(grown, (100 - rect.x) / width, (100 - rect.y) / height);
  return { ...rect, width: width * scale, height: height * scale };
}
