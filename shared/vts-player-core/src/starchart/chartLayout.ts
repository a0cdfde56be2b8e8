/**
 * Where a chapter's nodes and lines lie on the star chart. Places are computed along the story's flow and across it, so
 * one layout serves both orientations.
 */
import type { StarChartPresentation } from '#schema';
import { groupBy } from '../groupBy.ts';
import { labelOf, type LabelStack, MAX_LABEL, placeLabels, stackLabels } from './chartLabels.ts';
import { RoomForHandwork } from './handworkRoom.ts';
import type { StarChartPoint, StarChartRect } from './layoutCalculator.ts';
import { edgeKey } from './links.ts';
import { buildScrollGraphModel, type ScrollGraphModel } from './scrollGraph.ts';
import { TakenPlaces } from './takenPlaces.ts';

export interface ChartNode {
  id: string;
  type: 'scene' | 'interaction';
  label: string;
}

export interface ChartEdge {
  id: string;
  source: string;
  target: string;
  /** The text of the choice that the line stands for. */
  label?: string;
}

export interface ChartLayoutOptions {
  orientation: 'horizontal' | 'vertical';
  nodeWidth: number;
  nodeHeight: number;
  dotWidth: number;
  dotHeight: number;
  presentation: StarChartPresentation;
}

/** `x` and `y` are the centre. */
export type PlacedChartNode<N extends ChartNode = ChartNode> = N & StarChartRect;

export interface PlacedChartEdge {
  /** The link, with the text on the line as its label. */
  edge: ChartEdge;
  /** From the border of one node to that of the other. */
  points: StarChartPoint[];
  /** The centre of the edge's label, if it has one. */
  labelAt?: StarChartPoint;
  /** Whether the line leads back to an earlier node. */
  isReturn: boolean;
}

export interface StarChartLayout<N extends ChartNode = ChartNode> {
  nodes: PlacedChartNode<N>[];
  edges: PlacedChartEdge[];
  bounds: StarChartRect;
}

const GRID = 20;
const ORIGIN = { along: 40, across: 80 };
const MARGIN = 40;

const ceilGrid = (length: number) => Math.ceil(length / GRID) * GRID;
const roundGrid = (length: number) => Math.round(length / GRID) * GRID;

interface Spot {
  along: number;
  across: number;
}

interface Sizes {
  isVertical: boolean;
  along: (node: ChartNode) => number;
  across: (node: ChartNode) => number;
  /** Room between two neighbours, enough for the labels of the lines between them. */
  between: (from: ChartNode, to: ChartNode) => number;
  /** The distance from one row to the next. */
  rowStep: number;
  /** A size that no card, dot or label exceeds. */
  cell: { width: number; height: number };
}

type ByHand = Pick<StarChartPresentation, 'customLayoutEnabled' | 'nodePositions'> & {
  /** The node that the author is dragging. Others make room for it only once it is dropped. */
  heldId?: string | undefined;
};

/**
 * Computes the automatic layout, which is slow in long stories. The returned function applies the author's manual
 * positions, and is cheap enough to run on every pointer move.
 */
