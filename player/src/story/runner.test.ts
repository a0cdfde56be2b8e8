/*
 * Drives a StoryRunner through small hand-built works and checks what a player would notice: the
 * events told, the current view, the variables, and places that are saved and resumed. Raw
 * chapters go through load, which ingests them into a snapshot, and play wraps a runner around it
 * that logs events as short words. Time moves by explicit calls: mediaTime and mediaEnded report
 * the film, tick passes seconds. Reading the log with tell also empties it, so the place of a tell
 * call in a test decides which events an expectation sees.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries, type PloqInteraction, type PloqSnapshot } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { listChoices } from './choices.ts';
import type { StoryEvent } from './events.ts';
import { readInteraction } from './graph.ts';
import { type RunnerOptions, StoryRunner } from './runner.ts';

/**
 * Entries before ingestion are left loosely typed, so that a test can omit, add or override any
 * field without a cast.
 */
type Raw = Record<string, unknown>;

/**
 * The extra fields are spread last and win over the defaults, as in handle('mid', 4, {
 * loopDuration: 2 }).
 */
const handle = (id: string, timestamp: number, more: Raw = {}) => ({ id, timestamp, label: id, ...more });
/**
 * By default an exit is open to everyone and changes nothing. Connections name it with a prefix,
 * "option-gate", while takeExit wants the bare id, "gate".
 */
const output = (id: string, more: Raw = {}) => ({ id, name: id, requiredConditions: [], variableEffects: [], ...more });
/**
 * With -1 the question stays open without a countdown, 0 settles it without showing it, and a
 * positive number counts down. An own stage in the extra fields replaces the default one as a
 * whole, outputs included.
 */
const choice = (id: string, outputs: Raw[], more: Raw = {}) =>
  buildInteraction(id, { stage: { outputs }, timeoutSeconds: -1, options: [], ...more });
/**
 * Ten seconds long unless overridden. A totalDuration of 0 stands for a length not known before
 * the film reports it. Without a way on, the end of the scene is told as "failure", or as
 * "completion" with the ending type "victory".
 */
const film = (id: string, handles: Raw[], more: Raw = {}) =>
  buildScene(id, { videoAssetId: `${id}.mp4`, totalDuration: 10, handles, ...more });

/**
 * In these tests importantInfo holds the numeric variables such as gold, and props the
 * true-or-false things a viewer can find.
 */
function load(chapters: Raw[], importantInfo: Raw[] = [], props: Raw[] = []): PloqSnapshot {
  return ingestPloqEntries(buildWork({ chapters, variables: { importantInfo, props } }));
}

/** A runner whose events are told in short words: "scene a", "choice c", "out", "gold=1", "completion". */
function play(snapshot: PloqSnapshot, options: Partial<RunnerOptions> = {}) {
  const told: string[] = [];
  // An interaction event without an id means that the open question was left, hence "out". One
  // variables event may add several words, one for each change. Event types not listed here are
  // dropped, so an empty log doesn't prove that nothing was emitted.
  const onEvent = (event: StoryEvent) => {
    if (event.type === 'scene') told.push(`scene ${event.sceneId}`);
    else if (event.type === 'interaction') told.push(event.interactionId ? `choice ${event.interactionId}` : 'out');
    else if (event.type === 'variables') told.push(...event.changes.map(({ name, to }) => `${name}=${to}`));
    else if (event.type === 'ended') told.push(event.outcome);
    else if (event.type === 'warning' || event.type === 'error') told.push(event.type);
  };
  // onEvent comes after the spread, so options passed by a test can't replace the logging.
  const runner = new StoryRunner(snapshot, { ...options, onEvent });
  // splice(0) hands out the words and empties the same array, so a call returns just what was told
  // since the previous one.
  const tell = () => told.splice(0);
  return { runner, tell };
}

/**
 * The maximum of 3 matters: an effect of +5 on 0 is told as "gold=3", not "gold=5".
 */
const gold = { name: 'gold', displayName: '金币', initialValue: 0, max: 3 };
const needsGold = { requiredConditions: [{ variableName: 'gold', operator: '>=', value: 1 }] };
const givesGold = { variableEffects: [{ variableName: 'gold', operator: '+', value: 5 }] };

/** A scene with a choice at 4 s: "shop" gives gold and comes back, "gate" needs it, time runs out into the bad end. */
const market = load(
  [
    buildChapter({
      scenes: [
        film('start', [handle('mid', 4, { loopDuration: 2 }), handle('end', 10)], { isEntry: true }),
        film('won', [], { endingType: 'victory' }),
        film('lost', []),
      ],
      interactions: [choice('ask', [output('shop', givesGold), output('gate', needsGold)], { timeoutSeconds: 5 })],
      connections: [
        buildConnection('start', 'mid', 'ask'),
        buildConnection('start', 'end', 'lost'),
        buildConnection('ask', 'option-gate', 'won'),
        buildConnection('ask', 'timeout', 'lost'),
      ],
    }),
  ],
  [gold],
);

