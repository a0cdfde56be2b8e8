/*
 * Checks where a story stops when chapters or exits have a price, and how it goes on from there.
 * Small works with two chapters are built in memory, and most tests play one up to its question,
 * try moves, and compare the current node, the lock's label and the gold. The gold shows whether a
 * move took effect: it starts at 5, and a paid exit that goes through leaves 4.
 */
import { expect, test } from 'vitest';
import { chapterLock, findLocks } from '#core';
import { ingestPloqEntries, type PloqCommercial, type PloqCommercialPolicy, type PloqSnapshot } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { StoryRunner } from './runner.ts';

const PRICED: PloqCommercialPolicy = { mode: 'restricted', methods: ['coins'], coinPrice: 10 };
const point = (
  target: PloqCommercial['points'][0]['target'],
  policy: PloqCommercialPolicy = PRICED,
): PloqCommercial['points'][0] => {
  // Different targets give different keys, so opening one lock in the gate leaves the others
  // closed. The label stays empty: the names that the tests expect come from the chapter's title
  // and the exit's name.
  const id = JSON.stringify(target);
  return { pointId: id, entitlementKey: id, target, label: '', scope: 'permanent', policy, overridableFields: [] };
};
/**
 * Without a policy, `undefined` is passed on, so the default `PRICED` applies.
 */
const chapter = (chapterUnitId: string, policy?: PloqCommercialPolicy) =>
  point({ kind: 'enterChapter', chapterUnitId }, policy);
const bribe = point({ kind: 'selectExit', chapterUnitId: 'one', interactionId: 'ask', exitId: 'bribe' });

/** "bribe" costs gold and stays in the chapter, "sail" costs gold and leaves it, "walk" leaves it after a scene. */
function makeWork(commercial: PloqCommercial): PloqSnapshot {
  // The only way out lies at the very end, so a scene has to play for its full 5 seconds before
  // the story moves on.
  const scene = (id: string, isEntry = false) =>
    buildScene(id, { isEntry, totalDuration: 5, handles: [{ id: 'out', timestamp: 5, label: '' }] });
  const costs = [{ variableName: 'gold', operator: '-', value: 1 }];
  const outputs = ['bribe', 'sail', 'walk'].map((id) => ({
    id,
    name: id,
    variableEffects: id === 'walk' ? [] : costs,
  }));
  const first = buildChapter({
    unitId: 'one',
    scenes: [scene('a', true), scene('cell'), scene('road')],
    interactions: [buildInteraction('ask', { stage: { outputs }, timeoutSeconds: 3, options: [] })],
    connections: [
      buildConnection('a', 'out', 'ask'),
      buildConnection('ask', 'option-bribe', 'cell'),
      buildConnection('ask', 'option-walk', 'road'),
    ],
  });
  const work = ingestPloqEntries(
    buildWork({
      variables: { importantInfo: [{ name: 'gold', displayName: '金币', initialValue: 5 }], props: [] },
      chapters: [first, buildChapter({ unitId: 'two', title: '第二章', scenes: [scene('b', true)] })],
    }),
  );
  const { connections } = work.chapters[0]!;
  // Both connections lead into chapter two, so they belong to the work and not to a chapter. The
  // copy from "road" needs no handle of its own, since the copied one already starts at "out".
  const leaving = [
    { ...connections[0]!, source: 'ask', sourceHandle: 'option-sail', target: 'b' },
    { ...connections[0]!, source: 'road', target: 'b' },
  ];
  // The commercial part is added after the ingest, so the locks see it exactly as the test wrote
  // it.
  return { ...work, main: { ...work.main, commercial, globalConnections: leaving } };
}

function play(commercial: PloqCommercial, autoTour = false) {
  const runner = new StoryRunner(makeWork(commercial), { autoTour, onEvent: () => undefined });
  const where = () => [runner.view?.node.id, runner.lock?.label, runner.variables.get('gold')];
  runner.start();
  // Plays scene "a" to its end, which leads to "ask". If chapter one is locked, there is no view
  // yet and the node stays undefined.
  runner.tick(5);
  return { runner, where };
}

