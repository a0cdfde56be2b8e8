/*
 * Tests the simulator bridge from the outside: a test posts messages as the studio would and
 * checks what the page posts back, with a fake screen, silent sounds and a Map as storage.
 * openPage() wires these together, and makeWork() supplies a small story of film, question and
 * film. Time moves only when a test sets the film's time or calls frame(), so each step needs its
 * own call. Where messages can't reach, the tests act on the current session directly. Pages that
 * are given the same Map share their saves, which is how a reload is played.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { WorkSender } from '#core';
import {
  ingestPloqEntries,
  normalizePloqSnapshot,
  type PloqSnapshot,
  PloqZoneMusicSchema,
  setLocalPathResolver,
} from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { FakeScreen, SILENCE } from '../media/testMedia.ts';
import type { PlaySession } from '../play/playSession.ts';
import { SimulatorBridge } from './simulatorBridge.ts';
import { connectStudio } from './studioLink.ts';

type Message = Record<string, unknown>;
const ignore = () => undefined;

/** The page in a frame of a window that plays the studio. */
function openPage(stored = new Map<string, string>()) {
  const listeners = new Set<(event: MessageEvent) => void>();
  const got: Message[] = [];
  // Serves both as the receiver of what the page posts and as the expected source of what it gets,
  // so receive() uses it unless a test passes another one.
  const parent = { postMessage: (message: unknown) => void got.push(message as Message) };
  const page = {
    parent,
    addEventListener: (_type: string, listener: (event: MessageEvent) => void) => void listeners.add(listener),
    removeEventListener: (_type: string, listener: (event: MessageEvent) => void) => void listeners.delete(listener),
  };
  let session: PlaySession | null = null;
  let screen!: FakeScreen;
  new SimulatorBridge(connectStudio(page), {
    screen: (events) => (screen = new FakeScreen(events)),
    // One object shared by all pages, so a test can spy on it before it opens its page.
    sounds: () => SILENCE,
    storage: {
      // A Map gives undefined for an absent key, where browser storage gives null.
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    },
    onSession: (next) => (session = next),
    onDebugProgressBar: ignore,
  });
  // A timer runs after the promises that are already due, so loading can go on before a test looks
  // at the result.
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  const receive = (data: unknown, source: unknown = parent) => {
    for (const listener of listeners) listener({ data, source } as MessageEvent);
  };
  /** What the page has said since the last time, in short words. */
  const heard = () =>
    got
      .splice(0)
      .filter(({ type }) => type !== 'SAVE_SYNC')
      .map(({ type, ...rest }) => {
        // The first of these names with a value is shown. An empty string counts, so a closed
        // question reads "INTERACTION_CHANGE " with nothing after the space, while a message with
        // none of them ends in "undefined".
        const details = ['sceneId', 'interactionId', 'outcome', 'bundleId', 'message', 'variables'];
        const detail = rest[details.find((name) => rest[name] !== undefined) ?? ''];
        return `${type as string} ${typeof detail === 'string' ? detail : JSON.stringify(detail)}`;
      });
  return {
    stored,
    got,
    heard,
    receive,
    // Functions rather than values, since screen and session are replaced when the page starts a
    // new session.
    screen: () => screen,
    session: () => session!,
    // Returns everything posted since the last look, not just the answer to this message. Tests
    // that have acted on the session in between call heard() first if they want to drop that.
    async say(message: Message) {
      receive({ source: 'VANTORO_STUDIO', version: 1, sessionId: 's1', ...message });
      await settle();
      return heard();
    },
    async loseFilm(message: string) {
      screen.events.onFailure(message);
      await settle();
      return heard();
    },
    // Setting the time alone does nothing; the frame makes the session notice it and pass an exit
    // or an ending.
    async filmAt(seconds: number) {
      screen.time = seconds;
      session!.frame(0.016);
      await settle();
      return heard();
    },
  };
}

/**
 * The exit lies at second 10, which is why filmAt(10) moves a story on.
 */
const film = (id: string, more: Message = {}) =>
  buildScene(id, { videoAssetId: `${id}.mp4`, handles: [{ id: 'out', timestamp: 10, label: '' }], ...more });

/**
 * The story runs from film a to the question ask, whose answer go adds 2 gold and leads to film b,
 * a victory. The connection names its exit "option-go", made from the id of the output.
 */