// The exit "shop" has no connection, so taking it leads back to the scene that asked. The handles
// "mid" at 4 s and "end" at 10 s are passed in turn.
test('a choice gives, comes back into its scene, and closed exits refuse', () => {
  const { runner, tell } = play(market);
  runner.start();
  // A decision opens slightly before its time, since films report their position in steps: 3.9 is
  // still too early for the one at 4 s, 3.96 is near enough.
  runner.mediaTime(3.9);
  expect(tell()).toEqual(['scene start']);
  runner.mediaTime(3.96);
  expect(tell()).toEqual(['choice ask']);
  // The loopDuration of the handle becomes the background of the question: two seconds of the film
  // from 4 s on.
  expect(runner.view).toMatchObject({ background: { kind: 'slice', start: 4, duration: 2 } });
  // "gate" needs gold >= 1 while gold is 0, and the timeout can't be chosen from the stage. A
  // refusal returns false with a warning and leaves the question open, so "shop" can still be
  // taken below.
  expect([runner.takeExit('gate', 'stage'), runner.takeExit('timeout', 'stage')]).toEqual([false, false]);
  expect(tell()).toEqual(['warning', 'warning']);

  // The return shows in the view but not in the log: no second "scene start" is told, as the scene
  // was never left for another.
  expect(runner.takeExit('shop', 'stage')).toBe(true);
  expect(tell()).toEqual(['out', 'gold=3']);
  expect(runner.view).toMatchObject({ kind: 'scene', startAt: 4 });
  // Who has seen the scene up to a question hasn't completed it.
  expect(runner.journey.progress.completedSceneIds).toEqual([]);
  // The film reports 4 s once more after the return. The answered question must not open again, or
  // the viewer would never get past it.
  runner.mediaTime(4);
  runner.mediaTime(9.98);
  runner.mediaEnded();
  expect(tell()).toEqual(['scene lost', 'failure']);

  // Trying again restores the variables as they were when the question opened, so gold falls from
  // 3 to 0. Progress is not rolled back: both scenes stay completed, the lost one too.
  runner.journey.retry();
  expect(tell()).toEqual(['gold=0', 'choice ask']);
  expect(runner.journey.progress.completedSceneIds).toEqual(['start', 'lost']);
});

test('a condition reads the variable of the stage before that of the story, unless it says "global:"', () => {
  // The exits differ only in how they name the variable; the condition is always >= 1.
  const ifRich = (id: string, variableName: string) =>
    output(id, { requiredConditions: [{ variableName, operator: '>=', value: 1 }] });
  const exits = [ifRich('bare', 'gold'), ifRich('stage', 'local:gold'), ifRich('story', 'global:gold')];
  const node = readInteraction(choice('ask', exits) as unknown as PloqInteraction, 0);
  // Gives the stage's gold and the story's gold separate values. The other two stage answers are
  // neutral, so that the conditions alone decide what is open.
  const openWith = (ofStage: number, ofStory: number) => {
    const locals = () => [['local:gold', ofStage]] as [string, number][];
    const stage = { locals, isExitOffered: () => true, hasCountdownEndReceiver: () => false };
    return listChoices(node, new Map([['gold', ofStory]]), stage).open;
  };
  // With 1 on the stage and 0 in the story, the bare name finds the stage's value and opens. With
  // 0 and 1 it stays closed: a local 0 is a value too, and there is no falling back to the story.
  expect([openWith(1, 0), openWith(0, 1)]).toEqual([['bare', 'stage'], ['story']]);
});

test('the countdown stands still while the story does, and ends in its own way', () => {
  const { runner, tell } = play(market);
  runner.start('ask');
  // Takes the countdown from 5 to 2. The two ticks of 30 that follow would run it out if either
  // the interruption or the pause failed to hold it.
  runner.tick(3);
  runner.interrupt(true);
  runner.tick(30);
  runner.interrupt(false);
  runner.isPaused = true;
  runner.tick(30);
  runner.isPaused = false;
  expect([runner.countdown, tell()]).toEqual([2, ['choice ask']]);

  // A stage that receives the end of the countdown decides itself what happens then. The runner
  // counts to 0 and stays in the question instead of taking the timeout exit.
  runner.attachStage({ locals: () => [], isExitOffered: () => true, hasCountdownEndReceiver: () => true });
  runner.tick(2);
  expect([runner.countdown, tell()]).toEqual([0, []]);
  // Starting anew closes the open question, hence the first "out", and gives a full countdown. The
  // stage attached before no longer counts, so 6 seconds exceed the 5 and the timeout leads to
  // "lost".
  runner.start('ask');
  runner.tick(6);
  expect(tell()).toEqual(['out', 'choice ask', 'out', 'scene lost']);
});

test('a good ending that another scene follows is none, also for who gets past the way there', () => {
  const scenes = [film('dawn', [handle('mid', 4)], { isEntry: true, endingType: 'victory' }), film('after', [])];
  const { runner, tell } = play(
    load([buildChapter({ scenes, connections: [buildConnection('dawn', 'mid', 'after')] })]),
  );
  runner.start();
  // The jump aims beyond the exit at 4 s, so the end of the film is reported with that way left
  // behind. The connection alone is enough to deny the victory.
  runner.seek(6);
  runner.mediaEnded();
  expect(tell().at(-1)).toBe('failure');
});

