/*
 * Checks the layouts, graph searches and size estimate of story blueprints against fixed results.
 * Small graphs are written as strings such as 'A-B A-C', which a helper turns into edges; another
 * turns pixel positions back into columns and rows, so that the table of cases stays readable. The
 * remaining tests compare pixels, edge keys or order numbers directly.
 */
import { expect, test } from 'vitest';
import type { PloqChapter } from '#schema';
import { collectChildOrder } from './childOrder.ts';
import { collectRewindEdgeKeys } from './graph.ts';
import { type BlueprintLayoutOptions, layoutBlueprintNodes } from './layoutBlueprintNodes.ts';
import { layoutNodes } from './layoutNodes.ts';
import { estimateInteractionHeight } from './nodeSize.ts';

/**
 * Needs at least one link, and ids without a hyphen or space: 'A-B B-C' gives A to B and B to C.
 */
const edgesOf = (links: string) =>
  links.split(' ').map((link) => {
    const [source, target] = link.split('-') as [string, string];
    return { source, target };
  });

/** Column and row of each node, counted in default node sizes. */
function cells(nodes: string, links: string, options: BlueprintLayoutOptions = {}) {
  const positions = layoutBlueprintNodes(nodes.split(''), edgesOf(links), options);
  // Undoes the default spacing: x starts at 40 and grows by 380 a column, y grows by 205 a row, so
  // x 420 and y 205 become [1, 1].
  return Object.fromEntries(Object.entries(positions).map(([id, { x, y }]) => [id, [(x - 40) / 380, y / 205]]));
}

// Expected cells are [column, row]. In the third case `childOrder` puts C before B, so C takes row
// 0 and the others move to row 1. In the last case B's children fill rows 0 and 1, so C starts at
// row 2.
test.each([
  ['a straight story runs along one row', 'ABC', 'A-B B-C', {}, { A: [0, 0], B: [1, 0], C: [2, 0] }],
  ['a later branch goes below', 'ABCD', 'A-B A-C B-D', {}, { A: [0, 0], B: [1, 0], C: [1, 1], D: [2, 0] }],
  [
    'an earlier branch goes above',
    'ABCD',
    'A-B A-C B-D',
    { childOrder: { 'A>C': 0, 'A>B': 1 } },
    { A: [0, 1], B: [1, 1], C: [1, 0], D: [2, 1] },
  ],
  ['a way back changes nothing', 'ABC', 'A-B B-C C-A', { entryIds: ['A'] }, { A: [0, 0], B: [1, 0], C: [2, 0] }],
  [
    'what no entry leads to lies below, in its own column',
    'ABXY',
    'A-B X-Y',
    { entryIds: ['A'] },
    { A: [0, 0], B: [1, 0], X: [0, 1], Y: [1, 2] },
  ],
  [
    'branches of branches give way to each other',
    'ABCDEFG',
    'A-B A-C B-D B-E C-F C-G',
    {},
    { A: [0, 0], B: [1, 0], C: [1, 2], D: [2, 0], E: [2, 1], F: [2, 2], G: [2, 3] },
  ],
])('%s', (_, nodes, links, options, expected) => {
  expect(cells(nodes, links, options)).toEqual(expected);
});

test('a row is as tall as its tallest node', () => {
  const heights = { A: 0, B: 300, C: NaN };
  const positions = layoutBlueprintNodes(['A', 'B', 'C', '', 'A'], edgesOf('A-B A-C'), { heights, startY: 10 });
  // C lies 340 below B: B's height of 300 and a gap of 40. The heights 0 and NaN must not spoil
  // the sums, and neither the empty id nor the second A may add a node.
  expect(positions).toEqual({ A: { x: 40, y: 10 }, B: { x: 420, y: 10 }, C: { x: 420, y: 350 } });
  expect(layoutBlueprintNodes([], [])).toEqual({});
});

test('a story of thousands of scenes in a row is laid out whole', () => {
  const ids = Array.from({ length: 10_000 }, (_, index) => `scene-${index}`);
  // `slice(1)` shifts the indexes by one, so `ids[index]` is the scene just before `target`.
  const edges = ids.slice(1).map((target, index) => ({ source: ids[index]!, target }));
  // Listed backwards, every search has to go all the way down.
  expect(layoutBlueprintNodes(ids.toReversed(), edges)[ids.at(-1)!]).toEqual({ x: 40 + 9999 * 380, y: 0 });
});

