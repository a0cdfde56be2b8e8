/**
 * Estimates the sizes and handles of cards when a large chapter is opened. Drawing every card once only to
 * measure it would take seconds. Once a card comes into view and is drawn, it is measured like any other.
 */
import { type NodeHandle, Position } from '@xyflow/react';
import { estimateNodeSize, exitRowCentre, orderedHandles } from '#studio/state/edits/placement.ts';
import { mapChanged } from '#studio/state/edits/records.ts';
import type { StoryCanvasNode } from '../graph/model.ts';

export function withEstimatedCards(nodes: readonly StoryCanvasNode[]): StoryCanvasNode[] {
  return nodes.map((node) => {
    const measured = estimateNodeSize(node.data);
    return { ...node, measured, handles: estimateHandles(node, measured) };
  });
}

function estimateHandles(
  { data }: StoryCanvasNode,
  { width, height }: { width: number; height: number },
): NodeHandle[] {
  const exits = orderedHandles(data).map((id): NodeHandle => ({
    id,
    type: 'source',
    position: Position.Right,
    x: width,
    y: exitRowCentre(data, { height }, id),
  }));
  const end: NodeHandle = { type: 'source', position: Position.Right, x: width, y: height / 2 };
  const entry: NodeHandle = { type: 'target', position: Position.Left, x: 0, y: height / 2 };
  return [entry, ...(exits.length > 0 ? exits : [end])];
}

/** Drops the estimated handles, so that measured ones can replace them. */
export function forgetEstimatedHandles(nodes: StoryCanvasNode[]): StoryCanvasNode[] {
  return mapChanged(nodes, (node) => {
    if (!node.handles) return node;
    const { handles: _, ...rest } = node;
    return rest;
  });
}