test('a victory unlocks the next chapter, which a defeat begins anew; on tour the story goes on by itself', () => {
  // The losing scene has no connection leading to it; a test reaches it by starting it by id.
  const chapter = (name: string, index: number) => {
    const endings = [film(name, [], { isEntry: true, endingType: 'victory' }), film(`${name} lost`, [])];
    return buildChapter({ index, unitId: name, scenes: endings });
  };
  const twoChapters = load([chapter('one', 0), chapter('two', 1)], [gold]);
  const { runner, tell } = play(twoChapters);
  runner.start();
  runner.setVariable('gold', 2);
  runner.mediaEnded();
  // A victory does not start the next chapter by itself here. The ending merely offers its index,
  // and the chapter counts as open from now on.
  expect(tell()).toEqual(['scene one', 'gold=2', 'completion']);
  expect(runner.view).toMatchObject({ kind: 'ending', nextChapterIndex: 1 });
  expect(runner.journey.progress).toMatchObject({ openUnitIds: ['one', 'two'], completedSceneIds: ['one'] });

  // Plays the continuation in a fresh runner, as a later session would. The result is null when
  // there is nothing to continue, otherwise the entered scene and its gold.
  const anotherDay = () => {
    const later = play(twoChapters).runner;
    const place = runner.journey.continuation();
    return place && later.journey.resume(place) && [later.view?.node.id, later.variables.get('gold')];
  };
  expect(anotherDay()).toEqual(['two', 2]);
  // Chapter two was entered with the 2 carried over from chapter one, so restarting it keeps that
  // value and no change is told.
  runner.journey.restartChapter(1);
  expect([tell(), runner.variables.get('gold')]).toEqual([['scene two'], 2]);
  // Winning the last chapter leaves nothing to go on to, so the continuation is null.
  runner.mediaEnded();
  expect(anotherDay()).toBeNull();
  // Losing in the first chapter leaves nothing to continue here, where no prop has been found.
  // Losing in the second leads to its beginning with the 2 it was entered with; the 3 set just
  // before the defeat is dropped.
  for (const [lost, place] of [
    ['one lost', null],
    ['two lost', ['two', 2]],
  ] as const) {
    runner.start(lost);
    runner.setVariable('gold', 3);
    runner.mediaEnded();
    expect(anotherDay()).toEqual(place);
  }

  // The author has exchanged the chapters while the first was played: it is the last one now.
  runner.start('one');
  // toReversed makes a copy, so twoChapters keeps its order for the tour below.
  expect(runner.update({ ...twoChapters, chapters: twoChapters.chapters.toReversed() })).toBe(true);
  runner.mediaEnded();
  expect(runner.view).toMatchObject({ kind: 'ending', nextChapterIndex: undefined });

  const tour = play(twoChapters, { autoTour: true });
  tour.runner.start();
  // On tour the end of chapter one goes straight to "scene two" without a "completion" in between;
  // the second call ends the last chapter.
  tour.runner.mediaEnded();
  tour.runner.mediaEnded();
  expect(tour.tell()).toEqual(['scene one', 'scene two', 'completion']);
});

test.each([0, 15])(
  'a scene as long as its film leads on at the end of the film, though its exit stands at %i s',
  (at) => {
    // The stored length is 0, so the stored time of the exit can't be relied on: 0 s would leave
    // at once, and 15 s would never come in a film of 6.
    const scenes = [film('a', [handle('h', at)], { totalDuration: 0, isEntry: true }), film('b', [])];
    const { runner, tell } = play(load([buildChapter({ scenes, connections: [buildConnection('a', '', 'b')] })]));
    runner.start();
    // The length is still unknown here. Even the exit stored at 0 s has to wait, though the film
    // is past it.
    runner.mediaTime(1);
    // From now on the exit stands at 6 s: 5 is too early, 5.99 near enough.
    runner.course!.setMediaLength(6);
    runner.mediaTime(5);
    expect(tell()).toEqual(['scene a']);
    runner.mediaTime(5.99);
    expect(tell()).toEqual(['scene b']);
  },
);

test('a trial that begins with the choice comes back to the end of its scene', () => {
  const still = buildScene('start', { isEntry: true, totalDuration: 0, handles: [handle('out', 0)] });
  const interactions = [choice('ask', [output('go')])];
  const trial = play(
    load([buildChapter({ scenes: [still], interactions, connections: [buildConnection('start', 'out', 'ask')] })]),
  );
  // No scene has been played yet, so the way back can't come from what the viewer did. It is found
  // through the connection that leads from "start" into the question.
  trial.runner.start('ask');
  trial.runner.takeExit('go', 'stage');
  // The scene has no film whose end could be reported, so passing time has to finish it.
  trial.runner.tick(0.1);
  expect(trial.tell()).toEqual(['choice ask', 'out', 'failure']);
});

test('a title picture may ask at once: a decision at 0 s stays there, whatever stands at the end', () => {
  // Both handles are stored at 0 s, but the id of the first one marks the end of the scene. That
  // makes the 0 of "menu" a real time, unlike a lone exit at 0 s, which moves to the end of the
  // film.
  const handles = [handle('handle-entry-end', 0), handle('menu', 0)];
  const title = buildScene('title', { isEntry: true, totalDuration: 0, handles });
  const connections = [buildConnection('title', 'menu', 'ask')];
  const interactions = [choice('ask', [output('play')])];
  const { runner, tell } = play(load([buildChapter({ scenes: [title], interactions, connections })]));
  runner.start();
  runner.tick(0.1);
  expect(tell()).toEqual(['scene title', 'choice ask']);
  expect(runner.graph.originOf('ask')).toMatchObject({ time: 0 });
});

// Five spellings of a handle id that are taken to mean the end of the scene.
test.each(['h-default-start', 'handle-entry-end', 'handle-relay-x-1', 'handle-end-x', 'start#h_default'])(
  'a decision at the end of a scene comes before that end, %s, though its time is rounded',
  (end) => {
    // The question is stored at 4.05, rounded up past the length of 4.046. Sorted by time alone,
    // the end would win and lead to "soup" without asking.
    const handles = [handle(end, 4.046), handle('duck', 4.05)];
    const start = film('start', handles, { isEntry: true, totalDuration: 4.046 });
    const connections = [buildConnection('start', end, 'soup'), buildConnection('start', 'duck', 'ask')];
    const interactions = [choice('ask', [output('duck')])];
    const work = load([buildChapter({ scenes: [start, film('soup', [])], interactions, connections })]);
    const { runner, tell } = play(work);
    runner.start();
    // The target lies beyond the film, yet the question still has to come first. The first
    // mediaEnded opens it, and the second, after the way back, finds it answered and goes on to
    // "soup".
    runner.scrub(9);
    runner.mediaEnded();
    runner.takeExit('duck', 'stage');
    runner.mediaEnded();
    expect(tell()).toEqual(['scene start', 'choice ask', 'out', 'scene soup']);
  },
);

