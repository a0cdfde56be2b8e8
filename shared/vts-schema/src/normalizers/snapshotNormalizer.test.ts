/*
 * Checks the conversion of stored works from single scenes and connections up to whole snapshots.
 * The later tests build a work, load it with `ingestPloqEntries`, damage or extend it and compare
 * the result of `normalizePloqSnapshot`. They also pin down that the caller's work isn't changed,
 * that a second run changes nothing more, and that extension variables follow their views.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries } from '../loader.ts';
import type { PloqSnapshot } from '../ploq/main.ts';
import { buildChapter, buildConnection, buildInteraction, buildScene, buildWork } from '../testing/work-builder.ts';
import { normalizeConnections } from './connectionNormalizer.ts';
import { syncExtensionResultVariables } from './resultVariables.ts';
import { normalizeSceneNode } from './sceneNormalizer.ts';
import { normalizePloqSnapshot, safeClone } from './snapshotNormalizer.ts';

const handle = (id: string, timestamp: number) => ({ id, timestamp, label: id, loopDuration: 0, loopVolume: 0 });

test('scenes of any age end up with texts, a length and handles in the order of time', () => {
  // The length of 0 is kept, but an end handle can't use it: without a video the usual 15 seconds
  // apply.
  expect(normalizeSceneNode({ id: 's', title: 'Harbour', totalDuration: 0 })).toMatchObject({
    unitId: '1',
    number: '1',
    label: 'Harbour',
    slugline: 'Harbour',
    endingType: 'failure',
    handles: [{ id: 'h-end-s', timestamp: 15 }],
  });
  // The handle with an empty id is second in the input, so its label becomes `handle_2`, although
  // its timestamp of 2 puts it first in the result.
  const handles = [handle('late', 10), { id: '', timestamp: 2 }, { id: 'middle', timestamp: 5 }];
  expect(normalizeSceneNode({ handles })).toMatchObject({
    label: '未命名场景',
    handles: [handle('', 2), handle('middle', 5), handle('late', 10)].map((each) => ({
      ...each,
      label: each.label || 'handle_2',
    })),
  });
  const entities = [{ id: 'retry' }];
  expect(normalizeSceneNode({ endingConfig: { failure: { entities } } })).toMatchObject({
    endingStage: { failure: { entities } },
  });
  // An empty label counts as set by the author and must not turn into the placeholder.
  expect(normalizeSceneNode({ label: '' })).toMatchObject({ label: '', slugline: '' });
  expect(normalizeSceneNode('scene')).toEqual({});
});

test.each([
  [15, 'b'],
  [15.04, 'b'],
  [20, 'c'],
])('with a length of %s seconds, a connection without its handle moves to the end of the scene', (length, id) => {
  // For lengths of 15 and 15.04 the expected handle is `b` at 15, as `c` at 18 lies after the end.
  // For 20 it is `c`, the last one.
  const scene = { id: 's', totalDuration: length, handles: [handle('a', 3), handle('b', 15), handle('c', 18)] };
  // The connection from `a` must stay where it is, and the two incomplete entries must be left
  // out, so two results remain of four.
  const connections = [buildConnection('s', 'gone', 't'), buildConnection('s', 'a', 't'), { source: 's' }, null];
  const handles = normalizeConnections(connections, [scene]).map(({ sourceHandle }) => sourceHandle);
  expect(handles).toEqual([id, 'a']);
});

test('a work in memory is healed in a copy, and its chapters are numbered by their place', () => {
  const chapters = [buildChapter({ unitId: 'two' }), buildChapter({ unitId: 'one', scenes: [buildScene('s')] })];
  const work = ingestPloqEntries(buildWork({ chapters }));
  // Only the chapters are reversed, not the references in `main`. The two lists now differ in
  // order, which shows that indexes follow the chapters.
  work.chapters.reverse();
  Object.assign(work.chapters[0]!.scenes[0]!, { handles: [] });
  // The copy is taken after the damage, so the comparison below would reveal any change that
  // normalizing makes to the work itself.
  const before = safeClone(work);
  const healed = normalizePloqSnapshot(work);
  expect(work).toEqual(before);
  expect(healed.chapters.map(({ unitId, index }) => [unitId, index])).toEqual([
    ['one', 0],
    ['two', 1],
  ]);
  // The references keep their own order and only take over the number of the chapter with the same
  // `unitId`.
  expect(healed.main.chapters.map(({ unitId, index }) => [unitId, index])).toEqual([
    ['two', 1],
    ['one', 0],
  ]);
  expect(healed.chapters[0]!.scenes[0]!.handles).toMatchObject([{ id: 'h-end-s' }]);
  // Works are normalized on each opening, so a healed work has to pass through unchanged.
  expect(normalizePloqSnapshot(healed)).toEqual(healed);
  expect(normalizePloqSnapshot('text')).toBe('text');
});

test('result variables come and go with the views mounted on a node; the author keeps his own', () => {
  const variable = (name: string, label: string) => ({ name, label, type: 'number', defaultValue: 0, description: '' });
  // There is no `viewId`, so a binding mounts all the views of its extension on the node.
  const binding = (nodeId: string) => ({ id: nodeId, nodeId, config: {}, enabled: true });
  const extension = {
    id: 'quiz',
    enabled: true,
    views: [
      { id: 'ask', slot: 'interaction' },
      { id: 'again', slot: 'interaction' },
    ],
    bindings: [binding('choice')],
    viewResultVariables: {
      ask: [variable('score', 'Score'), variable('mine', 'Theirs')],
      again: [variable('score', 'Later')],
    },
  };
  const official = { id: 'ext.vantoro.cards', enabled: true, bindings: [binding('bare')] };
  // The author already owns `mine`, which the view `ask` declares as well. His label has to
  // survive.
  const localVariables = [{ ...variable('mine', 'Mine'), source: 'author' }];
  const interactions = [buildInteraction('choice', { stage: { localVariables } }), buildInteraction('bare')];
  const work = {
    ...ingestPloqEntries(buildWork({ chapters: [buildChapter({ interactions })] })),
    runtimeExtensions: [extension],
    officialExtensions: [official],
    officialViewResultVariables: { [official.id]: { deal: [variable('card', 'Card')] } },
  } as unknown as PloqSnapshot;
  const namesIn = (snapshot: PloqSnapshot) =>
    snapshot.chapters[0]!.interactions.map(({ stage }) =>
      stage?.localVariables.map(({ name, label }) => [name, label]),
    );

  const healed = normalizePloqSnapshot(work);
  const mine = ['mine', 'Mine'];
  // `mine` was there before and stays first. `score` takes its label from `ask`, the first view,
  // and not from `again`.
  expect(namesIn(healed)).toEqual([[mine, ['score', 'Score']], [['card', 'Card']]]);

  const renamed = safeClone(healed);
  // Changing the declaration in a clone leaves `healed` as it was for the last step. The sync must
  // update the existing `score` in place.
  renamed.runtimeExtensions![0]!.viewResultVariables!.ask![0]!.label = 'Points';
  syncExtensionResultVariables(renamed);
  expect(namesIn(renamed)[0]).toEqual([mine, ['score', 'Points']]);

  healed.runtimeExtensions![0]!.enabled = false;
  // With the extension disabled and the official declarations gone, no view provides variables any
  // more. Only the author's own remains, and the other list is empty.
  expect(namesIn(normalizePloqSnapshot({ ...healed, officialViewResultVariables: undefined }))).toEqual([[mine], []]);
});
