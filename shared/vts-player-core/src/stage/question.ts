/** The question of an interaction: one look for the game and the studio. */
import {
  computeAnchorStyle,
  DEFAULT_INTERACTION_LAYOUT,
  type InteractionLayout,
  type UniversalStageData,
} from '#schema';
import type { DrawingStyle } from './drawing.ts';
import { resolveStageBaseDimensions } from './geometry.ts';

/**
 * Converts lengths in pixels of the stage's design size to CSS lengths. They are relative to the nearest size
 * container, which has to be as large as the device.
 */
export function themeLengths(stage: UniversalStageData) {
  const { baseW, baseH } = resolveStageBaseDimensions(stage);
  const unit = 100 / Math.min(baseW, baseH);
  if (baseW >= baseH) return (pixels: number): string => `${pixels * unit}cqmin`;
  // An upright 9:16 picture is only as high as a wide screen, and so are the choices that lie on it.
  return (pixels: number): string => `min(${pixels * unit}cqmin, ${(pixels * unit * 9) / 16}cqh)`;
}

/** How far the player's buttons reach into the page from its right and from its top. */
export interface ControlsRoom {
  beside: number;
  below: number;
  /** Whether the question, in the middle, has room beside the buttons. If not, it goes below them. */
  leavesMiddle: boolean;
}

/** Without a stage, the theme's lengths are pixels. */
export function questionCss(
  layout: InteractionLayout,
  stage?: UniversalStageData,
  controls?: ControlsRoom,
): DrawingStyle {
  const length = stage ? themeLengths(stage) : (pixels: number) => `${pixels}px`;
  const size = length(layout.titleFontSize);
  // Choices that the theme places keep their pixels on large screens. The question then does too, or it would outgrow them.
  const areFree = stage?.entities.length && stage.entities.every(({ layoutMode }) => layoutMode !== 'layout');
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
    'font-size': `max(${Math.min(layout.titleFontSize, DEFAULT_INTERACTION_LAYOUT.titleFontSize)}px, ${areFree ? size : `min(${layout.titleFontSize}px, ${size})`})`,
    color: layout.titleTextColor,
    'text-align': layout.titleTextAlign,
  };
}