test.each<[string, PloqCommercial, boolean[]]>([
  [
    'defaults reach past the free chapters',
    { points: [], defaults: { freeChapterCount: 1, policy: PRICED } },
    [false, true],
  ],
  [
    "a chapter's own rule holds over them",
    { points: [chapter('one'), chapter('two', { mode: 'free' })], defaults: { freeChapterCount: 1, policy: PRICED } },
    [true, false],
  ],
  ['there is nothing to inherit', { points: [chapter('two', { mode: 'inherit' })] }, [false, false]],
])('%s', (_, commercial, locked) => {
  expect([0, 1].map((index) => Boolean(chapterLock(makeWork(commercial), index)))).toEqual(locked);
});

test('what a work sells is listed by name, chapters first', () => {
  const labelsOf = (commercial: PloqCommercial) => findLocks(makeWork(commercial)).map(({ label }) => label);
  expect(labelsOf({ points: [bribe, chapter('two')] })).toEqual(['第二章', 'bribe']);
  expect(labelsOf({ points: [], defaults: { freeChapterCount: 0, policy: { mode: 'free' } } })).toEqual([]);
});

test('no way leads past a lock, none costs anything, and each can be given up', () => {
  const { runner, where } = play({ points: [chapter('two'), bribe] });
  // The saved gold of 0 would show up in `where()` if resuming restored the variables before it
  // asked the gate.
  const elsewhere = { ...runner.journey.capture()!, sceneId: 'b', interactionId: '', variables: { gold: 0 } };
  for (const [move, label] of [
    [() => runner.takeExit('bribe', 'stage'), 'bribe'],
    [() => runner.takeExit('sail', 'extension'), '第二章'],
    [() => runner.journey.restartChapter(1), '第二章'],
    [() => runner.start('b'), '第二章'],
    [() => runner.journey.resume(elsewhere), '第二章'],
  ] as const) {
    move();
    // Far longer than the question's 3 seconds, so a held move must also stop the countdown.
    runner.tick(60);
    expect(where()).toEqual(['ask', label, 5]);
    // The viewer asked for these moves, so turning back only drops the held one and "ask" stays in
    // view.
    runner.journey.turnBack();
  }
  runner.tick(3);
  expect(where()).toEqual(['road', undefined, 5]);
  runner.tick(5);
  // Here the story ran into the lock by itself at the end of "road". That is a dead end, so
  // turning back rewinds to the last choice.
  expect(where()).toEqual(['road', '第二章', 5]);
  runner.journey.turnBack();
  expect(where()).toEqual(['ask', undefined, 5]);

  const closed = play({ points: [chapter('one')] });
  // Nothing was entered, so the path is empty, and the work's first scene is itself behind the
  // lock: `turnBack` has nowhere to go.
  expect([closed.where()[0], closed.runner.journey.turnBack()]).toEqual([undefined, false]);
});

test('an author on trial gets through until the next restart, a tour without being asked', () => {
  const { runner, where } = play({ points: [chapter('two')] });
  runner.takeExit('sail', 'stage');
  runner.gate.pass();
  expect(where()).toEqual(['b', undefined, 4]);
  // Restarting closes the opened locks again, so the next move into chapter two is held while "a"
  // stays in view.
  runner.journey.restart();
  runner.journey.restartChapter(1);
  expect(where()).toEqual(['a', '第二章', 5]);

  const tour = play({ points: [chapter('one'), chapter('two')] }, true);
  tour.runner.takeExit('sail', 'stage');
  expect(tour.where()).toEqual(['b', undefined, 4]);
});

test('a chapter that was entered stays open when the author moves it behind the free ones', () => {
  const { runner } = play({ points: [], defaults: { freeChapterCount: 1, policy: PRICED } });
  const { snapshot } = runner;
  // Chapter one moves from index 0 to 1, past the single free chapter. The gate compares unit ids,
  // not positions, so moving on to "cell" within it asks for no lock.
  runner.update({ ...snapshot, chapters: snapshot.chapters.toReversed() });
  runner.takeExit('bribe', 'stage');
  expect([runner.view?.node.id, runner.lock]).toEqual(['cell', undefined]);
});
