import { expect, test } from 'vitest';
import { canEndStory } from '#core';
import type { PloqInteraction, PloqScene, PloqSnapshot } from '#schema';
import { findStoryNode } from './connections.ts';
import { choice, connect, lines, scene, story } from './testStory.ts';
import { newCommercialPoint, reconcileCommercialSnapshot } from '../commercial/rules.ts';
import {
  batchUpdateGroupNameInSnapshot,
  buildDeletedNodesSnapshot,
  buildDurationSyncHandlesPatch,
  clearNodePositionsInSnapshot,
  insertNodeIntoSnapshot,
  type InitialNodeFields,
  type NodeFields,
  type NodeInsertion,
  removeNodesFromSnapshot,
  restoreDeletedNodesIntoSnapshot,
  updateChapterConnectionsInSnapshot,
  updateNodeDataInSnapshot,
  updateNodePositionsInSnapshot,
} from './nodes.ts';

const update = (work: PloqSnapshot, id: string, fields: NodeFields) =>
  updateNodeDataInSnapshot(work, id, fields).nextSnapshot;
const linesOf = ({ chapters }: PloqSnapshot) => lines(chapters[0]!.connections);
const entriesOf = ({ chapters }: PloqSnapshot) =>
  chapters[0]!.scenes.filter(({ isEntry }) => isEntry).map(({ id }) => id);

test('fields that belong together change together, and nothing else becomes a new record', () => {
  const work = story(
    { scenes: [scene('a', [5, 15, 20], { totalDuration: 20 }), scene('b')] },
    { scenes: [scene('c')] },
  );
  const next = update(work, 'a', { label: '雨夜', duration: 12, zoneMusic: { volume: 30 } });
  const [changed, other] = next.chapters[0]!.scenes;
  expect(changed).toMatchObject({ slugline: '雨夜', totalDuration: 12, zoneMusic: { volume: 30, fadeInSec: 2 } });
  expect(changed?.handles.map(({ timestamp }) => timestamp)).toEqual([5, 12, 12]);
  expect([other, next.chapters[1], next.main]).toEqual([work.chapters[0]!.scenes[1], work.chapters[1], work.main]);
  expect(other).toBe(work.chapters[0]!.scenes[1]);
  expect(next.chapters[1]).toBe(work.chapters[1]);
  expect(next.main).toBe(work.main);
  expect(update(next, 'a', { zoneMusic: undefined }).chapters[0]!.scenes[0]?.zoneMusic).toBeUndefined();
  expect(update(work, 'nobody', { label: 'x' })).toEqual(work);
});

test('only a new video takes the loops away', () => {
  const work = story({ scenes: [scene('a', [5, 10], { videoAssetId: 'old' })] });
  work.chapters[0]!.scenes[0]!.handles[0]!.loopDuration = 2;
  const loopWith = (videoAssetId: string) => {
    const { nextSnapshot, isVideoAssetChanged } = updateNodeDataInSnapshot(work, 'a', { videoAssetId });
    return [isVideoAssetChanged, nextSnapshot.chapters[0]!.scenes[0]!.handles[0]!.loopDuration];
  };
  expect([loopWith('old'), loopWith(''), loopWith('new')]).toEqual([
    [false, 2],
    [false, 2],
    [true, 0],
  ]);
  const { handles } = work.chapters[0]!.scenes[0]!;
  expect(buildDurationSyncHandlesPatch(handles, 4).handles).toMatchObject([
    { timestamp: 4, loopDuration: 0 },
    { timestamp: 4 },
  ]);
  // A short take has moved a decision to the end. A longer one moves the end on, and not the decision.
  const exits = (end: number) => [
    { ...handles[0]!, timestamp: 4 },
    { ...handles[0]!, id: 'h-default-a', timestamp: end },
  ];
  // An opening scene without a length has its end at 0.
  for (const end of [4, 0]) {
    expect(buildDurationSyncHandlesPatch(exits(end), 12).handles.map(({ timestamp }) => timestamp)).toEqual([4, 12]);
  }
});

