/*
 * Checks that a viewer's stored progress keeps its meaning when the author adds, removes, reorders
 * or refilms chapters between two visits. The tests either play a small work with a StoryRunner or
 * write a record by hand, then open a changed work with the same storage or progress. Some records
 * name chapters by `unitId`, others count them by index, and those must be matched with the
 * present chapters when `Saves` reads them. The variable `trust` mostly has a different value at
 * the start of each chapter, so the expectations can tell whose start was used.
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
import { describeStory, wayOf } from '../story/dataSource.ts';
import { EMPTY_PROGRESS, type Progress } from '../story/progress.ts';
import { StoryRunner } from '../story/runner.ts';
import { Saves } from './saves.ts';

const ignore = () => undefined;
/**
 * The entry scene bears the chapter's own id and leads to the scene that wins. So it takes two
 * calls of `mediaEnded` to win a chapter: the first leads to the end scene, the second finishes
 * that.
 */
const chapter = (unitId: string) => {
  const scenes = [buildScene(unitId, { isEntry: true }), buildScene(`${unitId} end`, { endingType: 'victory' })];
  return buildChapter({ unitId, scenes, connections: [buildConnection(unitId, 'end', `${unitId} end`)] });
};
const importantInfo = [{ name: 'trust', displayName: '信任', initialValue: 0 }];
const props = [{ id: 'coins', name: '硬币', defaultValue: 1 }];
const workOf = (...unitIds: string[]) =>
  ingestPloqEntries(buildWork({ chapters: unitIds.map(chapter), variables: { importantInfo, props } }));

/** One visit of a viewer, who finds what `stored` holds from the last one. */
function visit(stored: Map<string, string>, ...unitIds: string[]) {
  // Writing never fails here, so `Saves` stores the full record each time. The shortened one for a
  // full storage has to be written by hand in a test.
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const work = workOf(...unitIds);
  // Warnings are ignored: a record that can't be read shows up as empty progress, not as an error.
  // `Saves` reads in its constructor, so the runner below starts with what the last visit has
  // stored.
  const saves = new Saves('work', () => work.chapters, storage, { onWrite: ignore, onWarning: ignore, onLoss: ignore });
  const runner = new StoryRunner(work, { progress: saves.game.progress, onEvent: ignore });
  return { saves, runner };
}

/**
 * By default, `trust` equals the chapter's index. The second argument is for a place where the
 * viewer has a different value by then.
 */
const placeIn = (chapterIndex: number, trust = chapterIndex) => ({ chapterIndex, variables: { trust } });
/** As players stored it that counted chapters. */
const OLD_SAVE = {
  version: 1,
  progress: {
    unlockedChapters: [0, 1],
    chapterEntries: { 0: { trust: 0 }, 1: { trust: 1 } },
    lastEntries: { one: placeIn(0), two: placeIn(1) },
  },
  auto: { id: 'auto', label: '', savedAt: '', chapterIndex: 1, sceneId: 'two', history: [] },
  slots: [],
};

test.each([
  ['kept by this player', undefined],
  ['kept by an earlier one', OLD_SAVE],
])('a chapter that the author puts in front leaves each chapter its own progress, %s', (_, old) => {
  // Without an old save, the map is empty, and the first visit starts from nothing.
  const stored = new Map(old && [['vts_player_saves:work', JSON.stringify(old)]]);
  const { saves, runner } = visit(stored, 'one', 'two');
  runner.start();
  runner.mediaEnded();
  runner.setVariable('trust', 1);
  runner.mediaEnded();
  // Enters 'two' while `trust` is 1. This is the value that its start must still have after the
  // chapter has moved.
  runner.journey.restartChapter(1);
  saves.keepPlace(runner.journey.progress, runner.journey.capture());

  const later = visit(stored, 'prologue', 'one', 'two', 'three');
  // 'two' has moved from index 1 to 2. There is one save in the list, since `keepPlace` replaces
  // the automatic one.
  expect(later.saves.list()).toMatchObject([{ chapterIndex: 2, sceneId: 'two' }]);
  const { unlockedChapters, exploredEdgeIds } = wayOf(later.runner);
  // 'one' and 'two' are now at 1 and 2, and the new first chapter is open as well. 'three' stays
  // closed, as nobody has won 'two'.
  expect(unlockedChapters).toEqual([0, 1, 2]);
  expect(describeStory(later.runner.snapshot).edges.map(({ id }) => id)).toContain(exploredEdgeIds[0]);
  const trustAtStartOf = (chapterIndex: number) => {
    later.runner.journey.restartChapter(chapterIndex);
    return later.runner.variables.get('trust');
  };
  // Index 1 is 'one' with 0, and index 2 is 'two' with 1. If starts still went by the old index,
  // 'one' would get 1.
  expect([1, 2].map(trustAtStartOf)).toEqual([0, 1]);
});