test('ways back lead to an entry or close a loop', () => {
  const edges = edgesOf('A-B B-C C-B C-A D-A D-D C-X');
  // With A as an entry, each link to A counts, D>A included. D-D is dropped as a link to itself,
  // and C-X because X isn't among the nodes.
  expect(collectRewindEdgeKeys(['A', 'B', 'C', 'D'], edges, ['A'])).toEqual(new Set(['C>B', 'C>A', 'D>A']));
  // Without entries only loops count. The search from A has closed A before the one from D starts,
  // so D>A is no way back.
  expect(collectRewindEdgeKeys(['A', 'B', 'C', 'D'], edges)).toEqual(new Set(['C>B', 'C>A']));
});

test('branches keep the order of the handles that they leave by', () => {
  const chapter = {
    scenes: [
      {
        id: 's',
        handles: [
          { id: 'late', timestamp: 9 },
          { id: 'early', timestamp: 2 },
        ],
      },
    ],
    interactions: [{ id: 'i', stage: { outputs: [{ id: 'x' }, { id: 'y' }] }, options: [{ id: 'old' }] }],
    connections: [
      { source: 's', target: 'a', sourceHandle: 'late' },
      { source: 's', target: 'a', sourceHandle: 'early' },
      { source: 'i', target: 'b', sourceHandle: 'option-y' },
      { source: 'i', target: 'c', sourceHandle: 'option-out-x' },
      { source: 'i', target: 'd', sourceHandle: 'old' },
    ],
  } as unknown as PloqChapter;
  // Sorted by time, 'early' is 0 and 'late' is 1, and the two links from s to a share the smaller
  // number. 'old' is unknown because the stage's outputs replace the options.
  expect(collectChildOrder(chapter)).toEqual({ 's>a': 0, 'i>b': 1, 'i>c': 0, 'i>d': Number.MAX_SAFE_INTEGER });
});

test.each([
  [3, true, 332],
  [25, false, 945],
  [2.7, false, 153],
])('an interaction with %s exits (video: %s) is about %s high', (exits, hasVideo, height) => {
  expect(estimateInteractionHeight(exits, hasVideo)).toBe(height);
});

test('the older layout centres the entry, and stacks what follows by time and by exit around its parent', () => {
  const handles = [
    { id: 'h1', timestamp: 1, label: '', loopDuration: 0, loopVolume: 0 },
    { id: 'h2', timestamp: 9, label: '', loopDuration: 0, loopVolume: 0 },
  ];
  const snapshot = {
    chapters: [
      {
        scenes: [{ id: 'entry', isEntry: true, handles }, { id: 'late' }, { id: 'soon' }, { id: 'one' }, { id: 'two' }],
        interactions: [{ id: 'choice' }],
      },
    ],
  };
  const exit = { source: 'choice', isOption: true };
  // Both pairs are listed against the expected order, so keeping the edge order would fail: h1 at
  // time 1 precedes h2 at 9, and `branchOrder` 0 precedes 1.
  const edges = [
    { source: 'entry', target: 'late', sourceHandle: 'h2' },
    { source: 'entry', target: 'soon', sourceHandle: 'h1' },
    { source: 'soon', target: 'choice' },
    { ...exit, target: 'two', branchOrder: 1 },
    { ...exit, target: 'one', branchOrder: 0 },
  ];
  const ids = ['entry', 'late', 'soon', 'choice', 'one', 'two'];
  // The pinned `late` still takes up its place below `soon`, which therefore stays 122.5 above the
  // entry's centre.
  const positions = layoutNodes(snapshot, ids, edges, { startY: 100, pinnedPositions: { late: { x: 1, y: 2 } } });
  // Scenes are 165 high, 80 apart; the empty interaction is 48 high and stands beside its parent.
  const soon = 100 - (165 + 80) / 2;
  // Each calculated y is a centre less half the node's height. With the centre of `soon` at -22.5,
  // `one` has its centre at -145 and its top at -227.5.
  expect(positions).toEqual({
    entry: { x: 40, y: 100 - 82.5 },
    soon: { x: 420, y: soon - 82.5 },
    late: { x: 1, y: 2 },
    choice: { x: 800, y: soon - 24 },
    one: { x: 1180, y: soon - 122.5 - 82.5 },
    two: { x: 1180, y: soon + 122.5 - 82.5 },
  });
});
