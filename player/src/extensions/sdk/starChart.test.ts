/*
 * Checks the star chart functions on one small story with branches, a way back and a timeout. The
 * story is described once, and `sourceOf` lays a viewer's progress over it, by default that of
 * someone who let `stairs` run out and reached `roof`. Each test changes the part of the progress
 * it is about and compares routes, live lines or layouts. Edges are named by their handles through
 * `by`, so no test depends on generated ids.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { drawChart } from '../../story/chart.ts';
import { describeStory, type StoryWay, withProgress } from '../../story/dataSource.ts';
import { chartFunctions } from './starChart.ts';

/** "door" at 2 s leads back into the scene or on to "cellar"; "stairs" at 6 s to "roof", by choice or by waiting. */
const ask = (id: string, exits: string[]) => {
  const outputs = exits.map((exit) => ({ id: exit, name: `出口 ${exit}` }));
  // Only the button of `door` has a name, which becomes the label of its first exit. The exits
  // without a named button take the output's name instead.
  const name = id === 'door' ? '贴片' : undefined;
  const entities = [{ id: 'b', type: 'button', name, triggerBinding: { mode: 'output', outputId: exits[0] } }];
  return buildInteraction(id, { timeoutSeconds: 5, stage: { outputs, entities } });
};
/**
 * Listed with the later handle first, so the chain comes out right only if it is sorted by time.
 */
const handles = [6, 2].map((timestamp) => ({ id: `at${timestamp}`, label: '', timestamp }));
const chapter = buildChapter({
  scenes: [
    buildScene('hall', { isEntry: true, handles, totalDuration: 8 }),
    buildScene('cellar'),
    buildScene('roof', { endingType: 'victory' }),
  ],
  interactions: [ask('door', ['down', 'back']), ask('stairs', ['up'])],
  connections: [
    buildConnection('hall', 'at6', 'stairs'),
    buildConnection('hall', 'at2', 'door'),
    buildConnection('door', 'option-down', 'cellar'),
    buildConnection('door', 'option-back', 'hall'),
    buildConnection('stairs', 'option-up', 'roof'),
    buildConnection('stairs', 'timeout', 'roof'),
  ],
});
const snapshot = ingestPloqEntries(buildWork({ chapters: [chapter] }));
const story = describeStory(snapshot);
const chart = chartFunctions(() => snapshot.variables.starMap);

/**
 * Finds edges by their source handle, which works because no two edges of this story share one.
 */
const by = (...names: string[]) =>
  names.map((name) => story.edges.find(({ sourceHandle }) => sourceHandle === name)!.id);
const sourceOf = (way: Partial<StoryWay>) =>
  withProgress(story, {
    source: 'live',
    visitedNodeIds: ['hall', 'door', 'stairs', 'roof'],
    exploredEdgeIds: by('at2', 'at6', 'timeout'),
    activeNodeIds: [],
    currentNodeId: 'roof',
    unlockedChapters: [0],
    ...way,
  });

test('the data source chains a scene’s handles by time, and names endings and choices', () => {
  // Each handle hangs on what the viewer meets before it: `door` on the scene, and `stairs` on
  // `door`.
  const chain = story.sceneExits.hall!.handles.map(({ attachToNodeId, targetId }) => `${attachToNodeId}>${targetId}`);
  expect([chain, story.sceneExits.roof]).toEqual([['hall>door', 'door>stairs'], { handles: [] }]);
  expect(story.endings.map(({ nodeId, variant }) => `${nodeId} ${variant}`)).toEqual([
    'cellar failure',
    'roof completion',
  ]);
  expect(story.edges.map(({ label }) => label).filter(Boolean)).toEqual(['贴片', '出口 back', '出口 up']);
  expect(sourceOf({}).timeline).toMatchObject({ chapterIndex: 0, sceneId: 'roof', interactionId: null });
});

// The route to `roof` ends with the edge `timeout`, which was walked, and not with the equally
// short `option-up`. That edge has no label, so the text stays empty. The exit `back` gives no
// route, since it leads to the scene itself.
test('routes pass through interactions and earlier handles, by the way that was really taken', () => {
  const model = chart.model(sourceOf({}));
  const routes = chart.routes(model, 'hall');
  expect(routes).toEqual([
    { to: 'cellar', text: '贴片', via: ['door'], edgeIds: by('at2', 'option-down') },
    { to: 'roof', text: '', via: ['door', 'stairs'], edgeIds: by('at2', 'at6', 'timeout') },
  ]);
  expect(routes.map((route) => chart.walked(model, route))).toEqual([false, true]);
  expect(chart.joints(model, 'hall')).toEqual([
    { targetId: 'door', edgeIds: by('at2'), attachTo: 'hall' },
    { targetId: 'stairs', edgeIds: by('at6'), attachTo: 'door' },
  ]);
});

// With no live line known, the explored edges stand in for it. An empty line leaves only the
// current node, `roof`. With `at2` alone, its two ends join `roof`, but the pair of `at2` and
// `at6` isn't live as a whole.
test.each([
  ['absent', undefined, true, ['door', 'hall', 'roof', 'stairs']],
  ['empty', [], false, ['roof']],
  ['given', by('at2'), false, ['door', 'hall', 'roof']],
])('a live line that is %s', (_, liveEdgeIds, isLive, nodes) => {
  const model = chart.model(sourceOf({ liveEdgeIds }));
  expect(chart.live(model, { edgeIds: by('at2', 'at6') })).toBe(isLive);
  expect([...chart.liveNodes(model, 0)].toSorted()).toEqual(nodes);
});

test('the layout is the official chart’s, worked out once until something more is explored', () => {
  const layout = chart.layout(sourceOf({}), 0);
  const official = drawChart(sourceOf({}), 0, snapshot.variables.starMap).place();
  expect(layout.nodes).toMatchObject(official.nodes.map(({ id, x, y }) => ({ id, x, y })));
  expect(layout.lanes).toBe(snapshot.variables.starMap.presentation.lanes);
  // The very same object comes back although `sourceOf` makes a new source at each call. Another
  // option gets a layout of its own, and further progress gives a new one.
  expect(chart.layout(sourceOf({}), 0)).toBe(layout);
  expect(chart.layout(sourceOf({}), 0, { nodeWidth: 300 }).nodes[0]!.width).toBe(300);
  const further = chart.layout(sourceOf({ exploredEdgeIds: by('at2', 'option-back') }), 0);
  expect(further.edges.find(({ optionId }) => optionId === 'back')?.lineStyle).toBe('dashed');
});
