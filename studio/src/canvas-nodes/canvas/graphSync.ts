import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { PloqChapter } from '#schema';
import type { NodePositionUpdate } from '#studio/state/edits/chapterEditor.ts';
import { formatLayout } from '#studio/state/edits/placement.ts';
import { getView } from '#studio/state/view/viewState.ts';
import type { StoryCanvasEdge, StoryCanvasNode } from '../graph/model.ts';
import { CANVAS_VIRTUALIZE_NODE_LIMIT } from './flowOptions.ts';
import type { LiveCanvas } from './liveCanvas.ts';
import { mergeEdges, mergeNodes, type PositionsById, positionsOf } from './mergeGraph.ts';
import { followMovedNodes } from './nodesInView.ts';
import { withEstimatedCards } from './undrawnNodes.ts';

interface BuiltGraph {
  nodes: StoryCanvasNode[];
  edges: StoryCanvasEdge[];
}

/** Shows each new state of the chapter on the canvas, and stores the places of nodes that had none. */
export function useCanvasGraphSync(canvas: LiveCanvas, built: BuiltGraph) {
  const storedPositions = useRef<PositionsById>(new Map());
  useLayoutEffect(() => {
    const before = canvas.nodes.get();
    const isLargeOpening = before.length === 0 && built.nodes.length > CANVAS_VIRTUALIZE_NODE_LIMIT;
    const nodes = isLargeOpening ? withEstimatedCards(built.nodes) : built.nodes;
    canvas.nodes.set(mergeNodes(before, nodes, storedPositions.current, getView().selectedNodeIds));
    followMovedNodes(canvas, positionsOf(before));
    canvas.edges.set((edges) => mergeEdges(edges, built.edges));
    storedPositions.current = positionsOf(built.nodes);
  }, [canvas, built]);

  useEffect(() => {
    const places = placesToStore(built.nodes);
    if (places.length === 0) return;
    const placeNew = (chapter: PloqChapter) => {
      const unplaced = new Set(nodesOf(chapter).flatMap(({ id, canvasPosition }) => (canvasPosition ? [] : [id])));
      return places.filter(({ id }) => unplaced.has(id));
    };
    // Makes no undo step, since just opening a chapter would otherwise clear the redo history.
    canvas.editor.updateNodePositions(placeNew, { skipHistory: true });
  }, [canvas, built]);

  const [handleFormatLayout] = useState(() => () => {
    canvas.editor.updateNodePositions((chapter) => formatLayout(chapter, measuredHeights(canvas.nodes.get())));
  });
  return { handleFormatLayout };
}

/** The shown places of the nodes that have no stored place yet. */
function placesToStore(nodes: readonly StoryCanvasNode[]): NodePositionUpdate[] {
  return nodes.filter(({ data }) => !data.canvasPosition).map(({ id, position }) => ({ id, ...position }));
}

const nodesOf = ({ scenes, interactions }: PloqChapter) => [...scenes, ...interactions];

/** The known heights of the cards, but not of the empty shells that stand in for cards out of view. */
function measuredHeights(nodes: readonly StoryCanvasNode[]): Record<string, number> {
  const shells = new Set(
    [...document.querySelectorAll('.react-flow__node:has([data-node-shell])')].map((node) =>
      node.getAttribute('data-id'),
    ),
  );
  return Object.fromEntries(
    nodes.flatMap(({ id, measured, height = 0 }) => {
      const shown = measured?.height || height;
      return shown > 0 && !shells.has(id) ? [[id, shown]] : [];
    }),
  );
}
