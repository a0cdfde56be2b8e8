/** The chapter is built anew after every edit; what looks the same keeps its object, and with it its card and its size. */
import type { XYPosition } from '@xyflow/react';
import type { StoryCanvasEdge, StoryCanvasNode } from '../graph/model.ts';

export type PositionsById = ReadonlyMap<string, XYPosition>;

export const positionsOf = (nodes: readonly StoryCanvasNode[]): PositionsById =>
  new Map(nodes.map(({ id, position }) => [id, position]));

/**
 * A node moves when its stored position has changed since the last merge, as undo or another writer does, and stays where it is
 * when it has not: its own move may still be on the way to the work. The node under the author's hand never jumps.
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

/** Cards compare what they show by themselves. Their data must be the latest all the same: inspectors start from them. */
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
      // A line also needs its stored handle, by which it deletes its connection.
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
