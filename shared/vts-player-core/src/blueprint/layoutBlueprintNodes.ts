/**
 * Computes where a chapter's nodes go on the canvas: columns are story depth, and a straight story runs along one row
 * with its branches fanning out above and below.
 */
import { collectFeeders, edgeKey, NONE, withoutLinks } from '../starchart/links.ts';
import { buildScrollGraphModel } from '../starchart/scrollGraph.ts';
import { collectTargets, findRewinds, type LayoutEdge } from './graph.ts';

export interface BlueprintPosition {
  x: number;
  y: number;
}

/** Top-left corners by node id. */
export type BlueprintPositions = Record<string, BlueprintPosition>;

const DEFAULTS = { nodeWidth: 240, nodeHeight: 165, columnGap: 140, rowGap: 40, startX: 40, startY: 0 } as const;

export interface BlueprintLayoutOptions extends Partial<Record<keyof typeof DEFAULTS, number>> {
  entryIds?: readonly string[];
  /** Heights by node id. Other nodes have the default height. */
  heights?: Readonly<Record<string, number>>;
  /** The author's order of branches, as `collectChildOrder` gives it. */
  childOrder?: Readonly<Record<string, number>>;
}

export function layoutBlueprintNodes(
  nodeIds: readonly string[],
  edges: readonly LayoutEdge[],
  options: BlueprintLayoutOptions = {},
): BlueprintPositions {
  const nodes = [...new Set(nodeIds)].filter((id) => typeof id === 'string' && id !== '');
  if (nodes.length === 0) return {};
  const { nodeWidth, columnGap, startX } = { ...DEFAULTS, ...options };
  const tree = buildTree(nodes, edges, options);
  const rowOf = placeRows(tree);
  const topOf = stackRows(rowOf, options);
  return Object.fromEntries(
    nodes.map((id) => {
      const x = Math.round(startX + tree.depthOf.get(id)! * (nodeWidth + columnGap));
      return [id, { x, y: Math.round(topOf.get(rowOf.get(id)!)!) }];
    }),
  );
}

interface Child {
  id: string;
  /** How many rows the child should lie below the one that continues the main line. Negative: above it. */
  offset: number;
}

interface Tree {
  nodes: readonly string[];
  roots: readonly string[];
  depthOf: ReadonlyMap<string, number>;
  childrenOf: ReadonlyMap<string, readonly Child[]>;
  /** Length of the longest chain of children below a node. */
  lineOf: ReadonlyMap<string, number>;
}

function buildTree(nodes: readonly string[], edges: readonly LayoutEdge[], options: BlueprintLayoutOptions): Tree {
  const targets = collectTargets(nodes, edges);
  const roots = findRoots(nodes, targets, options.entryIds);
  const rewinds = findRewinds([...roots, ...nodes], targets, new Set(roots));
  const forward = withoutLinks(nodes, (id) => targets.get(id)!, rewinds);
  const feeders = collectFeeders(nodes, forward);
  const orderIndex = new Map(nodes.map((id, index) => [id, index]));

  const model = buildScrollGraphModel({
    sceneIds: new Set(nodes),
    forwardOf: (id) => forward.get(id) ?? NONE,
    rootId: roots[0],
    inView: () => true,
    rep: (id) => id,
    orderIndexOf: (id) => orderIndex.get(id)!,
    directFeedersOf: (id) => feeders.get(id) ?? NONE,
    preserveAuthorOrder: true,
  });

  const childOrder = new Map(Object.entries(options.childOrder ?? {}));
  const childrenOf = new Map<string, Child[]>();
  for (const id of nodes) {
    const children = [...(model.childrenOf.get(id) ?? NONE), ...(model.mergeChildrenByParent.get(id) ?? NONE)];
    const order = (child: string) => childOrder.get(edgeKey(id, child)) ?? orderIndex.get(child)!;
    if (children.length > 1) children.sort((a, b) => order(a) - order(b));
    const restOfLine = model.heightOf.get(id)! - 1;
    const mainLine = children.findIndex((child) => model.heightOf.get(child) === restOfLine);
    childrenOf.set(
      id,
      children.map((child, index) => ({ id: child, offset: index - mainLine })),
    );
  }
  return { nodes, roots, depthOf: model.depthOf, childrenOf, lineOf: model.heightOf };
}

function findRoots(
  nodes: readonly string[],
  targets: ReadonlyMap<string, readonly string[]>,
  entryIds: readonly string[] = [],
): string[] {
  const entries = entryIds.filter((id) => targets.has(id));
  if (entries.length > 0) return entries;
  const led = new Set([...targets.values()].flat());
  const sources = nodes.filter((id) => !led.has(id));
  return sources.length > 0 ? sources : nodes.slice(0, 1);
}

function deepestFirst(nodes: readonly string[], depthOf: ReadonlyMap<string, number>): string[] {
  return nodes.toSorted((a, b) => depthOf.get(b)! - depthOf.get(a)!);
}