function makeWork(title = '测试', more: Message[] = [], chapters: Message[] = []): PloqSnapshot {
  const effect = { variableName: 'gold', operator: '+', value: 2 };
  const outputs = [{ id: 'go', name: '走', requiredConditions: [], variableEffects: [effect] }];
  const entities = [{ id: 'button', type: 'button', triggerBinding: { mode: 'output', outputId: 'go' } }];
  return ingestPloqEntries(
    buildWork({
      meta: { title },
      variables: { importantInfo: [{ name: 'gold', displayName: '金币', initialValue: 0 }], props: [] },
      chapters: [
        buildChapter({
          scenes: [film('a', { isEntry: true }), film('b', { endingType: 'victory' }), ...more],
          interactions: [buildInteraction('ask', { stage: { outputs, entities }, timeoutSeconds: -1 })],
          connections: [buildConnection('a', 'out', 'ask'), buildConnection('ask', 'option-go', 'b')],
        }),
        ...chapters,
      ],
    }),
  );
}

const init = (snapshot: PloqSnapshot, more: Message = {}) => ({
  type: 'INIT_STORY',
  snapshot,
  debugProgressBar: false,
  autoTour: false,
  preferredMicrophoneId: '',
  clearSaves: false,
  ...more,
});

// The resolver is not held by a page, so a project root from one test would otherwise reach the
// next.
afterEach(() => setLocalPathResolver());

test('a work is played by messages alone, from its arrival to its ending', async () => {
  const page = openPage();
  expect(page.got).toMatchObject([{ source: 'VANTORO_PLAYER', version: 1, type: 'BRIDGE_READY' }]);
  // The page has no session id to give before the studio's first message brings one.
  expect(page.got[0]).not.toHaveProperty('sessionId');
  page.heard();

  expect(await page.say(init(makeWork(), { projectRoot: 'C:\\作品 #1' }))).toEqual(['STORY_READY draft-test']);
  expect(await page.say({ type: 'PLAY' })).toEqual(['SCENE_CHANGE a', 'VARIABLES_CHANGE {"gold":0}']);
  // encodeURI leaves "#" as it is, so "%23" is written out here. Unescaped, it would cut the
  // address off at "#1" and the file would not be found.
  const address = `vantoro-local://local/C:/${encodeURI('作品 ')}%231/a.mp4`;
  expect(page.screen().shown).toMatchObject([{ kind: 'film', address, from: 0 }]);
  // 99 lies past the exit at 10. The next frame takes whatever time the screen has after the seek,
  // and that must still be enough to open the question.
  await page.say({ type: 'SEEK', seconds: 99 });
  expect(await page.filmAt(page.screen().time)).toEqual(['INTERACTION_CHANGE ask']);
  expect(await page.say({ type: 'SELECT_OPTION', optionId: 'go' })).toEqual([
    'INTERACTION_CHANGE ',
    'VARIABLES_CHANGE {"gold":2}',
    'SCENE_CHANGE b',
  ]);
  expect(await page.filmAt(10)).toEqual(['ENDED completion']);
  // The variables go back to their initial values before the first film is announced.
  expect(await page.say({ type: 'RESTART' })).toEqual(['VARIABLES_CHANGE {"gold":0}', 'SCENE_CHANGE a']);
  expect(await page.say({ type: 'PAUSE' })).toEqual([]);
  expect(page.screen().isRunning).toBe(false);

  await page.say(init(makeWork(), { clearSaves: true }));
  expect(await page.say({ type: 'PLAY' })).toContain('VARIABLES_CHANGE {"gold":0}');
});

test('an edit goes on where the story is; a work without changes is only acknowledged', async () => {
  const page = openPage();
  await page.say(init(makeWork()));
  await page.say({ type: 'JUMP_TO_SCENE', sceneId: 'ask' });
  await page.say({ type: 'SELECT_OPTION', optionId: 'go' });
  await page.filmAt(4);
  const session = page.session();
  // An edit is answered with the full place: the film, an empty id for no open question, and the 2
  // gold earned on the way. The studio can thus show the state without having followed the story.
  const place = ['STORY_READY draft-test', 'SCENE_CHANGE b', 'INTERACTION_CHANGE ', 'VARIABLES_CHANGE {"gold":2}'];
  expect(await page.say(init(makeWork()))).toEqual(place);
  expect(await page.say(init(makeWork('新名字', [film('c')])))).toEqual(place);
  expect([page.session() === session, page.screen().time]).toEqual([true, 4]);
  // A start place in the message overrides the place reached so far and makes a new session,
  // unlike the two edits before.
  expect(await page.say(init(makeWork(), { initialSceneId: 'ask' }))).toEqual([
    'STORY_READY draft-test',
    'INTERACTION_CHANGE ask',
  ]);
  expect(page.session()).not.toBe(session);
});