export function arrangeStarChart<N extends ChartNode>(
  nodes: readonly N[],
  edges: readonly ChartEdge[],
  entryId: string | undefined,
  options: ChartLayoutOptions,
): (byHand?: ByHand) => StarChartLayout<N> {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const { presentation } = options;
  const links = edges
    .filter(({ source, target }) => source !== target && byId.has(source) && byId.has(target))
    .map((edge) => ({ ...edge, label: labelOf(edge, presentation) }));
  const stacks = stackLabels(links, presentation);
  const isClassic = presentation.chartStyle === 'classic';
  const sizes = measure(options, stacks);
  const model = readStory(nodes, links, entryId);
  const spots = (isClassic ? placeInRanks : placeAsScroll)(model, byId, sizes, links);
  const toPoint = ({ along, across }: Spot): StarChartPoint =>
    sizes.isVertical ? { x: across, y: along } : { x: along, y: across };

  const rows = isClassic ? undefined : new Rows(byId, spots, sizes);
  const lines = links.map((edge) => {
    const isReturn = !model.forwardOf(edge.source).includes(edge.target);
    const bends = presentation.edgeAnnotations[edge.id]?.waypoints;
    return { edge, isReturn, bends, route: bends ? undefined : rows?.route(edge, isReturn).map(toPoint) };
  });

  return ({ customLayoutEnabled, nodePositions, heldId } = presentation) => {
    const moved = customLayoutEnabled ? nodePositions : {};
    const wanted = nodes.map((node) => {
      const isScene = node.type === 'scene';
      const { x, y } = moved[node.id] ?? toPoint(spots.get(node.id)!);
      const width = isScene ? options.nodeWidth : options.dotWidth;
      return { ...node, x, y, width, height: isScene ? options.nodeHeight : options.dotHeight };
    });
    const lying = wanted.filter(({ id }) => moved[id] && id !== heldId);
    const automatic = wanted.filter(({ id }) => !moved[id]);
    const room = new RoomForHandwork(lying, automatic, sizes.isVertical, sizes.cell);
    const placed = wanted.map((node) => (moved[node.id] ? node : room.push(node)));
    const offRow = new Set(wanted.filter((node) => moved[node.id] || room.isAside(node)).map(({ id }) => id));
    const boxes = new Map(placed.map((node) => [node.id, node]));
    const wayOf = ({ id, x, y }: PlacedChartNode) => (sizes.isVertical ? y : x) - spots.get(id)!.along;
    const drawn = lines.map(({ edge, isReturn, bends = [], route }): PlacedChartEdge => {
      const [from, to] = [boxes.get(edge.source)!, boxes.get(edge.target)!];
      const isMoved = offRow.has(edge.source) || offRow.has(edge.target);
      const direct = () => [borderPoint(from, bends[0] ?? to), ...bends, borderPoint(to, bends.at(-1) ?? from)];
      return { edge, isReturn, points: isMoved || !route ? direct() : room.pushLine(route, [wayOf(from), wayOf(to)]) };
    });
    placeLabels(drawn, stacks.values(), new TakenPlaces(sizes.cell, placed), sizes.isVertical);
    return { nodes: placed, edges: drawn, bounds: boundsOf(placed, drawn, presentation) };
  };
}

function measure(
  { orientation, presentation, ...options }: ChartLayoutOptions,
  labels: ReadonlyMap<string, LabelStack>,
): Sizes {
  const isVertical = orientation === 'vertical';
  const card = { x: options.nodeWidth, y: options.nodeHeight };
  const dot = { x: options.dotWidth, y: options.dotHeight };
  const sizeOf = (node: ChartNode) => (node.type === 'scene' ? card : dot);
  const along = (node: ChartNode) => sizeOf(node)[isVertical ? 'y' : 'x'];
  const across = (node: ChartNode) => sizeOf(node)[isVertical ? 'x' : 'y'];
  const gap = Math.max(GRID, roundGrid(presentation.columnGap));
  const tallest = [...labels.values()].reduce((most, { height }) => Math.max(most, height), 0);
  return {
    isVertical,
    along,
    across,
    between(from, to) {
      const areDots = from.type === 'interaction' && to.type === 'interaction';
      const room = areDots ? Math.max(GRID / 2, ceilGrid(presentation.beadGap) - along(from)) : gap;
      const stack = labels.get(edgeKey(from.id, to.id));
      return stack ? Math.max(room, GRID + stack[isVertical ? 'height' : 'width'] + GRID / 2) : room;
    },
    rowStep: ceilGrid(
      Math.max(isVertical ? card.x : card.y, isVertical ? dot.x : dot.y) + roundGrid(presentation.rowGap),
    ),
    cell: {
      width: Math.max(card.x, dot.x, MAX_LABEL),
      height: Math.max(card.y, dot.y, tallest),
    },
  };
}

/** Orders the nodes as the story reaches them, breadth first. The order decides which links count as leading back. */
function readStory(nodes: readonly ChartNode[], links: readonly ChartEdge[], entryId: string | undefined) {
  const outgoing = groupBy(links, ({ source }) => source);
  const incoming = groupBy(links, ({ target }) => target);
  const order = new Map<string, number>();
  for (const start of [entryId, ...nodes.map(({ id }) => id)]) {
    const next = start === undefined ? [] : [start];
    for (const id of next) {
      if (order.has(id)) continue;
      order.set(id, order.size);
      next.push(...(outgoing.get(id) ?? []).map(({ target }) => target));
    }
  }
  const targets = new Map([...outgoing].map(([id, list]) => [id, list.map(({ target }) => target)]));
  const sources = new Map([...incoming].map(([id, list]) => [id, list.map(({ source }) => source)]));
  return buildScrollGraphModel({
    sceneIds: new Set(nodes.map(({ id }) => id)),
    forwardOf: (id) => targets.get(id) ?? [],
    rootId: entryId,
    inView: () => true,
    rep: (id) => id,
    orderIndexOf: (id) => order.get(id)!,
    directFeedersOf: (id) => sources.get(id) ?? [],
    preserveAuthorOrder: false,
  });
}

