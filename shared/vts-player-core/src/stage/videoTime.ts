import type { StageMedia } from './media.ts';

const SHORTEST_SLICE_SEC = 0.1;
const DEFAULT_SLICE_SEC = 4;

/** How long one round of a looped slice lasts. */
export function sliceLengthOf({ timeRange }: Pick<StageMedia, 'timeRange'>): number {
  return Math.max(SHORTEST_SLICE_SEC, timeRange.duration || DEFAULT_SLICE_SEC);
}

/** Converts a time on the stage to a time in the background's source film. */
export function resolveStageVideoTime(
  timeSec: number,
  background: Pick<StageMedia, 'mode' | 'timeRange'>,
  sourceDurationSec?: number,
): number {
  const isKnown = Number.isFinite(sourceDurationSec) && sourceDurationSec! > 0;
  const capped = (seconds: number) => Math.min(seconds, isKnown ? sourceDurationSec! : Number.MAX_SAFE_INTEGER);
  const start = capped(background.timeRange.start || 0);
  if (background.mode === 'scene_freeze_frame') return start;
  if (background.mode === 'scene_loop_slice') return capped(start + (timeSec % sliceLengthOf(background)));
  return capped(timeSec);
}
