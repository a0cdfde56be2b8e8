/** Merges the graph, which is rebuilt after every edit, into the drawn one. What hasn't changed keeps its object. */
import type { XYPosition } from '@xyflow/react';
import type { StoryCanvasEdge, StoryCanvasNode } from '../graph/model.ts';

export type PositionsById = ReadonlyMap<string, XYPosition>;

export const positionsOf = (nodes: readonly StoryCanvasNode[]): PositionsById =>
  new Map(nodes.map(({ id, position }) => [id, position]));

/**
 * Moves a node only when its stored position has changed since the last merge, as after an undo. Otherwise
 * the drawn position stays, since a move that has just ended may not be stored yet. A node that is being
 * dragged never moves by itself.
 */
export function mergeNodes(
  live: StoryCanvasNode[],
  built: readonly StoryCanvasNode[],
  storedBefore: PositionsById,
  selectedIds: readonly string[],
): StoryCanvasNode[] {
  const liveById = new Map(live.map((node) => [node.id, node]));
  const merged = built.map((node) => {
    const current = liveById.get(node.id);
    if (!current) return { ...node, selected: selectedIds.includes(node.id) };
    const isHeld = current.dragging || isSamePosition(storedBefore.get(node.id), node.position);
    const position = isHeld ? current.position : node.position;
    const next = { ...current, ...node, position, selected: current.selected ?? false };
    return sameNodeForRender(current, next) ? current : next;
  });
  return keepSameList(live, merged);
}

export function mergeEdges(live: StoryCanvasEdge[], built: readonly StoryCanvasEdge[]): StoryCanvasEdge[] {
  const liveById = new Map(live.map((edge) => [edge.id, edge]));
  const merged = built.map((edge) => {
    const current = liveById.get(edge.id);
    const next = current?.selected ? { ...edge, selected: true } : edge;
    return current && sameEdgeForRender(current, next) ? current : next;
  });
  return keepSameList(live, merged);
}

/** Whether a node can keep its object. Its data must be identical, since search also reads fields that cards hide. */
function sameNodeForRender(a: StoryCanvasNode, b: StoryCanvasNode): boolean {
  return (
    a === b ||
    (a.data === b.data &&
      a.type === b.type &&
      isSamePosition(a.position, b.position) &&
      (a.className ?? '') === (b.className ?? '') &&
      (a.selected ?? false) === (b.selected ?? false) &&
      a.hidden === b.hidden)
  );
}

function sameEdgeForRender(a: StoryCanvasEdge, b: StoryCanvasEdge): boolean {
  return (
    a === b ||
    (a.source === b.source &&
      a.target === b.target &&
      a.sourceHandle === b.sourceHandle &&
      a.targetHandle === b.targetHandle &&
      a.type === b.type &&
      (a.label ?? '') === (b.label ?? '') &&
      (a.selected ?? false) === (b.selected ?? false) &&
      (a.animated ?? false) === (b.animated ?? false) &&
      // The delete button needs the latest stored handle.
      a.data?.rawSourceHandle === b.data?.rawSourceHandle &&
      a.style?.stroke === b.style?.stroke &&
      a.style?.strokeWidth === b.style?.strokeWidth &&
      a.style?.strokeDasharray === b.style?.strokeDasharray)
  );
}

function isSamePosition(a: XYPosition | undefined, b: XYPosition): boolean {
  return a?.x === b.x && a.y === b.y;
}

function keepSameList<T>(before: T[], after: T[]): T[] {
  return before.length === after.length && after.every((item, index) => item === before[index]) ? before : after;
}