test('silent interactions settle at once and never for ever', () => {
  const silent = (id: string) => choice(id, [output('go')], { timeoutSeconds: 0 });
  const scenes = [film('a', [handle('h', 5)], { isEntry: true })];
  // "x" leads to "y", whose exit is not connected. After both have settled unseen, the story is
  // back in "a" at the 5 s where it left, with no "choice" in the log.
  const connections = [buildConnection('a', 'h', 'x'), buildConnection('x', 'option-go', 'y')];
  const chapter = { scenes, interactions: [silent('x'), silent('y')] };
  const back = play(load([buildChapter({ ...chapter, connections })]));
  back.runner.start();
  back.runner.mediaTime(5);
  expect([back.tell(), back.runner.view]).toMatchObject([['scene a'], { kind: 'scene', startAt: 5 }]);

  // Now "y" leads back to "x", and no scene or visible question interrupts the circle. The runner
  // gives up with an error instead of following it without end.
  const round = [...connections, buildConnection('y', 'option-go', 'x')];
  const { runner, tell } = play(load([buildChapter({ ...chapter, connections: round })]));
  runner.start();
  runner.mediaTime(5);
  expect([tell(), runner.playbackState]).toEqual([['scene a', 'error'], 'error']);
});

test('without a choice no exit is taken whose condition fails, unless the interaction could not be shown', () => {
  // Gold stays 0 throughout, so the one exit of the lock never meets its condition. The variants
  // differ in the timeout and in whether a timeout way exists.
  const secret = (timeoutSeconds: number, ...more: Raw[]) => {
    const chapter = buildChapter({
      scenes: [
        film('hall', [handle('door', 4), handle('end', 10)], { isEntry: true }),
        film('vault', []),
        film('else', []),
      ],
      interactions: [choice('lock', [output('open', needsGold)], { timeoutSeconds })],
      connections: [buildConnection('hall', 'door', 'lock'), buildConnection('lock', 'option-open', 'vault'), ...more],
    });
    const { runner, tell } = play(load([chapter], [gold]));
    runner.start();
    runner.mediaTime(4);
    // With a timeout of 0 the lock has already settled by now. With -1 this call is what closes
    // the open question.
    runner.skipChoice();
    return { told: tell(), view: runner.view };
  };
  // Nothing can be taken, so the viewer returns to the hall at 4 s with a warning.
  expect(secret(0)).toMatchObject({ told: ['scene hall', 'warning'], view: { node: { id: 'hall' }, startAt: 4 } });
  // A connected timeout is the way out when no condition holds.
  expect(secret(0, buildConnection('lock', 'timeout', 'else')).told).toEqual(['scene hall', 'scene else']);
  // A question that can't be shown is skipped through its exit even with gold at 0; otherwise the
  // story would be stuck there.
  expect(secret(-1).told).toEqual(['scene hall', 'choice lock', 'out', 'scene vault']);
});

test('who fails by score tries again from the last question, not from the interaction that counts', () => {
  // A silent interaction takes the first exit whose condition holds, so "pass" must stand before
  // the unconditional "fail": gold 3 passes, gold 0 falls through to the second.
  const outputs = [output('pass', needsGold), output('fail')];
  // The second exit has a button, as new ones do. No viewer sees it here, so the order of the exits still counts.
  const entities = [{ id: 'b', type: 'button', triggerBinding: { mode: 'output', outputId: 'fail' } }];
  const test = buildChapter({
    scenes: [film('start', [handle('end', 10)], { isEntry: true }), film('passed', []), film('failed', [])],
    interactions: [
      choice('ask', [output('right', givesGold), output('wrong')]),
      choice('count', [], { timeoutSeconds: 0, stage: { outputs, entities } }),
    ],
    connections: [
      buildConnection('start', 'end', 'ask'),
      buildConnection('ask', 'option-right', 'count'),
      buildConnection('ask', 'option-wrong', 'count'),
      buildConnection('count', 'option-pass', 'passed'),
      buildConnection('count', 'option-fail', 'failed'),
    ],
  });
  const { runner, tell } = play(load([test], [gold]));
  runner.start();
  runner.mediaEnded();
  runner.takeExit('wrong', 'stage');
  runner.mediaEnded();
  // Called just to empty the log, so that the expectation starts with the retry.
  tell();
  // "count" was the last interaction passed, but nobody could answer it: going back there would
  // count the same 0 again and fail for ever.
  runner.journey.retry();
  runner.takeExit('right', 'stage');
  expect(tell()).toEqual(['choice ask', 'out', 'gold=3', 'scene passed']);
});

test('who loses by a rule tries again from the last question that could be answered', () => {
  // The hub has a film of its own, and an exit takes effect only when that film ends. That is why
  // an answer below needs a mediaEnded after takeExit.
  const waits = { videoAssetId: 'hub.mp4', transitionTiming: 'after_video_ends' };
  const hub = choice('hub', [output('guess', givesGold), output('lose')], waits);
  const chapter = buildChapter({
    scenes: [
      film('start', [handle('end', 10)], { isEntry: true }),
      film('wrong', [handle('end', 10)]),
      film('lost', []),
    ],
    interactions: [hub],
    connections: [
      buildConnection('start', 'end', 'hub'),
      buildConnection('hub', 'option-guess', 'wrong'),
      buildConnection('wrong', 'end', 'hub'),
      buildConnection('hub', 'option-lose', 'lost'),
    ],
  });
  const work = load([chapter], [gold]);
  const { runner, tell } = play(work);
  // The seconds decide whether a visit counts as answerable. With 0 the exit is taken the moment
  // the question opens, as a rule of the stage would do it, and the viewer had no chance to
  // choose.
  const answer = (exit: string, seconds: number) => {
    runner.attachStage({ locals: () => [], isExitOffered: () => true, hasCountdownEndReceiver: () => false });
    runner.tick(seconds);
    runner.takeExit(exit, 'stage');
    runner.mediaEnded();
  };
  runner.start();
  runner.mediaEnded();
  // First visit: one second passes and gold goes from 0 to 3. The end of "wrong" then opens the
  // hub again, and this second visit is lost at once.
  answer('guess', 1);
  runner.mediaEnded();
  answer('lose', 0);
  // The copy stands for a saved place read back later, so the resumed runner shares no objects
  // with the first.
  const later = play(work);
  later.runner.journey.resume(structuredClone(runner.journey.capture()!));
  later.tell();
  tell();
  // The star map leads there, also in a later game.
  const another = play(work, { progress: runner.journey.progress });
  // Given nothing but the progress, the rewind finds the first visit with gold 0, not the second
  // one with gold 3.
  another.runner.journey.rewind('hub');
  expect([another.tell(), another.runner.variables.get('gold')]).toEqual([['choice hub'], 0]);
  // The first runner and the resumed one have to agree, so the record of which visit was
  // answerable must be part of the saved place.
  for (const lost of [{ runner, tell }, later]) {
    lost.runner.mediaEnded();
    lost.runner.journey.retry();
    expect(lost.tell()).toEqual(['failure', 'gold=0', 'choice hub']);
  }
  // If there is none, the button still leads somewhere.
  answer('lose', 0);
  // The visit just lost was over in 0 seconds too, so no answerable one is left. The retry then
  // opens the hub itself, and gold stays 0.
  tell();
  runner.journey.retry();
  expect(tell()).toEqual(['choice hub']);
});