type Nodes = ReadonlyMap<string, ChartNode>;

/** Places each node along the flow, after all nodes that lead forward to it. */
function placeAlong(model: ScrollGraphModel, byId: Nodes, sizes: Sizes) {
  const along = new Map<string, number>();
  const inOrder = model.nodes.toSorted((a, b) => model.depthOf.get(a)! - model.depthOf.get(b)!);
  for (const id of inOrder) {
    const node = byId.get(id)!;
    let start = ORIGIN.along;
    for (const feeder of model.feedersOf.get(id) ?? []) {
      const from = byId.get(feeder)!;
      const room = sizes.between(from, node);
      start = Math.max(start, along.get(feeder)! + sizes.along(from) / 2 + room);
    }
    along.set(id, ceilGrid(start + sizes.along(node) / 2));
  }
  return along;
}

/** The main line mostly runs straight on; each side branch takes the nearest free row beneath the one it leaves. */
function placeAsScroll(model: ScrollGraphModel, byId: Nodes, sizes: Sizes): Map<string, Spot> {
  const along = placeAlong(model, byId, sizes);
  const childrenOf = (id: string) => [
    ...(model.childrenOf.get(id) ?? []),
    ...(model.mergeChildrenByParent.get(id) ?? []),
  ];
  const taken: { from: number; to: number }[][] = [];
  const rowOf = new Map<string, number>();
  const roots = model.nodes.filter((id) => !model.parentOf.has(id));
  const start = roots.indexOf(model.start ?? '');
  if (start > 0) roots.unshift(...roots.splice(start, 1));

  for (const root of roots) {
    const branches = [{ id: root, above: rowOf.size > 0 ? taken.length - 1 : -1 }];
    // The branch that leaves last is placed first: it takes the nearest free row, and earlier branches pass beneath it.
    for (let branch = branches.pop(); branch; branch = branches.pop()) {
      const line: string[] = [];
      for (let id: string | undefined = branch.id; id !== undefined; id = childrenOf(id)[0]) line.push(id);
      const parent = model.parentOf.get(branch.id);
      const last = line.at(-1)!;
      const joins = model.forwardOf(last).map((target) => along.get(target) ?? 0);
      const from = parent === undefined ? 0 : along.get(parent)!;
      const to = Math.max(along.get(last)! + sizes.along(byId.get(last)!) / 2, ...joins);
      let row = branch.above + 1;
      while (taken[row]?.some((other) => other.from < to && from < other.to)) row++;
      while (taken.length <= row) taken.push([]);
      taken[row]!.push({ from, to });
      for (const id of line) {
        rowOf.set(id, row);
        const others = childrenOf(id).slice(1);
        branches.push(...others.toReversed().map((other) => ({ id: other, above: row })));
      }
    }
  }
  const firstRow = ORIGIN.across + ceilGrid(sizes.rowStep / 2);
  return new Map(
    [...rowOf].map(([id, row]) => [id, { along: along.get(id)!, across: firstRow + row * sizes.rowStep }]),
  );
}

/** Gives each step of the story a rank. The ranks are evenly spaced, and their nodes stacked around the middle. */
function placeInRanks(
  model: ScrollGraphModel,
  byId: Nodes,
  sizes: Sizes,
  links: readonly ChartEdge[],
): Map<string, Spot> {
  const ranks = groupBy(model.nodes, (id) => String(model.depthOf.get(id)));
  const tallest = Math.max(0, ...[...ranks.values()].map(({ length }) => length));
  const middle = ORIGIN.across + ceilGrid((tallest * sizes.rowStep) / 2);
  const widest = Math.max(0, ...model.nodes.map((id) => sizes.along(byId.get(id)!)));
  const room = Math.max(0, ...links.map(({ source, target }) => sizes.between(byId.get(source)!, byId.get(target)!)));
  const step = ceilGrid(widest + room);
  const spots = new Map<string, Spot>();
  for (const ids of ranks.values()) {
    ids.forEach((id, position) => {
      const along = ORIGIN.along + ceilGrid(widest / 2) + model.depthOf.get(id)! * step;
      spots.set(id, { along, across: roundGrid(middle + (position - (ids.length - 1) / 2) * sizes.rowStep) });
    });
  }
  return spots;
}