test('a chapter keeps one entry', () => {
  const work = story({ scenes: [scene('a', [10], { isEntry: true }), scene('b'), scene('c')] });
  const moved = update(work, 'c', { isEntry: true });
  expect(entriesOf(moved)).toEqual(['c']);
  expect(entriesOf(update(moved, 'c', { isEntry: false }))).toEqual(['a']);
  expect(entriesOf(update(work, 'a', { isEntry: false }))).toEqual(['a']);
  const without = removeNodesFromSnapshot(work, work.chapters[0]!.unitId, new Set(['a']))!;
  expect(entriesOf(without)).toEqual(['b']);
  const record = buildDeletedNodesSnapshot(work, 0, new Set(['a']))!;
  expect(entriesOf(restoreDeletedNodesIntoSnapshot(without, record)!.nextSnapshot)).toEqual(['a']);
});

test('the connections of an exit go with it', () => {
  const work = story({
    scenes: [scene('a', [5, 10])],
    interactions: [choice('c', ['1', '11'])],
    connections: ['c option-1 a', 'c option-11 a', 'c timeout a', 'c - a', 'a at-5 c', 'a at-10 c'],
  });
  work.main.globalConnections = connect(['c option-11 z', 'a at-5 z', 'a at-10 z']);
  const { stage } = work.chapters[0]!.interactions[0]!;
  const next = update(work, 'c', { stage: { ...stage!, outputs: stage!.outputs.slice(0, 1) } });
  expect(linesOf(next)).toEqual(['c option-1 a', 'c timeout a', 'a at-5 c', 'a at-10 c']);
  const last = update(next, 'a', { handles: work.chapters[0]!.scenes[0]!.handles.slice(0, 1) });
  expect(linesOf(last)).toEqual(['c option-1 a', 'c timeout a', 'a at-5 c']);
  expect(lines(last.main.globalConnections)).toEqual(['a at-5 z']);
});

const newNodeOf = ({ nextSnapshot, nodeUuid }: NodeInsertion) => findStoryNode(nextSnapshot.chapters[0]!, nodeUuid)!;

test('a new node continues the exit that it comes from', () => {
  const interactions = [choice('c', ['abc'])];
  const scenes = [scene('a', [5], { number: '1.9', endingType: 'victory' })];
  const work = story({ scenes, interactions, connections: ['c abc a'] });
  const first = insertNodeIntoSnapshot(work, 0, {
    kind: 'scene',
    connectFrom: { nodeId: 'a' },
    fields: { videoAssetId: 'clips/a.b.mp4' },
  })!;
  expect(newNodeOf(first)).toMatchObject({ number: '2.0', label: 'a.b', slugline: 'a.b' });
  const second = insertNodeIntoSnapshot(first.nextSnapshot, 0, { kind: 'interaction', connectFrom: { nodeId: 'a' } })!;
  const third = insertNodeIntoSnapshot(second.nextSnapshot, 0, {
    kind: 'scene',
    connectFrom: { nodeId: 'c', handleId: 'option-abc' },
  })!;
  expect(linesOf(third.nextSnapshot)).toEqual([`a h-default-a ${second.nodeUuid}`, `c option-abc ${third.nodeUuid}`]);
  expect(third.nextSnapshot.chapters[0]!.scenes[0]?.endingType).toBe('failure');
  const { stage } = newNodeOf(second) as PloqInteraction;
  expect(stage).toMatchObject({
    outputs: [{ name: '分支 1' }],
    entities: [{ triggerBinding: { outputId: stage?.outputs[0]?.id } }],
  });
  const unconnected = insertNodeIntoSnapshot(work, 0, { kind: 'scene', connectFrom: { nodeId: 'deleted meanwhile' } })!;
  expect(linesOf(unconnected.nextSnapshot)).toEqual(['c abc a']);
  expect(insertNodeIntoSnapshot(work, 1, { kind: 'scene' })).toBeNull();
});