// Each row gives the chapters of the changed work, those that must be open, and the `trust` with
// which each of these starts, in the same order.
test.each([
  ['a chapter has come to the front', ['prologue', 'one', 'two', 'three'], ['one', 'two', 'three'], [0, 1, 2]],
  ['the first one is gone', ['two', 'three', 'four'], ['two', 'three'], [1, 2]],
  // The third one stands behind the first now.
  ['two have changed places', ['two', 'one', 'three'], ['one', 'two', 'three'], [0, 1, 1]],
  [
    'all scenes of the second were replaced',
    ['one', 'filmed anew', 'three'],
    ['one', 'filmed anew', 'three'],
    [0, 1, 2],
  ],
])('an earlier save, which counts chapters, means the same ones after %s', (_, unitIds, open, trust) => {
  // `trust` is 1 in 'one end' and 2 in 'two end', the values with which the next chapter starts.
  // So where 'three' follows 'one', it is expected to start with 1 instead of 2.
  const progress = {
    completedSceneIds: ['one end', 'two end'],
    unlockedChapters: [0, 1, 2],
    chapterEntries: { 0: { trust: 0 }, 1: { trust: 1 }, 2: { trust: 2 } },
    // The third one was opened, but not entered.
    lastEntries: { one: placeIn(0), 'one end': placeIn(0, 1), two: placeIn(1), 'two end': placeIn(1, 2) },
  };
  const stored = new Map([['vts_player_saves:work', JSON.stringify({ ...OLD_SAVE, progress })]]);
  const { journey } = visit(stored, ...unitIds).runner;
  journey.openNewChapters();
  const { openUnitIds, chapterStarts } = journey.progress;
  expect(openUnitIds).toEqual(open);
  expect(open.map((unitId) => chapterStarts[unitId])).toEqual(trust.map((value) => ({ trust: value })));
});

test('who has lost a chapter anew after winning it begins there again, also with an earlier save', () => {
  const lastEntries = { one: placeIn(0), 'one end': placeIn(0) };
  const progress = { ...OLD_SAVE.progress, completedSceneIds: ['one end'], lastEntries };
  const stored = new Map([['vts_player_saves:work', JSON.stringify({ ...OLD_SAVE, progress, auto: null })]]);
  const { journey } = visit(stored, 'one', 'two').runner;
  // 'two' was open before, so there is no new chapter to go to, although 'one end' counts as
  // completed.
  expect([journey.progress.openUnitIds, journey.openNewChapters()]).toEqual([['one', 'two'], undefined]);
});

test('an earlier save that had no room for the way keeps its chapters, too', () => {
  // `Saves` empties `lastEntries` when the full record doesn't fit. No scene tells then which
  // chapter an index meant, and the present order decides: 0 is 'one', 1 is 'two'.
  const progress = { ...OLD_SAVE.progress, lastEntries: {} };
  const stored = new Map([['vts_player_saves:work', JSON.stringify({ ...OLD_SAVE, progress })]]);
  expect(visit(stored, 'one', 'two', 'three').saves.game.progress).toMatchObject({
    openUnitIds: ['one', 'two'],
    chapterStarts: { one: { trust: 0 }, two: { trust: 1 } },
  });
});

