/*
 * Runs the selection hook on a bare live canvas, without a rendered graph, and checks that a
 * selection made in the shared view state marks the node and deselects the edge.
 */
import { expect, onTestFinished, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { setView } from '#studio/state/view/viewState.ts';
import type { StoryCanvasEdge, StoryCanvasNode } from '../graph/model.ts';
import { createLiveCanvas } from './liveCanvas.ts';
import type { CanvasProps } from './props.ts';
import { useCanvasSelectionSync } from './selectionSync.ts';

test('a card that is selected elsewhere lets go of the line, which Delete would take along', async () => {
  // The view state outlives the test, so its selection is emptied again.
  onTestFinished(() => setView({ selectedNodeIds: [] }));
  const canvas = createLiveCanvas(() => ({}) as CanvasProps);
  canvas.nodes.set([{ id: 'a', position: { x: 0, y: 0 }, data: {} } as StoryCanvasNode]);
  canvas.edges.set([{ id: 'line', source: 'a', target: 'b', selected: true } as StoryCanvasEdge]);
  await renderHook(() => useCanvasSelectionSync(canvas));
  setView({ selectedNodeIds: ['a'] });
  expect([canvas.nodes.get()[0]!.selected, canvas.edges.get()[0]!.selected]).toEqual([true, false]);
});