test('a choice may wait for the end of its own film', () => {
  const waits = { videoAssetId: 'wait.mp4', transitionTiming: 'after_video_ends', timeoutSeconds: 5 };
  const ask = choice('ask', [output('go')], waits);
  const scenes = [film('a', [], { isEntry: true }), film('late', [])];
  const connections = [buildConnection('ask', 'option-go', 'a'), buildConnection('ask', 'timeout', 'late')];
  const { runner, tell } = play(load([buildChapter({ scenes, interactions: [ask], connections })]));
  runner.start('ask');
  // The first answer is accepted and waits. The second is refused, since a decision that has been
  // made can't be repeated or changed.
  expect([runner.takeExit('go', 'stage'), runner.takeExit('go', 'stage')]).toEqual([true, false]);
  expect([runner.playbackState, tell()]).toEqual(['pending_transition', ['choice ask']]);
  // Longer than the 5 seconds of the countdown. The answer already stands, so the timeout must not
  // lead to "late"; the end of the film carries out the transition.
  runner.tick(6);
  runner.mediaEnded();
  expect(tell()).toEqual(['out', 'scene a']);

  // Without that film there is no end to wait for, neither before the choice nor after it.
  runner.start('ask');
  // Once the film is lost before the answer, the exit leads on at once.
  expect([runner.loseBackground(), runner.takeExit('go', 'stage')]).toEqual([true, true]);
  runner.start('ask');
  runner.takeExit('go', 'stage');
  // Here the answer was already waiting. Losing the film carries it out immediately, and the
  // return value is false.
  expect(runner.loseBackground()).toBe(false);
  expect(tell()).toEqual(['choice ask', 'out', 'scene a', 'choice ask', 'out', 'scene a']);
});

test('behind a second choice the film of the first one stays as it was left', () => {
  const [push, ask] = [choice('push', [output('go')], { videoAssetId: 'push.mp4' }), choice('ask', [output('back')])];
  const connections = [buildConnection('a', 'end', 'push'), buildConnection('push', 'option-go', 'ask')];
  const scenes = [film('a', [handle('end', 10)], { isEntry: true })];
  const { runner } = play(load([buildChapter({ scenes, interactions: [push, ask], connections })]));
  runner.start();
  runner.mediaEnded();
  // The position of the film at the moment of leaving. It becomes the time of the held picture
  // behind the next question.
  runner.filmTime = 3;
  runner.takeExit('go', 'stage');
  const held = { kind: 'held', videoAssetId: 'push.mp4', time: 3 };
  expect(runner.view).toMatchObject({ node: { id: 'ask' }, background: held });
  // If the held film fails as well, the last scene takes its place, at the 10 s where it was left.
  expect(runner.loseBackground()).toBe(true);
  expect(runner.view).toMatchObject({ background: { kind: 'still', scene: { id: 'a' }, time: 10 } });

  // Started directly, the question has no film position from play. The film of "push" is still
  // found through the connections and held at 0.
  runner.start('ask');
  expect(runner.view).toMatchObject({ background: { ...held, time: 0 } });
  // "push" is no scene to return to, so the way back goes past it to the end of "a".
  runner.takeExit('back', 'stage');
  expect(runner.view).toMatchObject({ kind: 'scene', node: { id: 'a' }, startAt: 10 });

  // A film that can't be played is not asked for again behind every choice that follows.
  runner.start('push');
  // The failure is remembered beyond the question: "ask" would normally hold this film, but gets
  // the still picture of a scene.
  runner.loseBackground();
  runner.takeExit('go', 'stage');
  expect(runner.view).toMatchObject({ node: { id: 'ask' }, background: { kind: 'still' } });
});

test('a saved place goes on where it was, also in a work that has been edited since', () => {
  const { runner } = play(market);
  runner.start();
  runner.mediaTime(4);
  runner.takeExit('shop', 'stage');
  runner.mediaTime(6);
  const place = structuredClone(runner.journey.capture()!);

  const later = play(market);
  expect(later.runner.journey.resume(place)).toBe(true);
  // The variables are restored before the scene is told, so a listener already has the right
  // values when it hears of the scene.
  expect([later.tell(), later.runner.time]).toEqual([['gold=3', 'scene start'], 6]);
  // The saved place carries its history along. The fresh runner never opened "ask" itself, yet
  // knows that gold was 0 there.
  expect(later.runner.journey.rewind('ask')).toBe(true);
  expect(later.tell()).toEqual(['gold=0', 'choice ask']);
  // A place whose scene no longer exists is refused with false.
  expect(later.runner.journey.resume({ ...place, sceneId: 'gone' })).toBe(false);
});

