/*
 * Works out where a hint bubble goes, from plain measurements and without touching the page. It
 * computes a spot on each side of the anchor, pushes each spot back inside the window, and takes
 * the first in the order of preference that still leaves the anchor uncovered.
 */
import type { HintPlacement } from './hints/definition.ts';

const GAP = 10;
const MARGIN = 16;

interface Size {
  width: number;
  height: number;
}

interface Place {
  left: number;
  top: number;
}

const SIDES_TO_TRY: Record<HintPlacement, HintPlacement[]> = {
  top: ['top', 'bottom', 'right', 'left'],
  bottom: ['bottom', 'top', 'right', 'left'],
  left: ['left', 'right', 'bottom', 'top'],
  right: ['right', 'left', 'bottom', 'top'],
};

/** Finds a bubble's place beside its anchor and inside the window, if possible without covering the anchor. */
export function placeBubble(
  anchor: Place & Size,
  bubble: Size,
  view: Size,
  placement: HintPlacement = 'bottom',
): Place {
  const centred = {
    left: anchor.left + (anchor.width - bubble.width) / 2,
    top: anchor.top + (anchor.height - bubble.height) / 2,
  };
  const beside: Record<HintPlacement, Place> = {
    top: { ...centred, top: anchor.top - bubble.height - GAP },
    bottom: { ...centred, top: anchor.top + anchor.height + GAP },
    left: { ...centred, left: anchor.left - bubble.width - GAP },
    right: { ...centred, left: anchor.left + anchor.width + GAP },
  };
  // With an anchor at top 700, 40 high, in a window 800 high, a bubble 100 high would go below at
  // 750 and is pushed up to 684. The outer maximum wins for a bubble larger than the window, which
  // then starts at the margin.
  const places = SIDES_TO_TRY[placement].map((side) => ({
    left: Math.max(MARGIN, Math.min(beside[side].left, view.width - bubble.width - MARGIN)),
    top: Math.max(MARGIN, Math.min(beside[side].top, view.height - bubble.height - MARGIN)),
  }));
  // Pushing a spot inside the window can move it over the anchor, so this tests the final spots.
  // Shared edges count as clear.
  const isClear = ({ left, top }: Place) =>
    left >= anchor.left + anchor.width ||
    left + bubble.width <= anchor.left ||
    top >= anchor.top + anchor.height ||
    top + bubble.height <= anchor.top;
  // If every side covers the anchor, the preferred side is used anyway.
  return places.find(isClear) ?? places[0]!;
}