test('after a while with an earlier player, what either has opened is open', () => {
  const kept = { openUnitIds: ['one', 'two'], chapterStarts: { one: { trust: 0 }, two: { trust: 1 } } };
  // The counted part disagrees about the first chapter, with 5 instead of 0, and adds the third.
  const counted = { unlockedChapters: [0, 2], chapterEntries: { 0: { trust: 5 }, 2: { trust: 2 } } };
  const progress = { ...kept, ...counted, lastEntries: { one: placeIn(0), two: { variables: {} }, three: placeIn(2) } };
  const stored = new Map([['vts_player_saves:work', JSON.stringify({ ...OLD_SAVE, progress })]]);
  const { saves } = visit(stored, 'one', 'two', 'three');
  // The start that is stored by name wins for 'one', so `trust` is 0 there. 'three' is known from
  // the counted part alone and starts with 2. The order of `openUnitIds` matters to this
  // comparison.
  expect(saves.game.progress).toMatchObject({
    openUnitIds: ['one', 'three', 'two'],
    chapterStarts: { one: { trust: 0 }, two: { trust: 1 }, three: { trust: 2 } },
  });
});

test('a chapter that has lost its scenes is closed, and the one in which the work begins is open', () => {
  const work = ingestPloqEntries(buildWork({ chapters: [buildChapter({ unitId: 'one' }), chapter('two')] }));
  const progress = { ...EMPTY_PROGRESS, openUnitIds: ['one'] };
  // 'one' is at index 0 and was open, but has no scenes. The work therefore begins in 'two', which
  // is open without being in the progress.
  expect(wayOf(new StoryRunner(work, { progress, onEvent: ignore })).unlockedChapters).toEqual([1]);
});

test('a scene that leads on has won no chapter, whatever an older work calls it', () => {
  const scenes = [buildScene('x', { isEntry: true }), buildScene('y')];
  const first = buildChapter({ unitId: 'one', scenes, connections: [buildConnection('x', 'end', 'y')] });
  const work = ingestPloqEntries(buildWork({ chapters: [first, chapter('two')] }));
  // Set after the work was taken in, so the runner meets a winning scene that still has a
  // connection to 'y'.
  work.chapters[0]!.scenes[0]!.endingType = 'victory';
  const runner = new StoryRunner(work, { progress: EMPTY_PROGRESS, onEvent: ignore });
  runner.start();
  runner.mediaEnded();
  runner.mediaEnded();
  // The story stops in 'y', which has no `endingType`, so the outcome is a failure in spite of
  // 'x'.
  expect(runner.view).toMatchObject({ kind: 'ending', outcome: 'failure' });
  expect(runner.journey.openNewChapters()).toBeUndefined();
});

test('who had won the whole work goes on in the chapter that the author adds to it', () => {
  const stored = new Map<string, string>();
  const { saves, runner } = visit(stored, 'one');
  runner.start();
  runner.setVariable('trust', 1);
  runner.setVariable('coins', 5);
  runner.mediaEnded();
  expect(runner.journey.openNewChapters()).toBeUndefined();
  runner.mediaEnded();
  saves.keepPlace(runner.journey.progress, runner.journey.continuation());

  const later = visit(stored, 'one', 'two', 'three').runner;
  // The new chapter starts with the values from the end of 'one', not with the defaults of 0 and
  // 1.
  expect(later.journey.openNewChapters()).toMatchObject({ sceneId: 'two', variables: { trust: 1, coins: 5 } });
  expect(wayOf(later).unlockedChapters).toEqual([0, 1]);
  // The first call has opened 'two', so a second one finds nothing new. 'three' has to wait until
  // 'two' is won.
  expect(later.journey.openNewChapters()).toBeUndefined();
});

