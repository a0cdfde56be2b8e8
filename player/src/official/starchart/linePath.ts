/*
 * Turns a list of points into SVG path data: a move to the first point, then one piece for each
 * further point. A piece that has to bend gets two corners halfway, which serve as the control
 * points of a curve, as sharp corners, or as corners for `chamfer` to cut.
 */
import type { StarChartPoint } from '#core';
import type { PloqButtonConfig } from '#schema';

const CHAMFER = 10;

/** The SVG path of a line, in the style that the author has chosen. */
export function linePath(points: readonly StarChartPoint[], type: PloqButtonConfig['lineType'], isVertical: boolean) {
  const [start, ...rest] = points;
  if (!start) return '';
  const steps = rest.map((to, index) => {
    // `rest` lacks the first point, so the same index in `points` gives the predecessor.
    const from = points[index]!;
    const isStraight = type === 'straight' || from.x === to.x || from.y === to.y;
    if (isStraight) return `L${to.x} ${to.y}`;
    const middle = isVertical ? (from.y + to.y) / 2 : (from.x + to.x) / 2;
    const [a, b] = isVertical
      ? [
          { x: from.x, y: middle },
          { x: to.x, y: middle },
        ]
      : [
          { x: middle, y: from.y },
          { x: middle, y: to.y },
        ];
    if (type === 'curve') return `C${a.x} ${a.y} ${b.x} ${b.y} ${to.x} ${to.y}`;
    if (type === 'orthogonal') return `L${a.x} ${a.y}L${b.x} ${b.y}L${to.x} ${to.y}`;
    // From (0, 0) to (100, 40), not vertical, the corners (50, 0) and (50, 40) become (40, 0),
    // (50, 10), (50, 30) and (60, 40).
    return [...chamfer(from, a, b), ...chamfer(a, b, to), to].map(({ x, y }) => `L${x} ${y}`).join('');
  });
  return `M${start.x} ${start.y}${steps.join('')}`;
}

/** Cuts off a corner, by no more than half of each side. */
function chamfer(from: StarChartPoint, corner: StarChartPoint, to: StarChartPoint): StarChartPoint[] {
  return [from, to].map((end) => {
    const [dx, dy] = [end.x - corner.x, end.y - corner.y];
    const length = Math.hypot(dx, dy);
    // Two cuts share the side between the corners; with half each they can't cross. A side without
    // length would divide by zero.
    const part = length > 0 ? Math.min(CHAMFER, length / 2) / length : 0;
    return { x: corner.x + dx * part, y: corner.y + dy * part };
  });
}
