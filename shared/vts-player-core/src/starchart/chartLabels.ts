/** The labels on the lines of the star chart, and their places. */
import type { StarChartPresentation } from '#schema';
import { groupBy } from '../groupBy.ts';
import type { ChartEdge, PlacedChartEdge } from './chartLayout.ts';
import type { StarChartPoint, StarChartRect } from './layoutCalculator.ts';
import { edgeKey } from './links.ts';
import type { TakenPlaces } from './takenPlaces.ts';

const LABEL_HEIGHT = 20;
export const MAX_LABEL = 140;
/** How far a label may move away from its line if there is no room on it. */
const REACH = 2 * LABEL_HEIGHT;
/** The places for a label, as fractions of a line segment's length, best first. */
const PARTS = [0.5, 0.25, 0.75] as const;

export function labelOf({ id, label }: ChartEdge, presentation: StarChartPresentation): string {
  const { customLabel, conditionBadge } = presentation.edgeAnnotations[id] ?? {};
  const text = customLabel || (presentation.showEdgeLabels && label) || '';
  return [text, conditionBadge].filter(Boolean).join(' · ');
}

/** Estimates a label's width. Latin letters are about half as wide as Chinese characters. */
function widthOf(label: string): number {
  let units = 0;
  for (const letter of label) units += letter > '\u{2E80}' ? 1 : 0.56;
  return Math.min(MAX_LABEL, Math.ceil(units * 11) + 14);
}

/** The labels of links between the same two nodes. These links share a line, so their labels are stacked. */
export interface LabelStack {
  /** Indexes in the list of links. */
  links: number[];
  width: number;
  height: number;
}

/** Stacks the labels of links between the same two nodes. A link with its own waypoints has a stack of its own. */
export function stackLabels(
  links: readonly ChartEdge[],
  { edgeAnnotations }: StarChartPresentation,
): Map<string, LabelStack> {
  const labelled = links.flatMap(({ label }, index) => (label ? [index] : []));
  const stacks = groupBy(labelled, (index) => {
    const { id, source, target } = links[index]!;
    return edgeAnnotations[id]?.waypoints ? id : edgeKey(source, target);
  });
  const sizeOf = (stack: readonly number[]) => ({
    width: Math.max(...stack.map((index) => widthOf(links[index]!.label!))),
    height: stack.length * LABEL_HEIGHT,
  });
  return new Map([...stacks].map(([way, stack]) => [way, { links: stack, ...sizeOf(stack) }]));
}

/** Places each stack of labels near its line, if possible clear of nodes and labels. `lines`: one for each link. */
export function placeLabels(
  lines: readonly PlacedChartEdge[],
  stacks: Iterable<LabelStack>,
  taken: TakenPlaces,
  isVertical: boolean,
): void {
  for (const { links: stack, width, height } of stacks) {
    const [from, to] = pieceForLabel(lines[stack[0]!]!.points, isVertical ? height : width, isVertical);
    // Shifts an even stack, or the line would show between two labels.
    const shift = !isVertical && stack.length % 2 === 0 ? LABEL_HEIGHT / 2 : 0;
    const placeAt = (part: number) => {
      const y = from.y + (to.y - from.y) * part + shift;
      return { x: from.x + (to.x - from.x) * part, y, width, height };
    };
    let box: StarChartRect | undefined;
    for (const part of PARTS) box ??= taken.nearest(placeAt(part), LABEL_HEIGHT / 2, REACH);
    box ??= placeAt(PARTS[0]);
    taken.add(box);
    const first = box.y - (height - LABEL_HEIGHT) / 2;
    stack.forEach((index, position) => (lines[index]!.labelAt = { x: box.x, y: first + position * LABEL_HEIGHT }));
  }
}

/** Chooses the piece of a line for its label: the last if it has room, else the longest with room, else the longest. */
function pieceForLabel(points: readonly StarChartPoint[], room: number, isVertical: boolean) {
  const pieces = points.slice(1).map((to, index) => {
    const from = points[index]!;
    const isStraight = isVertical ? from.x === to.x : from.y === to.y;
    return { ends: [from, to] as const, length: Math.hypot(to.x - from.x, to.y - from.y), isStraight };
  });
  const last = pieces.at(-1)!;
  // Only straight pieces count, since a slanting one may pass close to other nodes.
  const roomy = pieces.filter(({ isStraight, length }) => isStraight && length >= room);
  if (roomy.includes(last)) return last.ends;
  return (roomy.length > 0 ? roomy : pieces).reduce((a, b) => (b.length > a.length ? b : a)).ends;
}
