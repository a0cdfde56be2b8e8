/** The outline of a polygon sticker, still or moving with the picture. */
import { DEFAULT_STAGE_POLYGON_POINTS, type PolygonKeyframe, type StagePolygonPoint } from '#schema';
import { roundTo } from './clamp.ts';

type Points = readonly StagePolygonPoint[];

/** Fewer than three points enclose nothing. */
const isShape = (points: Points | undefined): points is Points => (points?.length ?? 0) >= 3;

const shapeOf = (points: Points | undefined): Points => (isShape(points) ? points : DEFAULT_STAGE_POLYGON_POINTS);

export function pointsToClipPath(points: Points | undefined): string {
  const corners = shapeOf(points).map(({ x, y }) => `${roundTo(x * 100, 2)}% ${roundTo(y * 100, 2)}%`);
  return `polygon(${corners.join(', ')})`;
}

/**
 * Multiplies without rounding, unlike the clip path: (0.5, 1) becomes `50,100` at the default
 * scales.
 */
export function pointsToSvgPolygonString(points: Points | undefined, scaleX = 100, scaleY = 100): string {
  return shapeOf(points)
    .map(({ x, y }) => `${x * scaleX},${y * scaleY}`)
    .join(' ');
}

export interface PolygonState {
  /**
   * Can be true at opacity 0, when a fade has just reached its hidden keyframe.
   */
  visible: boolean;
  opacity: number;
  points: Points;
}

/** The shape at a time. It moves between two visible keyframes, and fades in or out if only one of them is visible. */
export function interpolatePolygonKeyframes(
  keyframes: readonly PolygonKeyframe[] | undefined,
  currentTimeSec: number,
  fallbackPoints: Points,
): PolygonState {
  const first = keyframes?.[0];
  const last = keyframes?.at(-1);
  // Without keyframes the sticker stands still in the fallback shape, or has no points if that has
  // fewer than three.
  if (!first || !last) return { visible: true, opacity: 1, points: isShape(fallbackPoints) ? fallbackPoints : [] };

  const pointsAt = ({ points }: PolygonKeyframe) => (isShape(points) ? points : fallbackPoints);
  const stateAt = (keyframe: PolygonKeyframe): PolygonState => {
    // Only an explicit false hides. A keyframe that leaves `visible` out counts as shown.
    const visible = keyframe.visible !== false;
    return { visible, opacity: visible ? 1 : 0, points: pointsAt(keyframe) };
  };
  // Outside the keyframes' times the nearest end holds. A lone keyframe is settled here too, so
  // the code below can rely on a next one.
  if (currentTimeSec <= first.time) return stateAt(first);
  if (currentTimeSec >= last.time) return stateAt(last);

  // Takes the first pair that encloses the time. With keyframes at 2, 4 and 6, time 4 therefore
  // ends the pair from 2 to 4, with factor 1.
  const found = keyframes.findIndex(
    ({ time }, i) => time <= currentTimeSec && (keyframes[i + 1]?.time ?? -Infinity) >= currentTimeSec,
  );
  const a = keyframes[Math.max(0, found)]!;
  const b = keyframes[Math.max(0, found) + 1]!;
  const gap = b.time - a.time;
  // Two keyframes at practically the same time would mean dividing by almost nothing, so the
  // earlier one counts.
  const factor = gap > 0.0001 ? Math.min(1, Math.max(0, (currentTimeSec - a.time) / gap)) : 0;
  const [from, to] = [stateAt(a), stateAt(b)];
  if (!from.visible && !to.visible) return { visible: false, opacity: 0, points: [] };
  // While it fades, the sticker keeps the points of the visible keyframe.
  if (!to.visible) return { ...from, opacity: 1 - factor };
  if (!from.visible) return { ...to, opacity: factor };
  return { visible: true, opacity: 1, points: blend(from.points, to.points, factor) };
}

/**
 * Pairs corners by index and drops the surplus ones: five corners moving to three are drawn as
 * three. Half-way from x 0.2 to 0.6 lies 0.4.
 */
function blend(from: Points, to: Points, factor: number): Points {
  const count = Math.min(from.length, to.length);
  if (count < 3) return from;
  return from.slice(0, count).map((point, i) => ({
    id: point.id || `pt_${i + 1}`,
    name: point.name || `点 ${i + 1}`,
    x: roundTo(point.x + (to[i]!.x - point.x) * factor, 3),
    y: roundTo(point.y + (to[i]!.y - point.y) * factor, 3),
  }));
}
