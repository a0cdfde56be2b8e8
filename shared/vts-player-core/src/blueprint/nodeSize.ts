/*
 * Supplies the standard node size, and works out an interaction's height from its video slot,
 * header and exit rows.
 */
import type { PloqInteraction } from '#schema';

export const CANVAS_NODE_SIZE = { width: 240, height: 165 } as const;
export const DEFAULT_NODE = CANVAS_NODE_SIZE;

export const INTERACTION_MEDIA_SLOT_HEIGHT = 135;
export const INTERACTION_HEADER_HEIGHT = 65;
export const INTERACTION_EXIT_ROW_HEIGHT = 44;
const MOST_EXIT_ROWS = 20;

export function interactionExitCount({ options, stage }: Partial<Pick<PloqInteraction, 'options' | 'stage'>>): number {
  return Math.max(options?.length ?? 0, stage?.outputs?.length ?? 0);
}

/** Estimates an interaction's height, for layouts before the node has been drawn. */
export function estimateInteractionHeight(exitCount: number, hasVideo = true): number {
  // Fractions are rounded down and the rows kept within 0 to 20: 2.7 exits with video give 135 +
  // 65 + 2 * 44 = 288.
  const rows = Math.min(Math.max(Math.floor(exitCount), 0), MOST_EXIT_ROWS);
  return (
    (hasVideo ? INTERACTION_MEDIA_SLOT_HEIGHT : 0) + INTERACTION_HEADER_HEIGHT + rows * INTERACTION_EXIT_ROW_HEIGHT
  );
}
