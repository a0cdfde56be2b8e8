import { expect, onTestFinished, test, vi } from 'vitest';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { buildGraph } from '../graph/model.ts';
import { createLiveCanvas, type FlowInstance } from './liveCanvas.ts';
import { positionsOf } from './mergeGraph.ts';
import { followMovedNodes } from './nodesInView.ts';
import type { CanvasProps } from './props.ts';

test.each([
  ['all are taken out of view', { edge: [5000, 0], middle: [5000, 900] }, { x: -4700, y: -600, zoom: 1 }],
  ['hidden and all are taken away', { edge: [5000, 0], middle: [5000, 900] }, { x: -4700, y: -600, zoom: 1 }],
  ['one of two is taken out of view', { middle: [5000, 900] }, undefined],
  ['all stay in view', { edge: [10, 0], middle: [320, 300] }, undefined],
])('the canvas goes along with the node in its middle only when %s', (when, moves, expected) => {
  const tabs = document.createElement('div');
  tabs.className = 'viewport-body';
  tabs.style.cssText = 'width: 800px; height: 700px';
  tabs.innerHTML = `<div class="canvas-wrap" style="height: 100%" ${when.startsWith('hidden') ? 'hidden' : ''}></div>`;
  document.body.append(tabs);
  onTestFinished(() => tabs.remove());
  const setViewport = vi.fn<(viewport: object) => void>();
  const canvas = createLiveCanvas(() => ({}) as CanvasProps);
  canvas.flow.set({ getViewport: () => ({ x: 0, y: 0, zoom: 1 }), setViewport } as unknown as FlowInstance);
  const at = (x: number, y: number) => ({ canvasPosition: { x, y } });
  const { nodes } = buildGraph(
    story({
      scenes: [scene('edge', [10], at(0, 0)), scene('middle', [10], at(300, 300)), scene('far', [10], at(9000, 0))],
    }),
    null,
  );
  const places = new Map(Object.entries(moves));
  canvas.nodes.set(
    nodes.map((node) => {
      const [x, y] = places.get(node.id) ?? [];
      return x === undefined ? node : { ...node, position: { x, y: y! } };
    }),
  );
  followMovedNodes(canvas, positionsOf(nodes));
  expect(setViewport.mock.lastCall?.[0]).toEqual(expected);
});