test('film and music follow what the author makes of them while they play', async () => {
  const enterZone = vi.spyOn(SILENCE, 'enterZone');
  const page = openPage();
  await page.say(init(makeWork()));
  await page.say({ type: 'PLAY' });
  const work = makeWork();
  const [chapter] = work.chapters;
  const zoneMusic = PloqZoneMusicSchema.parse({ audioAssetId: 'sea' });
  const scenes = chapter!.scenes.map((scene) => ({ ...scene, videoVolume: 30, zoneMusic }));
  await page.say(init({ ...work, chapters: [{ ...chapter!, scenes }] }));
  // The volume of 30 percent arrives as 0.3, and a single shown film means that the edit did not
  // load it again.
  expect([page.screen().shown.length, page.screen().volume]).toEqual([1, 0.3]);
  expect(enterZone).toHaveBeenLastCalledWith(zoneMusic);
});

test.each([
  ['on', 2],
  ['back', 1],
])('music fades out before a choice that waits for the interaction’s film and leads %s', async (_, connections) => {
  const frame = vi.spyOn(SILENCE, 'frame');
  const page = openPage();
  const work = makeWork();
  // Keeps the first connections and drops the rest: 2 keeps the way from ask to b, while 1 leaves
  // the answer without a target, so that it leads back.
  work.chapters[0]!.connections.splice(connections);
  const zoneMusic = PloqZoneMusicSchema.parse({ audioAssetId: 'sea' });
  const own = { videoAssetId: 'own.mp4', transitionTiming: 'after_video_ends', zoneMusic };
  Object.assign(work.chapters[0]!.interactions[0]!, own);
  await page.say(init(work));
  await page.say({ type: 'PLAY' });
  await page.filmAt(10);
  const untilZoneEnds = async () => {
    await page.filmAt(8);
    // The second argument of frame() is the number of seconds until the zone's music must have
    // ended, or undefined while no end is in sight.
    return frame.mock.lastCall![1];
  };
  expect(await untilZoneEnds()).toBeUndefined();
  page.session().takeExit('go', 'stage');
  // With the answer given, the interaction's own film plays out before the story moves. It ends at
  // 10, so at second 8 there are 2 left for the fade.
  expect(await untilZoneEnds()).toBe(2);
});

test('an interaction that decides by itself and leads back plays no effect within the film', async () => {
  const page = openPage();
  const work = makeWork();
  work.chapters[0]!.scenes[0]!.fx = {
    enter: { preset: 'fade', intensity: 'm' },
    exit: { preset: 'flash', intensity: 'm' },
  };
  Object.assign(work.chapters[0]!.interactions[0]!, { timeoutSeconds: 0, stage: undefined });
  // Only the way from a to ask remains, so the decision leads back to a.
  work.chapters[0]!.connections.length = 1;
  await page.say(init(work));
  await page.say({ type: 'PLAY' });
  // Spied on after PLAY, so that an effect at the very start of the film doesn't count. Two shown
  // films and no effect prove that a came round again without one.
  const playEffect = vi.spyOn(page.screen(), 'playEffect');
  await page.filmAt(10);
  expect([page.screen().shown.length, playEffect.mock.calls]).toEqual([2, []]);
});

test('music plays on from a won chapter into the next one, and begins anew when the viewer goes back', async () => {
  const leaveZone = vi.spyOn(SILENCE, 'leaveZone');
  const page = openPage();
  await page.say(init(makeWork('测试', [], [buildChapter({ scenes: [film('c', { isEntry: true })] })])));
  await page.say({ type: 'JUMP_TO_SCENE', sceneId: 'b' });
  expect(await page.filmAt(10)).toEqual(['ENDED completion']);
  // Forgets the calls made on the way to the ending, so that the count starts at the move into the
  // next chapter.
  leaveZone.mockClear();
  page.session().answerSystemAction('restart', 1);
  expect([page.session().runner.view?.node.id, leaveZone.mock.calls.length]).toEqual(['c', 0]);
  // The same call now comes from c, which has not been won, so it goes back and must leave the
  // zone once.
  page.session().answerSystemAction('restart', 1);
  expect(leaveZone).toHaveBeenCalledOnce();
});

