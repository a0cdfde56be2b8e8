import { expect, test } from 'vitest';
import { createStarChartOrientationTransform, transformBlueprintToStarChartPositions } from './layoutCalculator.ts';
import { buildScrollGraphModel, type ScrollGraphInput } from './scrollGraph.ts';

/** Links written as "A-B A-C"; the author's order is that of the nodes. */
function buildModel(nodes: string, links: string, input: Partial<ScrollGraphInput> = {}) {
  const pairs = links.split(' ').map((link) => link.split('-') as [string, string]);
  return buildScrollGraphModel({
    sceneIds: new Set(nodes),
    forwardOf: (id) => pairs.filter(([source]) => source === id).map(([, target]) => target),
    rootId: nodes[0],
    inView: () => true,
    rep: (id) => id,
    orderIndexOf: (id) => nodes.indexOf(id),
    directFeedersOf: (id) => pairs.filter(([, target]) => target === id).map(([source]) => source),
    preserveAuthorOrder: false,
    ...input,
  });
}

test.each([
  ['a loop is cut where it returns to the start', 'ABC', 'A-B B-C C-A', { A: 0, B: 1, C: 2 }],
  ['a loop further on is cut where it returns to an earlier node', 'ACB', 'A-B B-C C-B', { A: 0, C: 0, B: 1 }],
  ['the longest way counts', 'ABCD', 'A-D A-B B-C C-D D-D', { A: 0, B: 1, C: 2, D: 3 }],
])('%s', (_, nodes, links, depths) => {
  expect(Object.fromEntries(buildModel(nodes, links).depthOf)).toEqual(depths);
});

test('a node where branches meet hangs on the deepest one, the main line comes first, then the author’s order', () => {
  const links = 'A-B A-C A-D C-E E-F D-G F-M G-M';
  const model = buildModel('ABCDEFGM', links);
  expect(model.childrenOf.get('A')).toEqual(['C', 'B', 'D']);
  expect(model.parentOf.get('M')).toBe('F');
  expect(model.mergeChildrenByParent).toEqual(new Map([['F', ['M']]]));
  expect(buildModel('ABCDEFGM', links, { preserveAuthorOrder: true }).childrenOf.get('A')).toEqual(['B', 'C', 'D']);
});

test('of two equally deep branches the one with the longer story after it gets the shared node', () => {
  const model = buildModel('ABCMXY', 'A-B A-C B-M C-M C-X X-Y');
  expect(model.parentOf.get('M')).toBe('C');
  expect(buildModel('ABCM', 'A-B A-C B-M C-M').parentOf.get('M')).toBe('B');
});

test('hidden and folded nodes are no part of the model', () => {
  const rep = (id: string) => (id === 'B' ? 'A' : id);
  const model = buildModel('ABCD', 'A-B B-C A-D', { rootId: 'B', rep, inView: (id) => id !== 'D' });
  expect(model).toMatchObject({ nodes: ['A', 'C'], start: 'A' });
  expect(buildModel('', 'A-B').start).toBeUndefined();
});

test('turning the star chart twice gives back every place', () => {
  const { point, rect, lane } = createStarChartOrientationTransform();
  expect(point({ x: 140, y: 60 })).toEqual({ x: 40, y: 160 });
  expect(point(point({ x: 7, y: 9 }))).toEqual({ x: 7, y: 9 });
  expect(rect({ x: 40, y: 60, width: 3, height: 5 })).toEqual({ x: 40, y: 60, width: 5, height: 3 });
  expect(lane({ start: 100, size: 8 }, 'horizontal')).toEqual({ start: 80, size: 8 });
  expect(lane({ start: 80, size: 8 }, 'vertical')).toEqual({ start: 100, size: 8 });
});

test('the star chart follows the canvas on a grid, whatever has no place there', () => {
  type Chapter = NonNullable<Parameters<typeof transformBlueprintToStarChartPositions>[0]>;
  const scenes = [
    { id: 'a', canvasPosition: { x: 100, y: 100 } },
    { id: 'lost', canvasPosition: { x: NaN, y: 0 } },
  ];
  const interactions = [{ id: 'b', canvasPosition: { x: 500, y: 260 } }, { id: 'unplaced' }];
  expect(transformBlueprintToStarChartPositions({ scenes, interactions } as unknown as Chapter)).toEqual({
    a: { x: 60, y: 60, pinned: true },
    b: { x: 360, y: 180, pinned: true },
  });
  expect(transformBlueprintToStarChartPositions(undefined)).toEqual({});
});
