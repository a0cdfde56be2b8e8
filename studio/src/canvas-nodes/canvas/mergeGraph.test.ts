/*
 * Checks how a rebuilt graph is merged into the drawn one: whose positions win, what keeps its
 * object and where the selection comes from. The tests share the graph of one small chapter and
 * its stored positions, vary a copy as a drag, a selection or an edit would, and merge the two.
 */
import { expect, test } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { buildGraph, type StoryCanvasNode } from '../graph/model.ts';
import { mergeEdges, mergeNodes, positionsOf } from './mergeGraph.ts';

const at = (x: number) => ({ canvasPosition: { x, y: 0 } });
const work = story({
  scenes: [scene('a', [10], at(0)), scene('b', [10], at(400))],
  interactions: [choice('c', ['left'], at(800))],
  connections: ['a at-10 b', 'a gone c'],
});

/** The work after an edit, built for the canvas. */
function edited(edit: (draft: PloqSnapshot['chapters'][number]) => unknown) {
  const [chapter] = work.chapters;
  // Copies both lists so that an edit leaves the shared work alone. The entries themselves are
  // still shared, so an edit has to replace them, not change them in place.
  const draft = { ...chapter!, scenes: [...chapter!.scenes], connections: [...chapter!.connections] };
  edit(draft);
  return buildGraph({ ...work, chapters: [draft] }, null);
}

const before = buildGraph(work, null);
const stored = positionsOf(before.nodes);
const xOf = (nodes: readonly StoryCanvasNode[]) => nodes.map(({ position }) => position.x);

test('nodes follow the work only where it has moved them, and never out of the author’s hand', () => {
  const measured = { width: 240, height: 165 };
  // Draws every node 7 to the right of its stored place, like a drag that has not been stored yet.
  const live = before.nodes.map((node) => ({ ...node, measured, position: { x: node.position.x + 7, y: 0 } }));
  expect(mergeNodes(live, before.nodes, stored, [])).toBe(live);

  const { nodes } = edited(({ scenes }) => {
    scenes[0] = { ...scenes[0]!, ...at(50) };
    scenes[1] = { ...scenes[1]!, label: '港口' };
  });
  const merged = mergeNodes(live, nodes, stored, []);
  // Only the stored x of a has changed, from 0 to 50, so a goes to 50. The others keep their drawn
  // 407 and 807.
  expect(xOf(merged)).toEqual([50, 407, 807]);
  // A new position replaces a and a new label replaces b, while c keeps its object.
  expect(merged.map((node, index) => node === live[index])).toEqual([false, false, true]);
  expect(merged[1]).toMatchObject({ measured, data: { label: '港口' } });
  // While a is being dragged it stays at 7, although its stored x is now 50.
  expect(xOf(mergeNodes([{ ...live[0]!, dragging: true }, ...live.slice(1)], nodes, stored, []))).toEqual([
    7, 407, 807,
  ]);
});

test('what an inspector edits next is never older than the work', () => {
  const { nodes } = edited(({ scenes }) => {
    scenes[0] = { ...scenes[0]!, handles: [{ ...scenes[0]!.handles[0]!, loopDuration: 2 }] };
  });
  expect(mergeNodes(before.nodes, nodes, stored, [])[0]?.data).toMatchObject({ handles: [{ loopDuration: 2 }] });
});

test('nodes keep their selection, and new ones take it from the studio', () => {
  const live = [{ ...before.nodes[0]!, selected: true }, before.nodes[1]!];
  // No c is drawn yet, so it takes its selection from the ids. The drawn a stays selected although
  // the ids leave it out.
  const merged = mergeNodes(live, before.nodes, stored, ['c']);
  expect(merged.map(({ selected }) => selected)).toEqual([true, false, true]);
});

test('a line is drawn from the connection as it is stored now', () => {
  const live = before.edges.map((edge) => ({ ...edge, selected: true }));
  const { edges } = edited(({ connections }) => (connections[1] = { ...connections[1]!, sourceHandle: 'other' }));
  const merged = mergeEdges(live, edges);
  // The first line matches in every compared field. The second has a new stored handle, so it is
  // replaced but stays selected.
  expect(merged.map((edge, index) => edge === live[index])).toEqual([true, false]);
  expect(merged[1]).toMatchObject({ selected: true, data: { rawSourceHandle: 'other' } });
});