/** A subtree that is placed as one piece. Its rows are relative to the subtree's first node. */
interface Shape {
  cells: { id: string; row: number; depth: number }[];
  taken: Cells;
}

class Cells {
  readonly #taken = new Set<number>();

  add(row: number, depth: number): void {
    this.#taken.add(cellKey(row, depth));
  }

  fits({ cells }: Shape, shift: number): boolean {
    return cells.every(({ row, depth }) => !this.#taken.has(cellKey(row + shift, depth)));
  }
}

/** Packs a row and a depth into one number. Depths stay far below this factor; rows may be negative. */
const DEPTHS_PER_ROW = 2 ** 24;

function cellKey(row: number, depth: number): number {
  return row * DEPTHS_PER_ROW + depth;
}

const MOST_SHIFTS_IN_SHAPE = 400;
const MOST_ROWS_AWAY = 4000;

function placeRows(tree: Tree): Map<string, number> {
  const shapes = buildShapes(tree);
  const taken = new Cells();
  const rowOf = new Map<string, number>();
  const place = (id: string, row: number) => {
    rowOf.set(id, row);
    taken.add(row, tree.depthOf.get(id)!);
  };
  const placeShape = (shape: Shape, wanted: number, direction: number) => {
    const shift = findFreeRow(taken, shape, wanted, direction);
    for (const { id, row } of shape.cells) place(id, row + shift);
  };
  for (const [row, root] of tree.roots.entries()) if (!rowOf.has(root)) place(root, row);
  for (const root of new Set(tree.roots)) {
    const longestFirst = tree.childrenOf.get(root)!.toSorted((a, b) => tree.lineOf.get(b.id)! - tree.lineOf.get(a.id)!);
    for (const { id, offset } of longestFirst) {
      placeShape(shapes.get(id)!, rowOf.get(root)! + offset, Math.sign(offset) || 1);
    }
  }
  // Nodes in no root's subtree go below everything, each in a row of its own.
  let last = [...rowOf.values()].reduce((lowest, row) => Math.max(lowest, row), 0);
  for (const id of tree.nodes) if (!rowOf.has(id)) place(id, ++last);
  return rowOf;
}

function findFreeRow(taken: Cells, shape: Shape, wanted: number, direction: number): number {
  if (taken.fits(shape, wanted)) return wanted;
  for (let step = 1; step <= MOST_ROWS_AWAY; step++) {
    for (const row of [wanted + direction * step, wanted - direction * step]) if (taken.fits(shape, row)) return row;
  }
  return wanted;
}

/** Builds a shape for the subtree of each node, except for the roots. */
function buildShapes(tree: Tree): Map<string, Shape> {
  const shapes = new Map<string, Shape>();
  const roots = new Set(tree.roots);
  for (const id of deepestFirst(tree.nodes, tree.depthOf)) {
    if (!roots.has(id)) shapes.set(id, shapeOf(id, tree, shapes));
  }
  return shapes;
}

/** Builds a node's shape by extending its main child's, since a copy would be slow in a long chain. */
function shapeOf(id: string, { depthOf, childrenOf }: Tree, shapes: ReadonlyMap<string, Shape>): Shape {
  const children = childrenOf.get(id)!.toSorted((a, b) => Math.abs(a.offset) - Math.abs(b.offset));
  const [mainLine, ...branches] = children;
  const shape = (mainLine && shapes.get(mainLine.id)) ?? { cells: [], taken: new Cells() };
  const add = (cell: Shape['cells'][number]) => {
    shape.cells.push(cell);
    shape.taken.add(cell.row, cell.depth);
  };
  add({ id, row: 0, depth: depthOf.get(id)! });
  for (const { id: branch, offset } of branches) {
    const part = shapes.get(branch)!;
    const direction = Math.sign(offset);
    let shift = offset;
    const farthest = offset + direction * MOST_SHIFTS_IN_SHAPE;
    while (shift !== farthest && !shape.taken.fits(part, shift)) shift += direction;
    for (const cell of part.cells) add({ ...cell, row: cell.row + shift });
  }
  return shape;
}

/** Top edge of every row in use. A row has room for its tallest node, and all its nodes are aligned at the top. */
function stackRows(rowOf: ReadonlyMap<string, number>, options: BlueprintLayoutOptions): Map<number, number> {
  const { nodeHeight, rowGap, startY } = { ...DEFAULTS, ...options };
  const given = new Map(Object.entries(options.heights ?? {}));
  const heightOf = new Map<number, number>();
  for (const [id, row] of rowOf) {
    const height = given.get(id) ?? 0;
    const usable = height > 0 && Number.isFinite(height) ? height : nodeHeight;
    heightOf.set(row, Math.max(heightOf.get(row) ?? nodeHeight, usable));
  }
  const topOf = new Map<number, number>();
  let top = startY;
  for (const [row, height] of [...heightOf].toSorted(([a], [b]) => a - b)) {
    topOf.set(row, top);
    top += height + rowGap;
  }
  return topOf;
}