test.each<[InitialNodeFields, object]>([
  [{}, { label: '新视频场景 1.1', totalDuration: 15, isEntry: true, endingType: 'failure' }],
  [
    { totalDuration: 12.345, videoAssetName: '.mp4' },
    { label: '新视频场景 1.1', totalDuration: 12.35 },
  ],
  [
    { coverAssetId: 'cover', videoAssetId: undefined, totalDuration: undefined },
    { videoAssetId: '', coverAssetId: 'cover' },
  ],
  [{ label: '雨', videoAssetName: 'clip.final.mp4' }, { label: '雨' }],
  [
    { videoAssetId: 'clips/x.mp4', videoAssetName: 'clip.final.mp4' },
    { label: 'clip.final', videoAssetId: 'clips/x.mp4' },
  ],
])('a first scene made with %j', (fields, expected) => {
  const newScene = newNodeOf(insertNodeIntoSnapshot(story({}), 0, { kind: 'scene', fields })!) as PloqScene;
  expect(newScene).toMatchObject(expected);
  const end = { id: `h-default-${newScene.id}`, timestamp: newScene.totalDuration, label: '场景完播' };
  expect(newScene.handles).toMatchObject([end]);
  expect(newScene).not.toHaveProperty('videoAssetName');
});

test('new connections leave through an exit, and their scenes no longer end the story', () => {
  const work = story({
    scenes: [scene('a', [5], { endingType: 'victory' }), scene('b', [10], { endingType: 'victory' })],
  });
  const connected = updateChapterConnectionsInSnapshot(work, 0, connect(['a - b']));
  expect(linesOf(connected)).toEqual(['a h-default-a b']);
  expect(connected.chapters[0]!.scenes.map(({ endingType }) => endingType)).toEqual(['failure', 'victory']);
});

test('a good ending is one again after what was added behind it is deleted', () => {
  const scenes = [scene('b', [], { isEntry: true }), scene('a', [10], { endingType: 'victory' }), scene('c')];
  const { nextSnapshot: added, nodeUuid } = insertNodeIntoSnapshot(story({ scenes }), 0, {
    kind: 'scene',
    connectFrom: { nodeId: 'a' },
  })!;
  // Meanwhile the author changes the ending itself, and connects other scenes.
  const renamed = update(added, 'a', { label: '黎明', totalDuration: 12 });
  const drawn = [...renamed.chapters[0]!.connections, ...connect([`${nodeUuid} - b`, 'b - c'])];
  const tried = updateChapterConnectionsInSnapshot(renamed, 0, drawn);

  const record = buildDeletedNodesSnapshot(tried, 0, new Set([nodeUuid]))!;
  const remove = (work: PloqSnapshot) => removeNodesFromSnapshot(work, record.chapterUnitId, new Set([nodeUuid]))!;
  const restored = restoreDeletedNodesIntoSnapshot(remove(tried), record)!.nextSnapshot;
  const [, ending] = remove(restored).chapters[0]!.scenes;
  expect([ending!.label, ending!.endingType, canEndStory(restored, ending!)]).toEqual(['黎明', 'victory', false]);
});

test('a scene in mid-story is not made a good ending', () => {
  const endingOf = (work: PloqSnapshot) => work.chapters[0]!.scenes.find(({ id }) => id === 'a')?.endingType;
  const work = story({ scenes: [scene('a', [5, 10]), scene('b')], connections: ['a at-10 b'] });
  expect(endingOf(update(work, 'a', { endingType: 'victory' }))).toBe('failure');
  const { handles } = work.chapters[0]!.scenes[0]!;
  expect(endingOf(update(work, 'a', { endingType: 'victory', handles: handles.slice(0, 1) }))).toBe('victory');

  // The last film may ask something on the way and then play on to its good end.
  const asking = story({
    scenes: [scene('a', [5, 10])],
    interactions: [choice('q', ['x'])],
    connections: ['a at-5 q'],
  });
  expect(endingOf(update(asking, 'a', { endingType: 'victory' }))).toBe('victory');
});