test('a last scene that asks something midway is won at its end, with what the answers have changed', () => {
  const handles = [{ id: 'mid', timestamp: 1, label: '' }];
  const variableEffects = [{ variableName: 'trust', operator: '+', value: 1 }];
  // 'film' has a connection from 'mid' but none from 'end'. So it is the last scene even though
  // the question interrupts it.
  const only = buildChapter({
    unitId: 'only',
    scenes: [buildScene('film', { isEntry: true, endingType: 'victory', handles })],
    interactions: [buildInteraction('q', { stage: { outputs: [{ id: 'x', name: 'x', variableEffects }] } })],
    connections: [buildConnection('film', 'mid', 'q')],
  });
  const open = (progress: Progress, ...more: ReturnType<typeof chapter>[]) => {
    const work = ingestPloqEntries(buildWork({ chapters: [only, ...more], variables: { importantInfo, props } }));
    return new StoryRunner(work, { progress, onEvent: ignore });
  };
  const runner = open(EMPTY_PROGRESS);
  // Tries the progress so far on a work that has a second chapter, in a new runner each time,
  // while the first runner plays on.
  const nextStart = () => open(runner.journey.progress, chapter('two')).journey.openNewChapters();
  runner.start();
  runner.mediaTime(1);
  expect([runner.view?.node.id, nextStart()]).toEqual(['q', undefined]);
  runner.takeExit('x', 'stage');
  runner.mediaEnded();
  // The answer has raised `trust` from 0 to 1 after 'film' had begun. A start taken from the
  // scene's beginning would still have 0.
  expect(nextStart()).toMatchObject({ sceneId: 'two', variables: { trust: 1, coins: 1 } });
});

test('who was about to begin a chapter begins in the one that the author has put before it, anyone else goes on', () => {
  const stored = new Map<string, string>();
  const { saves, runner } = visit(stored, 'one', 'two', 'three');
  // This visit writes nothing to `stored`, so the same record can be tried after each step.
  const openLater = () => {
    const later = visit(stored, 'one', 'new', 'newer', 'two', 'three');
    return later.runner.journey.openNewChapters(later.saves.game.auto)?.sceneId;
  };
  runner.start();
  for (const chapterIndex of [1, 2]) {
    runner.mediaEnded();
    runner.mediaEnded();
    saves.keepPlace(runner.journey.progress, runner.journey.continuation());
    // After 'one' is won, the next chapter is 'new' instead of 'two'. After 'two' is won, 'three'
    // still comes next, and nothing is put before it.
    expect(openLater()).toBe(chapterIndex === 1 ? 'new' : undefined);
    runner.journey.restartChapter(chapterIndex);
    saves.keepPlace(runner.journey.progress, runner.journey.continuation());
    // Once the viewer has entered the chapter, the added ones no longer draw them back.
    expect(openLater()).toBeUndefined();
  }
});

test('where the author has replaced all that a viewer saw of a chapter, or the chapter, a new start is on', () => {
  const { runner } = visit(new Map(), 'one', 'two');
  runner.start();
  runner.setVariable('trust', 1);
  runner.mediaEnded();
  runner.mediaEnded();
  runner.journey.restartChapter(1);
  // Changed after 'two' has begun, so the value is in the captured place but not among those the
  // chapter started with.
  runner.setVariable('coins', 5);
  const place = runner.journey.capture()!;

  // First the chapter keeps its id but gets other scenes, then the whole chapter is replaced by
  // one with another id.
  for (const unitId of ['two', 'another']) {
    const scenes = [buildScene('filmed anew', { isEntry: true })];
    const chapters = [chapter('one'), buildChapter({ unitId, scenes })];
    const work = ingestPloqEntries(buildWork({ chapters, variables: { importantInfo, props } }));
    const later = new StoryRunner(work, { progress: runner.journey.progress, onEvent: ignore });
    later.journey.openNewChapters();
    // The captured scene is gone, so `resume` must refuse, and `resumeBefore` is left to find a
    // start.
    expect([later.journey.resume(place), later.journey.resumeBefore(place)]).toEqual([false, true]);
    expect(later.view?.node.id).toBe('filmed anew');
    expect(Object.fromEntries(later.variables)).toEqual({ trust: 1, coins: 5 });
  }
});
