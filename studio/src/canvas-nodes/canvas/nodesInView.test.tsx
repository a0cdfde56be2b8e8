import { expect, onTestFinished, test, vi } from 'vitest';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { setView } from '#studio/state/view/viewState.ts';
import { buildGraph } from '../graph/model.ts';
import { createLiveCanvas, type FlowInstance } from './liveCanvas.ts';
import { positionsOf } from './mergeGraph.ts';
import { followMovedNodes, keepSelectedInView } from './nodesInView.ts';
import type { CanvasProps } from './props.ts';

function showCanvas(isHidden = false) {
  const tabs = document.createElement('div');
  tabs.className = 'viewport-body';
  tabs.style.cssText = 'width: 800px; height: 700px';
  // A hidden canvas has no width, so the size is then taken from the 800 by 700 element around it.
  tabs.innerHTML = `<div class="canvas-wrap" style="height: 100%" ${isHidden ? 'hidden' : ''}></div>`;
  document.body.append(tabs);
  onTestFinished(() => tabs.remove());
  const setViewport = vi.fn<(viewport: object) => void>();
  const canvas = createLiveCanvas(() => ({}) as CanvasProps);
  // At zoom 1 with no offset, positions in the graph equal pixels in the canvas.
  canvas.flow.set({ getViewport: () => ({ x: 0, y: 0, zoom: 1 }), setViewport } as unknown as FlowInstance);
  const at = (x: number, y: number) => ({ canvasPosition: { x, y } });
  const { nodes } = buildGraph(
    story({
      scenes: [scene('edge', [10], at(0, 0)), scene('middle', [10], at(300, 300)), scene('far', [10], at(9000, 0))],
    }),
    null,
  );
  return { tabs, canvas, nodes, setViewport };
}

// The view's centre is (400, 350), so of the two visible cards 'middle' is the nearer. Going from
// (300, 300) to (5000, 900), it takes the view along by -4700 and -600. The card 'far' is out of
// view throughout.
test.each([
  ['all are taken out of view', { edge: [5000, 0], middle: [5000, 900] }, { x: -4700, y: -600, zoom: 1 }],
  ['hidden and all are taken away', { edge: [5000, 0], middle: [5000, 900] }, { x: -4700, y: -600, zoom: 1 }],
  ['one of two is taken out of view', { middle: [5000, 900] }, undefined],
  ['all stay in view', { edge: [10, 0], middle: [320, 300] }, undefined],
])('the canvas goes along with the node in its middle only when %s', (when, moves, expected) => {
  const { canvas, nodes, setViewport } = showCanvas(when.startsWith('hidden'));
  const places = new Map(Object.entries(moves));
  canvas.nodes.set(
    nodes.map((node) => {
      const [x, y] = places.get(node.id) ?? [];
      // An unmoved node keeps its position object, since moves are detected by identity.
      return x === undefined ? node : { ...node, position: { x, y: y! } };
    }),
  );
  followMovedNodes(canvas, positionsOf(nodes));
  // Without a call lastCall is undefined, which is what the cases that expect no move compare
  // with.
  expect(setViewport.mock.lastCall?.[0]).toEqual(expected);
});

test('a selected card stays in view when a panel takes its place on the canvas', async () => {
  const { tabs, canvas, nodes, setViewport } = showCanvas();
  canvas.nodes.set(nodes);
  // Has to start at the full 800 pixels, because only a later, smaller width counts as narrowing.
  onTestFinished(keepSelectedInView(canvas));
  onTestFinished(() => setView({ selectedNodeIds: [] }));
  setView({ selectedNodeIds: ['middle'] });
  tabs.style.width = '400px';
  // The card is 240 wide and starts at 300. To end 48 before the new edge at 400 it must start at
  // 112, hence -188. The resize is reported later, so the test polls.
  await expect.poll(() => setViewport.mock.lastCall?.[0]).toEqual({ x: -188, y: 0, zoom: 1 });
});