test('what an edit has left alone is put back from the work that the page holds; without that it asks for the whole', async () => {
  const page = openPage();
  const work = normalizePloqSnapshot(makeWork('测试', [], [buildChapter({ scenes: [film('c')] })]));
  const sender = new WorkSender();
  const send = async (edited: PloqSnapshot) => {
    // Copies the message as posting between windows does, so the page can't pass by sharing
    // objects with the test.
    const sent = structuredClone(sender.next(edited));
    await page.say({ ...init(edited), snapshot: undefined, ...sent });
    expect(page.session().work.snapshot).toEqual(edited);
    return sent.changes;
  };
  expect(await send(work)).toBeUndefined();
  await page.say({ type: 'JUMP_TO_SCENE', sceneId: 'b' });
  await page.filmAt(4);
  const session = page.session();
  const [first, last] = work.chapters;
  const renamed = { ...last!, title: '后来' };
  const { resources: _, ...bare } = work;
  // Each edit is compared with the one sent just before it, not with the first work. A number is
  // the place of an unchanged chapter in that earlier list; a new or changed chapter goes whole.
  // After the swap, first stands at 1, so renaming the other chapter gives [1, renamed].
  const edits: [edited: object, changes: object][] = [
    [{ variables: { ...work.variables, props: [] } }, { chapters: [0, 1] }],
    [{}, { parts: { variables: work.variables }, chapters: [0, 1] }],
    [{ chapters: [last, first] }, { parts: {}, chapters: [1, 0] }],
    [{ chapters: [first, renamed] }, { parts: {}, chapters: [1, renamed] }],
    [{ chapters: [first] }, { parts: {}, chapters: [0] }],
    [{}, { parts: {}, chapters: [0, last] }],
  ];
  for (const [edited, changes] of edits) expect(await send({ ...work, ...edited })).toMatchObject(changes);
  expect(await send(bare)).toEqual({ parts: { resources: undefined }, chapters: [0, 1] });
  expect([page.session() === session, page.screen().time]).toEqual([true, 4]);

  // This result is never posted, so the sender is one step ahead of the page. The next changes
  // build on a work that the page doesn't hold; it asks anew and keeps what it had.
  sender.next(work);
  const missed = sender.next({ ...work, chapters: [] });
  expect(await page.say({ ...init(work), snapshot: undefined, ...missed })).toEqual(['BRIDGE_READY undefined']);
  expect(page.session().work.snapshot).toEqual(bare);
});

test('saves go on after a reload, until they are cleared', async () => {
  const first = openPage();
  await first.say(init(makeWork()));
  await first.say({ type: 'JUMP_TO_SCENE', sceneId: 'b' });
  await first.filmAt(3);
  await first.say({ type: 'TEARDOWN' });

  const second = openPage(first.stored);
  await second.say(init(makeWork()));
  expect((await second.say({ type: 'PLAY' }))[0]).toBe('SCENE_CHANGE b');
  expect(second.screen().shown).toMatchObject([{ from: 3 }]);

  const third = openPage(first.stored);
  await third.say({ type: 'CLEAR_SAVES', bundleId: 'draft-test' });
  third.heard();
  // A PLAY sent before loading has finished yields the same events in the same order.
  const work = third.say(init(makeWork(), { clearSaves: true }));
  void third.say({ type: 'PLAY' });
  // The first say() empties the shared list after both messages have arrived, so it hears the
  // answers to PLAY as well. The story starts at a, since the save in b is gone.
  expect((await work).slice(0, 2)).toEqual(['STORY_READY draft-test', 'SCENE_CHANGE a']);
});

test('requests are answered at once, strangers never', async () => {
  const page = openPage();
  page.heard();
  // Doesn't wait for anything, so an answer counts only if it is posted while the message is being
  // handled.
  const ask = (message: Message) => {
    page.receive({ source: 'VANTORO_STUDIO', version: 1, requestId: 'r', ...message });
    return page.got.splice(0)[0];
  };
  expect(ask({ type: 'GET_RUNTIME_STATE' })).toMatchObject({ requestId: 'r', state: {} });
  expect(ask({ type: 'CLICK_STAGE_ENTITY', entityId: 'x' })).toMatchObject({ clicked: false, reason: 'NOT_READY' });
  await page.say(init(makeWork(), { initialSceneId: 'ask' }));
  expect(ask({ type: 'GET_RUNTIME_STATE' })).toMatchObject({
    state: { interactionId: 'ask', options: [{ id: 'go', text: '走', enabled: true }], variables: { gold: 0 } },
  });

  const request = { source: 'VANTORO_STUDIO', version: 1, type: 'GET_RUNTIME_STATE', requestId: 'r' };
  // The right message from another window, one with its version as text, and one that is no
  // object: none of them may get an answer.
  page.receive(request, {});
  page.receive({ ...request, version: '1' });
  page.receive('text');
  expect(page.got).toEqual([]);
});