test('a saved question begins anew as a whole, with what was held before it', () => {
  const scenes = [film('cellar', [handle('mid', 4)], { isEntry: true })];
  const interactions = [choice('ask', [output('back')])];
  const connections = [buildConnection('cellar', 'mid', 'ask')];
  const key = { id: 'key', name: 'key', defaultValue: false };
  const work = load([buildChapter({ scenes, interactions, connections })], [gold], [key]);
  const { runner } = play(work);
  const anotherDay = () => {
    const later = play(work).runner;
    later.journey.resume(structuredClone(runner.journey.capture()!));
    return [later.view?.node.id, ...later.variables.values()];
  };
  runner.start();
  // Set before the question opens, so it belongs to the saved state. The changes to 3 and true
  // come while it is open.
  runner.setVariable('gold', 1);
  runner.mediaTime(4);
  runner.setVariable('gold', 3);
  runner.setVariable('key', true);
  // A question has no saved middle. It begins again with the values from when it opened, since
  // keeping the later ones would let its effects count twice.
  expect(anotherDay()).toEqual(['ask', 1, false]);
  // Once the question is left, its changes are part of the story and are saved with the scene.
  runner.takeExit('back', 'stage');
  expect(anotherDay()).toEqual(['cellar', 3, true]);
});

test('an ending that is loaded anew asks no earlier question again', () => {
  // A connection to a question that leads back doesn't spoil the victory, unlike a connection to
  // another scene.
  const scenes = [film('start', [handle('mid', 4)], { endingType: 'victory' })];
  const interactions = [choice('ask', [output('back')])];
  const work = load([buildChapter({ scenes, interactions, connections: [buildConnection('start', 'mid', 'ask')] })]);
  const { runner } = play(work);
  runner.start();
  runner.mediaTime(4);
  runner.takeExit('back', 'stage');
  runner.mediaTime(10);
  const later = play(work);
  later.runner.journey.resume(runner.journey.place!);
  // Reports 10 s straight away, beyond the question at 4. That question was answered before the
  // save, so the ending must follow without asking.
  later.runner.mediaTime(10);
  expect(later.tell()).toEqual(['scene start', 'completion']);
});

test.each([
  ['a film that ends before it', [20], 'scene next'],
  ['a question that comes before it', [60, 40], 'choice ask'],
])('a saved place in a scene leads on after the author has given that %s', (_, [length, question], next) => {
  // Builds one work in two editions: the film's length and the time of the question vary, and the
  // end always leads to "next".
  const cut = (end: number, at: number) =>
    load([
      buildChapter({
        scenes: [film('start', [handle('mid', at), handle('end', end)], { totalDuration: end }), film('next', [])],
        interactions: [choice('ask', [])],
        connections: [buildConnection('start', 'mid', 'ask'), buildConnection('start', 'end', 'next')],
      }),
    ]);
  const { runner } = play(cut(60, 50));
  runner.start();
  runner.mediaTime(45);
  // For the shorter film the question is put at 99 s, out of reach, so that its end at 20 s is
  // what counts.
  const later = play(cut(length!, question ?? 99));
  later.runner.journey.resume(runner.journey.capture()!);
  // The place was saved at 45 s, before the question at 50. In the first case the position is
  // limited to the new end, 20. In the second, 45 already lies past the question moved to 40,
  // which was never answered and so is still asked.
  later.runner.mediaTime(Math.min(45, length!));
  expect(later.tell()).toEqual(['scene start', next]);
});

test('a saved question stands where the author has moved it since, and so does the way back', () => {
  const asksAt = (at: number) => {
    const scenes = [film('start', [handle('mid', at, { loopDuration: 2 }), handle('end', 10)])];
    const interactions = [choice('ask', [output('back')])];
    return load([buildChapter({ scenes, interactions, connections: [buildConnection('start', 'mid', 'ask')] })]);
  };
  const { runner } = play(asksAt(8));
  runner.start();
  runner.mediaTime(8);
  const later = play(asksAt(3)).runner;
  later.journey.resume(runner.journey.capture()!);
  // The background comes from the handle as it stands now: 3 s, not the 8 s at which the question
  // was opened.
  expect(later.view).toMatchObject({ background: { kind: 'slice', start: 3 } });
  later.takeExit('back', 'stage');
  expect(later.time).toBe(3);
});

test.each([
  ['drawn anew', [handle('new', 6)], [buildConnection('b', 'new', 'ask')], 'b', 6],
  ['removed', [], [], 'b', 4],
  ['cut off', [handle('cut', 3)], [buildConnection('b', 'cut', 'b2'), buildConnection('b2', 'old', 'ask')], 'b2', 1],
])(
  'a saved question leads back into the scene that it came from, whose exit was %s',
  (_, handles, connections, id, at) => {
    // Scene "a" leads into the same question in every edition. It is the wrong answer to "where
    // did the viewer come from", and a search by connections alone could find it first.
    const work = (exits: Raw[], ways: Raw[]) => {
      const scenes = [film('a', [handle('in-a', 2)]), film('b', exits), film('b2', [handle('old', 1)])];
      const interactions = [choice('ask', [output('back')])];
      return load([
        buildChapter({ scenes, interactions, connections: [buildConnection('a', 'in-a', 'ask'), ...ways] }),
      ]);
    };
    const { runner } = play(work([handle('old', 4)], [buildConnection('b', 'old', 'ask')]));
    // The viewer comes from "b" at 4 s. A redrawn exit moves the return to 6, a removed one leaves
    // the remembered 4, and after the cut the old exit is followed into "b2" at 1 s.
    runner.start('b');
    runner.mediaTime(4);
    const later = play(work(handles, connections)).runner;
    later.journey.resume(runner.journey.capture()!);
    // In the simulator the author may edit while the question is open.
    runner.update(work(handles, connections));
    // The saved place and the runner edited while its question was open must end up in the same
    // scene at the same time.
    for (const each of [later, runner]) {
      each.takeExit('back', 'stage');
      expect([each.view?.node.id, each.time]).toEqual([id, at]);
    }
  },
);

