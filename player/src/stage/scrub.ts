/*
 * Turns one stream payload into a point of an animation: a share from 0 to 1 is laid over the
 * scrub range in seconds, then divided by the whole duration.
 */
import type { StageMotionPayload } from '#core';
import type { StageAnimatedProps } from '#schema';

type Scrub = Pick<StageAnimatedProps, 'motionMapping' | 'scrubTimeRange'>;

/** The point of the animation, from 0 to 1, that a stream asks for. */
export function scrubbedProgress(payload: StageMotionPayload, scrub: Scrub, durationSec: number): number {
  const { startSec = 0, endSec = -1 } = scrub.scrubTimeRange ?? {};
  // A negative end means the full duration. For 4 seconds and a range of 1 to 3, a share of 0.25
  // gives (1 + 2 × 0.25) / 4 = 0.375.
  const end = endSec < 0 ? durationSec : Math.min(endSec, durationSec);
  const start = Math.min(startSec, end);
  return (start + (end - start) * shareOf(payload, scrub.motionMapping)) / durationSec;
}

function shareOf({ progress = 0, angleDeg, currentPos }: StageMotionPayload, mapping: Scrub['motionMapping']): number {
  const share = {
    progress,
    angle: angleDeg === undefined ? progress : angleDeg / 360,
    // Positions are offsets from the middle.
    x_axis: currentPos ? currentPos.x + 0.5 : progress,
    y_axis: currentPos ? currentPos.y + 0.5 : progress,
  }[mapping];
  return Math.min(1, Math.max(0, share));
}
