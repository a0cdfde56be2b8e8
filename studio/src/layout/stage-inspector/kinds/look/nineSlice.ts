/** Nine-slice insets, in pixels of the source picture. The corners keep their size when the picture is stretched. */
import { clamp } from '#core';
import type { StageVisualConfig } from '#schema';

export type NineSlice = StageVisualConfig['nineSlice'];
export type NineSliceSide = keyof NineSlice;

export interface ImageSize {
  width: number;
  height: number;
}

export const NINE_SLICE_SIDES = ['top', 'right', 'bottom', 'left'] as const;
const NINE_SLICE_MAX = 500;

/**
 * Turns any input into a whole inset from 0 to 500. Text, NaN and infinities become 0, while -4
 * gives 0, 12.6 gives 13 and 900 gives 500.
 */
export function clampNineSliceInset(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 0;
  return clamp(Math.round(value), 0, NINE_SLICE_MAX);
}

/**
 * Top and bottom insets are measured along the height, left and right ones along the width.
 */
const lengthAcross = (side: NineSliceSide, size: ImageSize) =>
  side === 'top' || side === 'bottom' ? size.height : size.width;

/**
 * A picture 200 px high limits the top inset to 200, and one 1200 px high to 500. An unknown or
 * zero length also gives 500.
 */
export const maxNineSliceInset = (side: NineSliceSide, size: ImageSize | undefined): number =>
  Math.min(NINE_SLICE_MAX, (size && lengthAcross(side, size)) || NINE_SLICE_MAX);

/**
 * A left inset of 30 in a width of 120 gives 25. Larger insets than the picture stop at 100.
 */
export function nineSliceGuidePercent(side: NineSliceSide, insets: NineSlice, size: ImageSize): number {
  const length = lengthAcross(side, size);
  return length > 0 ? clamp((insets[side] / length) * 100, 0, 100) : 0;
}

export type NineSliceIssue = 'horizontal_overlap' | 'vertical_overlap';

/** Reports opposite insets that meet, since they leave no middle part to stretch. */
export function detectNineSliceIssues(
  { top, right, bottom, left }: NineSlice,
  size: ImageSize | undefined,
): NineSliceIssue[] {
  const issues: NineSliceIssue[] = [];
  // Without a measured size nothing can be judged, so no issue is reported.
  if (!size?.width || !size.height) return issues;
  // Equal counts as meeting: 60 and 60 in a width of 120 leave 0 px between them.
  if (left + right >= size.width) issues.push('horizontal_overlap');
  if (top + bottom >= size.height) issues.push('vertical_overlap');
  return issues;
}
