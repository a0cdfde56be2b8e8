import { expect, test } from 'vitest';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { drawChart } from './chart.ts';
import { describeStory, type StoryWay, withProgress } from './dataSource.ts';

/** "hall" leads by a choice into the cellar, whose three nodes are a group, and from there to the roof. */
const choice = buildInteraction('door', { stage: { outputs: ['run', 'creep'].map((id) => ({ id, name: id })) } });
const chapter = buildChapter({
  scenes: [
    buildScene('hall', { isEntry: true }),
    buildScene('well', { groupName: 'cellar' }),
    buildScene('steps', { groupName: ' cellar ', borderOverrideColor: '#ff0000' }),
    buildScene('roof', { groupName: ' ' }),
  ],
  interactions: [choice, buildInteraction('rope', { groupName: 'cellar' })],
  connections: [
    buildConnection('hall', 'hall-end', 'door'),
    buildConnection('door', 'option-run', 'steps'),
    buildConnection('door', 'option-creep', 'steps'),
    buildConnection('steps', 'steps-end', 'well'),
    buildConnection('well', 'well-end', 'rope'),
    buildConnection('rope', 'timeout', 'roof'),
  ],
});
const snapshot = ingestPloqEntries(buildWork({ chapters: [chapter] }));
const story = describeStory(snapshot);

function draw(way: Partial<StoryWay>, lockedHidden = false) {
  const source = withProgress(story, {
    source: 'live',
    visitedNodeIds: [],
    exploredEdgeIds: [],
    activeNodeIds: [],
    currentNodeId: null,
    unlockedChapters: [0],
    ...way,
  });
  const starMap = { ...snapshot.variables.starMap, lockedHidden };
  const chart = drawChart(source, 0, starMap, 'horizontal', snapshot.chapters[0]);
  const { nodes, edges } = chart.place();
  return {
    nodes: nodes.map(({ id, state, borderColor = '' }) => `${id} ${state} ${borderColor}`.trim()),
    lines: edges.map(({ edge }) => `${edge.source}>${edge.target} ${chart.stateOf(edge)} ${edge.label ?? ''}`.trim()),
  };
}

test('a group shows as the scene by which it is entered, with one line for each way in and out', () => {
  expect(draw({})).toEqual({
    nodes: ['hall locked', 'steps locked #ff0000', 'roof locked', 'door locked'],
    lines: ['hall>door unknown', 'door>steps unknown', 'steps>roof unknown'],
  });
});

test('a group is where the player is while any of its nodes is', () => {
  const edgeTo = (target: string) => story.edges.filter((edge) => edge.target === target).map(({ id }) => id);
  const visitedNodeIds = ['hall', 'door', 'steps', 'well'];
  const exploredEdgeIds = [...edgeTo('door'), edgeTo('steps')[1]!, ...edgeTo('well')];
  const way = { visitedNodeIds, exploredEdgeIds, liveEdgeIds: exploredEdgeIds, currentNodeId: 'well' };
  expect(draw(way, true)).toEqual({
    nodes: ['hall reached', 'steps current #ff0000', 'door reached'],
    lines: ['hall>door live', 'door>steps live'],
  });
});