/** Routes lines along and between the rows of nodes. */
class Rows {
  readonly #byId: Nodes;
  readonly #spots: ReadonlyMap<string, Spot>;
  readonly #sizes: Sizes;
  readonly #rows: Map<string, { from: number; to: number }[]>;

  constructor(byId: Nodes, spots: ReadonlyMap<string, Spot>, sizes: Sizes) {
    this.#byId = byId;
    this.#spots = spots;
    this.#sizes = sizes;
    const extents = [...spots].map(([id, { along, across }]) => {
      const half = sizes.along(byId.get(id)!) / 2;
      return { row: String(across), from: along - half, to: along + half };
    });
    this.#rows = groupBy(extents, ({ row }) => row);
  }

  #isFree(across: number, from: number, to: number): boolean {
    return !this.#rows.get(String(across))?.some((node) => node.from < to && from < node.to);
  }

  route({ source, target }: ChartEdge, isReturn: boolean): Spot[] {
    const [from, to] = [this.#spots.get(source)!, this.#spots.get(target)!];
    const { along, across, rowStep } = this.#sizes;
    const [left, entered] = [this.#byId.get(source)!, this.#byId.get(target)!];
    if (isReturn) {
      // A line that leads back runs underneath its row.
      const under = from.across + rowStep / 2;
      const side = to.across > under ? -1 : 1;
      return [
        { along: from.along, across: from.across + across(left) / 2 },
        { along: from.along, across: under },
        { along: to.along, across: under },
        { along: to.along, across: to.across + (side * across(entered)) / 2 },
      ];
    }
    const start = { along: from.along + along(left) / 2, across: from.across };
    const end = { along: to.along - along(entered) / 2, across: to.across };
    const [afterStart, beforeEnd] = [start.along + GRID, end.along - GRID / 2];
    if (from.across === to.across) {
      if (this.#isFree(from.across, start.along, end.along)) return [start, end];
    } else if (this.#isFree(to.across, start.along, end.along)) {
      return afterStart < end.along ? [start, { along: afterStart, across: to.across }, end] : [start, end];
    } else if (this.#isFree(from.across, start.along, end.along)) {
      return [start, { along: beforeEnd - GRID / 2, across: from.across }, end];
    }
    const lane = to.across - rowStep / 2;
    return [start, { along: afterStart, across: lane }, { along: beforeEnd, across: lane }, end];
  }
}

/** Where the line from a node's centre to another point leaves the node. */
function borderPoint({ x, y, width, height }: StarChartRect, towards: StarChartPoint): StarChartPoint {
  const [dx, dy] = [towards.x - x, towards.y - y];
  const part = Math.min(width / 2 / Math.abs(dx), height / 2 / Math.abs(dy), 1);
  return { x: x + dx * part, y: y + dy * part };
}

function boundsOf(
  nodes: readonly StarChartRect[],
  edges: readonly PlacedChartEdge[],
  { regions }: StarChartPresentation,
): StarChartRect {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  const include = (x: number, y: number) => {
    [left, right] = [Math.min(left, x), Math.max(right, x)];
    [top, bottom] = [Math.min(top, y), Math.max(bottom, y)];
  };
  for (const { x, y, width, height } of nodes) {
    include(x - width / 2, y - height / 2);
    include(x + width / 2, y + height / 2);
  }
  for (const { points } of edges) for (const { x, y } of points) include(x, y);
  for (const { rect } of regions) {
    include(rect.x, rect.y);
    include(rect.x + rect.width, rect.y + rect.height);
  }
  if (left > right) return { x: 0, y: 0, width: 0, height: 0 };
  return { x: left - MARGIN, y: top - MARGIN, width: right - left + 2 * MARGIN, height: bottom - top + 2 * MARGIN };
}