test('the studio hears of a film that cannot be played, which ends the wait, and of what an extension throws', async () => {
  vi.spyOn(console, 'warn').mockImplementation(ignore);
  const page = openPage();
  await page.say(init(makeWork()));
  await page.say({ type: 'PLAY' });
  expect(await page.loseFilm('坏了')).toEqual(['ERROR 场景「a」的视频无法播放：坏了']);
  expect(page.session().scenery.failure).toContain('坏了');
  page.session().moves.recover();
  expect([page.heard()[0], page.session().scenery.failure]).toEqual(['SCENE_CHANGE a', '']);

  // The author plays on without it.
  await page.loseFilm('坏了');
  // Skipping counts as the end of the film, so the story goes on to the question and the failure
  // is cleared.
  page.session().moves.skipFilm();
  expect([page.session().runner.view?.kind, page.session().scenery.failure]).toEqual(['interaction', '']);

  page.heard();
  page.session().tellFailure('ext.me.hud', new Error('坏了'));
  expect(page.heard()).toEqual(['ERROR ext.me.hud: 坏了']);
});

test('pages over the story hold it until they are closed; who leaves finds his place again', async () => {
  const page = openPage();
  await page.say(init(makeWork()));
  await page.say({ type: 'PLAY' });
  await page.filmAt(3);
  const session = page.session();
  const now = () => {
    const { surfaces, asksToLeave, hasControls } = session.scenery;
    const { isRunning } = page.screen();
    return {
      surfaces: surfaces.map(({ id }) => id),
      state: session.runner.playbackState,
      isRunning,
      asksToLeave,
      hasControls,
    };
  };
  const playing = { surfaces: [], state: 'playing', isRunning: true, asksToLeave: false, hasControls: true };
  const held = { ...playing, state: 'interrupted', isRunning: false };
  expect(now()).toEqual(playing);
  session.scenery.toasts = [{ id: 1, text: '获得 火柴', iconAssetId: '', side: 'left', durationMs: 8000 }];
  await page.say({ type: 'TOGGLE_STAR_CHART' });
  expect(now()).toEqual({ ...held, surfaces: ['starmap'] });
  expect(session.scenery.toasts).toEqual([]);
  session.openSurface('chapters');
  expect(now()).toEqual({ ...held, surfaces: ['chapters'] });
  session.escape();
  // Closing a page lets the story run on but leaves the controls hidden. If the viewer had paused
  // before opening it, as in the next step, they come back.
  expect(now()).toEqual({ ...playing, hasControls: false });
  session.pause();
  session.openSurface('chapters');
  session.escape();
  expect(now().hasControls).toBe(true);
  session.play();
  session.escape();
  expect(now()).toEqual({ ...held, asksToLeave: true });
  session.escape();
  expect(now()).toEqual(playing);

  session.leave();
  // The BACK of leaving is still unheard and comes first; PLAY then starts a new session at second
  // 3, where the old one was left.
  expect((await page.say({ type: 'PLAY' }))[0]).toMatch(/^BACK/);
  expect(page.session()).not.toBe(session);
  expect(page.screen().shown).toMatchObject([{ from: 3 }]);
});

// In both cases the controls are gone before the question. They return with it only if a page took
// them away, not if the viewer chose to hide them.
test.each([
  ['a page has taken along', (pages: PlaySession['pages']) => (pages.openStarMap(), pages.close()), true],
  ['the viewer has hidden', (pages: PlaySession['pages']) => pages.hideControls(), false],
])('at the next question, controls that %s', async (_, hide, isBack) => {
  const page = openPage();
  await page.say(init(makeWork()));
  await page.say({ type: 'PLAY' });
  const { pages, scenery } = page.session();
  hide(pages);
  expect(scenery.hasControls).toBe(false);
  await page.filmAt(10);
  expect(scenery.hasControls).toBe(isBack);
});