test('a saved question behind another one leads back past the first one, whose exit was drawn anew', () => {
  const work = (exit: string, at: number) => {
    const interactions = [choice('first', [output('on')]), choice('second', [output('back')])];
    const connections = [buildConnection('a', exit, 'first'), buildConnection('first', 'option-on', 'second')];
    return load([buildChapter({ scenes: [film('a', [handle(exit, at)])], interactions, connections })]);
  };
  const { runner } = play(work('old', 4));
  // The way to "second" runs through "first", so its origin is a scene two steps back. The later
  // edition gives that exit another id and moves it from 4 to 6 s.
  runner.start('a');
  runner.mediaTime(4);
  runner.takeExit('on', 'stage');
  const later = play(work('new', 6)).runner;
  later.journey.resume(runner.journey.capture()!);
  later.takeExit('back', 'stage');
  // Just past the new exit. The scene must go on, although under its new id this exit was never
  // passed.
  later.mediaTime(6.1);
  expect(later.view).toMatchObject({ kind: 'scene', startAt: 6 });
});

test('an answer to a question at the end of a film without a stored length leads back to that end', () => {
  const scenes = [film('a', [handle('h-end-a', 0)], { totalDuration: 0 })];
  const interactions = [choice('ask', [output('back')])];
  const { runner, tell } = play(
    load([buildChapter({ scenes, interactions, connections: [buildConnection('a', 'h-end-a', 'ask')] })]),
  );
  runner.start('ask');
  runner.takeExit('back', 'stage');
  // The end has no real time before the film reports its length, so a very large number stands in
  // for it. Returning to 0 instead would play the whole scene again.
  expect(runner.time).toBeGreaterThan(1e6);
  runner.course!.setMediaLength(10);
  runner.mediaTime(10);
  expect([runner.view?.kind, tell()]).toEqual(['ending', ['choice ask', 'out', 'failure']]);
});

test('a viewer whose place the author has taken out goes on just before it, over a scene that is still there', () => {
  const ask = choice('ask', [output('find', givesGold)]);
  const chapter = (scenes: Raw[], connections: Raw[]) =>
    load([buildChapter({ scenes, connections, interactions: [ask] })], [gold]);
  const start = film('start', [handle('out', 4)], { isEntry: true });
  const intoAsk = buildConnection('start', 'out', 'ask');
  const room = film('room', [handle('back', 3)]);
  const { runner } = play(
    chapter(
      [start, room],
      [intoAsk, buildConnection('ask', 'option-find', 'room'), buildConnection('room', 'back', 'ask')],
    ),
  );
  runner.start();
  runner.mediaTime(4);
  runner.takeExit('find', 'stage');
  // Two places are saved: one inside the room, and one in the question that was reached again from
  // the room.
  const inRoom = structuredClone(runner.journey.capture()!);
  runner.mediaTime(3);
  const behindRoom = structuredClone(runner.journey.capture()!);

  const later = play(chapter([start], [intoAsk]));
  const { journey } = later.runner;
  // The room is gone, so resume refuses. resumeBefore steps back to the question that led there,
  // with the gold of 0 from before the find, hence no change of gold in the log.
  expect([journey.resume(inRoom), journey.resumeBefore(inRoom), later.tell()]).toEqual([false, true, ['choice ask']]);
  // This question still exists, so a plain resume works and brings gold 3. The "out" closes the
  // question opened by the line above.
  expect([journey.resume(behindRoom), later.tell()]).toEqual([true, ['gold=3', 'out', 'choice ask']]);
  // The question was last opened over the room. Without it, the background falls back to "start"
  // at its exit.
  expect(later.runner.view).toMatchObject({ background: { kind: 'still', scene: { id: 'start' }, time: 4 } });
});

test('an edited work goes on at its place, and ways that were passed stay passed', () => {
  const scenes = (length: number) => [
    film('a', [handle('early', 2), handle('late', 6)], { isEntry: true, totalDuration: length }),
    film('b', []),
  ];
  const late = buildConnection('a', 'late', 'b');
  const purse = { name: 'purse', displayName: '钱包', initialValue: 5 };
  const { runner, tell } = play(load([buildChapter({ scenes: scenes(10), connections: [late] })], [gold, purse]));
  runner.start();
  runner.setVariable('gold', 2);
  // Away from its initial 5, so that a reset of known variables by the update would show up in the
  // log.
  runner.setVariable('purse', 0);
  // Already beyond the handle at 2 s, which has no connection yet and therefore did nothing.
  runner.mediaTime(4);
  tell();
  const early = buildConnection('a', 'early', 'b');
  const props = [gold, purse, { name: 'new', displayName: '新', initialValue: 7 }];
  expect(runner.update(load([buildChapter({ scenes: scenes(12), connections: [early, late] })], props))).toBe(true);
  // Just the variable that is new gets its initial value; gold and purse keep theirs. The exit at
  // 2 s now has a way, but it lies behind the viewer and so bounds the seek range from below,
  // while the one at 6 s bounds it from above.
  expect([tell(), runner.time, runner.course!.seekRange]).toEqual([['new=7'], 4, { from: 2, to: 6 }]);
  // Past 2 s again: the newly drawn way must not pull the viewer to "b" afterwards.
  runner.mediaTime(5);
  expect(tell()).toEqual([]);
  runner.mediaTime(6);
  expect(tell()).toEqual(['scene b']);
  // The current scene is missing from this edition, so the update can't keep the viewer's place
  // and returns false.
  expect(runner.update(load([buildChapter({ scenes: [film('c', [])] })]))).toBe(false);
});

