/** The question of an interaction: one look for the game and for the studio's monitor. */
import {
  computeAnchorStyle,
  DEFAULT_INTERACTION_LAYOUT,
  type InteractionLayout,
  type UniversalStageData,
} from '#schema';
import type { DrawingStyle } from './drawing.ts';
import { resolveStageBaseDimensions } from './geometry.ts';

/**
 * Themes give their lengths in pixels of the size that the stage was designed for. As lengths of a style sheet they belong into
 * a container of the device's size.
 */
export function themeLengths(stage: UniversalStageData) {
  const { baseW, baseH } = resolveStageBaseDimensions(stage);
  const unit = 100 / Math.min(baseW, baseH);
  return (pixels: number): string => `${pixels * unit}cqmin`;
}

/** How far the player's buttons reach into the page from its right and from its top. */
export interface ControlsRoom {
  beside: number;
  below: number;
  /** What stands in the middle has room beside them. Else it goes below. */
  leavesMiddle: boolean;
}

export function questionCss(
  layout: InteractionLayout,
  length: (pixels: number) => string,
  controls?: ControlsRoom,
): DrawingStyle {
  const { offset, ...anchor } = layout.titleAnchor;
  const { top, ...place } = computeAnchorStyle({ ...anchor, offset: 0 });
  const line = `calc(${top} + ${length(offset)})`;
  return {
    ...place,
    'pointer-events': 'none',
    ...(controls && {
      '--beside-controls': `${controls.leavesMiddle ? controls.beside : 0}px`,
      '--below-controls': `${controls.leavesMiddle ? 0 : controls.below}px`,
    }),
    top: anchor.expandDirection === 'downward' ? `max(${line}, var(--below-controls))` : line,
    'padding-inline': `max(${length(layout.overlayPadding)}, var(--beside-controls))`,
    // A stage made for a television is also played on phones, where its question must stay readable.
    'font-size': `max(${Math.min(layout.titleFontSize, DEFAULT_INTERACTION_LAYOUT.titleFontSize)}px, ${length(layout.titleFontSize)})`,
    color: layout.titleTextColor,
    'text-align': layout.titleTextAlign,
  };
}