test('a save slot outlasts the page and the ending, and one that finds no room is refused', async () => {
  const first = openPage();
  await first.say(init(makeWork()));
  // Before PLAY there is no place in the story to save.
  expect(first.session().moves.createSave()).toBeUndefined();
  await first.say({ type: 'PLAY' });
  await first.filmAt(10);
  await first.say({ type: 'SELECT_OPTION', optionId: 'go' });
  await first.filmAt(3);
  const { id } = first.session().moves.createSave()!;
  first.session().saves.rename(id, '门后');
  await first.filmAt(10);

  const page = openPage(first.stored);
  await page.say(init(makeWork()));
  const session = page.session();
  expect(session.saves.list()).toMatchObject([{ id, label: '门后', sceneId: 'b', isAuto: false }]);
  session.moves.loadSave(id);
  expect([session.variables, session.runner.time]).toEqual([{ gold: 2 }, 3]);

  const [chapter] = makeWork().chapters;
  const scenes = chapter!.scenes.filter((scene) => scene.id !== 'b');
  // A copy of the storage, so that this page can't change the saves which the other one goes on
  // using.
  const shortened = openPage(new Map(first.stored));
  await shortened.say(init({ ...makeWork(), chapters: [{ ...chapter!, scenes }] }));
  shortened.session().moves.loadSave(id);
  // The saved film b no longer exists in this work, so loading falls back to the question that
  // came before it.
  expect(shortened.session().runner.view?.node.id).toBe('ask');

  session.saves.remove(id);
  vi.spyOn(page.stored, 'set').mockImplementation(() => {
    throw new Error('full');
  });
  vi.spyOn(console, 'warn').mockImplementation(ignore);
  expect(() => session.moves.createSave()).toThrow('存档无法写入');
  // The refused slot must not stay in the list; only the automatic save is left.
  expect(session.saves.list()).toMatchObject([{ isAuto: true }]);
  expect(session.scenery.toasts).toEqual([]);
  await page.filmAt(10);
  session.moves.restart();
  // createSave() tells of its failure by throwing, so it shows no toast. Automatic saving has no
  // caller to tell, so the viewer gets one.
  expect(session.scenery.toasts).toMatchObject([{ text: '浏览器无法保存进度，关闭页面后要从头开始。' }]);
});

test("holding never slows the viewer's rate, ends at a choice, and a looping slice keeps its own", async () => {
  const work = makeWork();
  Object.assign(work.chapters[0]!.scenes[0]!.handles[0]!, { timestamp: 5, loopDuration: 2 });
  const page = openPage();
  await page.say(init(work));
  await page.say({ type: 'PLAY' });
  const { media } = page.session();
  const heldAt = (rate: number) => {
    media.setUserPlaybackRate(rate);
    media.hold(true);
    return page.screen().rate;
  };
  // Holding gives 1.5 or the viewer's own rate, whichever is faster: 2 stays 2, and 0.8 becomes
  // 1.5.
  expect([heldAt(2), heldAt(0.8)]).toEqual([2, 1.5]);
  await page.filmAt(5);
  expect(heldAt(2)).toBe(1);
  await page.say({ type: 'SELECT_OPTION', optionId: 'go' });
  // Neither 1.5 nor 2: the choice has ended the hold, and the 2 asked for during the loop has not
  // replaced the viewer's 0.8.
  expect(page.screen().rate).toBe(0.8);
});

test('until the tap that the browser wants, or that ends a call, a decision has time', async () => {
  const page = openPage();
  await page.say(init(makeWork()));
  await page.say({ type: 'JUMP_TO_SCENE', sceneId: 'ask' });
  const session = page.session();
  // Each call offers the session 3 seconds. They count only while nothing blocks play, so the time
  // goes 0, 3, 3, 6 over the four calls.
  const now = () => {
    session.frame(3);
    return [session.runner.time, page.screen().isRunning];
  };
  const { events } = page.screen();
  events.onBlocked();
  expect(now()).toEqual([0, false]);
  session.play();
  expect(now()).toEqual([3, true]);
  events.onOutsidePause(true);
  expect([...now(), session.scenery.needsTap]).toEqual([3, false, true]);
  events.onOutsidePause(false);
  expect([...now(), session.scenery.needsTap]).toEqual([6, true, false]);
});