test('going back leads also to ways that were left, with the variables and the steps that led there', () => {
  const { runner } = play(market);
  const choose = (id: string) => runner.takeExit(id, 'extension');
  runner.start();
  runner.mediaTime(4);
  choose('shop');
  // Seeking to before the question makes it ask again, unlike scrubbing, which stays behind a
  // passed decision. Gold is 3 by then, so "gate" is open.
  runner.seek(3);
  runner.mediaTime(4);
  choose('gate');
  const way = runner.journey.liveEdgeIds;
  expect([runner.view?.node.id, runner.variables.get('gold')]).toEqual(['won', 3]);

  // A restart clears the current way and the variables, but not the memory of places reached, as
  // the next step shows.
  runner.journey.restart();
  expect([runner.journey.liveEdgeIds, runner.variables.get('gold')]).toEqual([[], 0]);
  expect(runner.journey.rewind('won')).toBe(true);
  expect([runner.view?.node.id, runner.variables.get('gold')]).toEqual(['won', 3]);
  // The way is told without the detour: one edge into the question and one to "won".
  expect(runner.journey.liveEdgeIds).toEqual([way[0], way.at(-1)]);
  // "lost" was never reached in this game, so there is no state to go back to.
  expect(runner.journey.rewind('lost')).toBe(false);
});

test('a prop that persists is kept when the viewer goes back, others are found anew', () => {
  const take = (...names: string[]) => ({
    variableEffects: names.map((variableName) => ({ variableName, operator: '=', value: true })),
  });
  const cellar = buildChapter({
    scenes: [film('a', [handle('end', 10)], { isEntry: true }), film('b', [])],
    interactions: [choice('chest', [output('open', take('key', 'match'))])],
    connections: [buildConnection('a', 'end', 'chest'), buildConnection('chest', 'option-open', 'b')],
  });
  // A prop counts as persistent unless it says otherwise, so "key" needs no flag.
  const props = [
    { id: 'key', name: 'key', defaultValue: false },
    { id: 'match', name: 'match', defaultValue: false, isPersistent: false },
  ];
  const { runner } = play(load([cellar], [], props));
  const held = () => props.filter(({ id }) => runner.variables.get(id)).map(({ id }) => id);
  runner.start();
  runner.mediaEnded();
  runner.takeExit('open', 'stage');
  expect(held()).toEqual(['key', 'match']);
  // Going back to before the chest was opened puts "match" back to its default, but leaves "key"
  // in hand. A full restart below clears both.
  runner.journey.rewind('chest');
  expect(held()).toEqual(['key']);
  runner.journey.restart();
  expect(held()).toEqual([]);
});

test('who has lost comes back with the props found, to the beginning that the author has given the chapter since', () => {
  const key = { id: 'key', name: 'key', defaultValue: false };
  // Two editions of the same scenes, which differ in the scene that begins a chapter and in the
  // initial gold.
  const edition = (entry: string, initialValue: number) => {
    const chapters = ['one', 'two'].map((unitId, index) =>
      buildChapter({
        index,
        unitId,
        scenes: ['old', 'new'].map((id) => film(`${unitId} ${id}`, [], { isEntry: id === entry })),
      }),
    );
    return load(chapters, [{ ...gold, initialValue }], [key]);
  };
  for (const [chapterIndex, unitId] of ['one', 'two'].entries()) {
    const { runner } = play(edition('old', 1));
    runner.start(`${unitId} old`);
    runner.setVariable('gold', 3);
    runner.setVariable('key', true);
    runner.mediaEnded();
    // Not null even after a defeat in the first chapter, since a prop was found there that is
    // worth keeping.
    const place = runner.journey.continuation()!;

    const later = play(edition('new', 2), { progress: runner.journey.progress }).runner;
    const now = () => [later.view?.node.id, later.variables.get('gold'), later.variables.get('key')];
    later.journey.resume(place);
    // The gold of 3 from the lost attempt is dropped. Chapter one starts with the new initial 2,
    // while chapter two keeps the 1 it was entered with in the old edition. The key survives in
    // both.
    expect(now()).toEqual([`${unitId} new`, chapterIndex === 0 ? 2 : 1, true]);
    // Starting directly after a stop leaves the resumed game behind, so the restarted chapter has
    // the edition's initial gold and no key.
    later.stop();
    later.start(`${unitId} new`);
    later.journey.restartChapter(chapterIndex);
    expect(now()).toEqual([`${unitId} new`, 2, false]);
  }
});

test('neither the progress bar nor a saved place passes an open decision, or opens one again', () => {
  const { runner, tell } = play(market);
  runner.start();
  // The target of 9 lies behind the open decision, so the jump stops at 4.
  runner.scrub(9);
  expect([runner.time, runner.course!.timeline]).toEqual([4, { length: 10, decisions: [{ at: 4, state: 'next' }] }]);
  runner.mediaTime(4);
  // While the question is open the progress bar does nothing at all and returns false.
  expect(runner.scrub(9)).toBe(false);
  runner.takeExit('shop', 'stage');
  const place = runner.journey.capture()!;
  runner.mediaTime(6);
  tell();
  // Going back is limited too: the answered decision at 4 s is the earliest point that can be
  // reached, so it can't be answered twice for more gold.
  runner.scrub(0);
  runner.mediaTime(runner.time);
  expect([runner.time, runner.course!.timeline.decisions, tell()]).toEqual([4, [{ at: 4, state: 'past' }], []]);

  const later = play(market);
  later.runner.journey.resume(place);
  // The place was saved exactly at the time of the decision. Its state as passed must be saved
  // with it, or the first report after 4 s would ask again.
  later.runner.mediaTime(4.1);
  expect(later.tell()).toEqual(['gold=3', 'scene start']);
});
