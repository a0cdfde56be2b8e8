/*
 * Mirrors chart geometry between the two orientations and turns canvas positions into chart
 * places. The two functions are independent and change none of their input; they share only the
 * point shape, which rectangles extend with a size.
 */
import type { PloqChapter } from '#schema';

export interface StarChartPoint {
  x: number;
  y: number;
}

export interface StarChartPosition extends StarChartPoint {
  pinned: boolean;
}

export interface StarChartRect extends StarChartPoint {
  width: number;
  height: number;
}

export interface StarChartLane {
  start: number;
  size: number;
}

export interface StarChartOrientationTransform {
  point: (point: StarChartPoint) => StarChartPoint;
  rect: (rect: StarChartRect) => StarChartRect;
  lane: (lane: StarChartLane, from: 'horizontal' | 'vertical') => StarChartLane;
}

const PIVOT = { x: 40, y: 60 };

/** Converts coordinates between the chart's two orientations, in either direction. */
export function createStarChartOrientationTransform(_configuration?: unknown): StarChartOrientationTransform {
  // Swaps the offsets from the pivot, so a second call restores the point: (100, 60) becomes (40,
  // 120), then (100, 60) again.
  const point = ({ x, y }: StarChartPoint) => ({ x: PIVOT.x + (y - PIVOT.y), y: PIVOT.y + (x - PIVOT.x) });
  const lead = PIVOT.y - PIVOT.x;
  return {
    point,
    rect: ({ x, y, width, height }) => ({ ...point({ x, y }), width: height, height: width }),
    // A lane has one coordinate, so `from` must tell its axis: 60 from horizontal becomes 40, and
    // 40 from vertical becomes 60.
    lane: ({ start, size }, from) => ({ start: from === 'horizontal' ? start - lead : start + lead, size }),
  };
}

export interface BlueprintToStarChartOptions {
  scaleFactor?: number;
  gridSnap?: number;
  paddingOffset?: number;
}

/** Computes places for the star chart's nodes that match the chapter's canvas. */
export function transformBlueprintToStarChartPositions(
  chapter: Pick<PloqChapter, 'scenes' | 'interactions'> | null | undefined,
  { scaleFactor = 0.75, gridSnap = 20, paddingOffset = 60 }: BlueprintToStarChartOptions = {},
): Record<string, StarChartPosition> {
  // One NaN would spread through the minimum to every node, so nodes without finite coordinates
  // get no entry.
  const placed = [...(chapter?.scenes ?? []), ...(chapter?.interactions ?? [])].flatMap(({ id, canvasPosition }) =>
    canvasPosition && Number.isFinite(canvasPosition.x) && Number.isFinite(canvasPosition.y)
      ? [{ id, ...canvasPosition }]
      : [],
  );
  const minX = placed.reduce((least, { x }) => Math.min(least, x), Infinity);
  const minY = placed.reduce((least, { y }) => Math.min(least, y), Infinity);
  // With the defaults, distance 100 gives 135 and snaps to 140; so does 105, so close nodes can
  // coincide.
  const snap = (distance: number) => Math.round((distance * scaleFactor + paddingOffset) / gridSnap) * gridSnap;
  return Object.fromEntries(placed.map(({ id, x, y }) => [id, { x: snap(x - minX), y: snap(y - minY), pinned: true }]));
}