test('deleted nodes come back with their connections, unlock rules and games, once', () => {
  const work = story({
    scenes: [scene('a', [5, 10], { isEntry: true }), scene('b')],
    interactions: [choice('c', ['yes', 'no'])],
    connections: ['a at-5 c', 'a at-10 c', 'c option-yes b'],
  });
  const chapterUnitId = work.chapters[0]!.unitId;
  const target = { kind: 'selectExit', chapterUnitId, interactionId: 'c', exitId: 'yes' } as const;
  const point = newCommercialPoint(target, 'yes');
  work.main.commercial = { points: [point] };
  work.main.globalConnections = connect(['c option-no z', 'x y z']);
  const game = { id: 'layer', nodeId: 'c', config: {}, enabled: true };
  const extension = { id: 'ext.author.game', version: '1', enabled: true };
  work.officialExtensions = [{ ...extension, bindings: [game] }];

  const ids = new Set(['c']);
  const record = buildDeletedNodesSnapshot(work, 0, ids)!;
  const deleted = reconcileCommercialSnapshot(removeNodesFromSnapshot(work, chapterUnitId, ids)!);
  expect([linesOf(deleted), lines(deleted.main.globalConnections), deleted.main.commercial?.points]).toEqual([
    [],
    ['x y z'],
    [],
  ]);
  // A compile has found the game's node gone.
  deleted.officialExtensions = [{ ...extension, bindings: [{ ...game, enabled: false }] }];
  const { nextSnapshot } = restoreDeletedNodesIntoSnapshot(deleted, record)!;
  expect(nextSnapshot.chapters).toEqual(work.chapters);
  expect(nextSnapshot.officialExtensions).toEqual(work.officialExtensions);
  expect(lines(nextSnapshot.main.globalConnections)).toEqual(['x y z', 'c option-no z']);
  expect(nextSnapshot.main.commercial?.points).toEqual([point]);
  expect(restoreDeletedNodesIntoSnapshot(nextSnapshot, record)).toBeNull();
  expect(restoreDeletedNodesIntoSnapshot({ ...deleted, chapters: [] }, record)).toBeNull();

  // Since then the author has connected one exit elsewhere and removed the other.
  const [first] = work.chapters[0]!.scenes[0]!.handles;
  const edited = update(updateChapterConnectionsInSnapshot(deleted, 0, connect(['a at-5 b'])), 'a', {
    handles: [first!],
  });
  expect(linesOf(restoreDeletedNodesIntoSnapshot(edited, record)!.nextSnapshot)).toEqual([
    'a at-5 b',
    'c option-yes b',
  ]);
});

test('many nodes change at once, in the chapters that have them', () => {
  const work = story({ scenes: [scene('a')] }, { interactions: [choice('b', [])] }, { scenes: [scene('c')] });
  const moved = updateNodePositionsInSnapshot(work, [
    { id: 'a', x: 0, y: 0 },
    { id: 'a', x: 10.5, y: -10.5 },
    { id: 'b', x: 1, y: 1 },
  ])!;
  expect(moved.chapters[0]!.scenes[0]?.canvasPosition).toEqual({ x: 11, y: -10 });
  expect(moved.chapters[1]!.interactions[0]?.canvasPosition).toEqual({ x: 1, y: 1 });
  expect(moved.chapters[2]).toBe(work.chapters[2]);
  expect(updateNodePositionsInSnapshot(moved, [{ id: 'b', x: 1.2, y: 1 }])).toBeNull();
  expect(clearNodePositionsInSnapshot(moved, 0)?.chapters[0]).toEqual(work.chapters[0]);
  expect(clearNodePositionsInSnapshot(moved, 2)).toBeNull();

  const grouped = batchUpdateGroupNameInSnapshot(work, ['a', 'b'], ' 港口 ')!;
  expect([grouped.chapters[0]!.scenes[0], grouped.chapters[1]!.interactions[0]]).toMatchObject([
    { groupName: '港口' },
    { groupName: '港口' },
  ]);
  expect(batchUpdateGroupNameInSnapshot(grouped, ['a', 'b'], '  ')).toEqual(work);
  expect(batchUpdateGroupNameInSnapshot(work, ['nobody'], 'x')).toBeNull();
});
