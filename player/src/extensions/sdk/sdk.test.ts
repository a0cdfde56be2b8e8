/*
 * Runs small extensions inside real play sessions and checks what the SDK lets them read, change,
 * open and store. An extension's code is a string that `extension` writes, and it hands its `sdk`
 * and a log to the test through the global `probe`. `makeWork` puts such records into a tiny
 * story, `open` makes a session of it, and `play` also starts it and waits until it has booted.
 * `mount` and `reachGame` then do what the page's layers would do: draw a view and run an
 * interaction's stage. Sessions of one test share the storage in `stored`, so a later one finds
 * what an earlier one saved.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PlayerExtensionContext as Sdk, RuntimeVueViewProps } from 'vts-runtime-sdk';
import { StageRuntimeEngine } from '#core';
import { ingestPloqEntries, PloqExtensionCapabilitySchema, setLocalPathResolver, sha256DigestHex } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { projectFiles } from '../../host/assetAddresses.ts';
import { describeWork } from '../../host/work.ts';
import { FakeScreen, SILENCE } from '../../media/testMedia.ts';
import { PlaySession } from '../../play/playSession.ts';
import { listHudButtons } from '../hudButtons.ts';
import { listViews } from '../placing.ts';

/**
 * Typed this loosely, test records may be partial or wrong in shape, and still reach the code that
 * takes them in.
 */
type Raw = Record<string, unknown>;

/** What the extensions' code reaches of the test. */
let probe: { sdk: Record<string, Sdk>; log: string[]; activate?: (sdk: Sdk) => unknown };
/**
 * Holds what `open` made, so that each session is disposed of even when its test fails halfway.
 */
let sessions: PlaySession[];
let stored: Map<string, string>;

// The new `probe` must be assigned before it is published as a global. Tests later set
// `probe.activate` on that same object, which is how the extension's code gets to see it.
beforeEach(() => {
  [probe, sessions, stored] = [{ sdk: {}, log: [] }, [], new Map()];
  vi.stubGlobal('probe', probe);
  // Keeps expected failures out of the output, and lets the test of broken extensions count how
  // many were reported.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});
afterEach(() => {
  for (const session of sessions) session.dispose();
  // Without an argument this takes back the resolver that some tests install, which would
  // otherwise change the addresses in the next test.
  setLocalPathResolver();
  // One test turns on fake timers from inside an extension's `activate`, and polling in later
  // tests needs the real ones.
  vi.useRealTimers();
});

/**
 * Makes an extension record whose code logs its activation and deactivation. `body` runs before
 * the code returns its definition, so it can throw or return something else first. The views pass
 * through JSON, hence hold plain data only, and each gets its component when the code runs.
 */
function extension(id: string, views: Raw[], more: Raw = {}, body = ''): Raw {
  const code = `${body}
    const component = { props: ['sdk', 'navigation', 'snapshot', 'finish', 'config'] };
    return {
      id: '${id}',
      activate(sdk) { probe.sdk['${id}'] = sdk; probe.log.push('activate'); return probe.activate?.(sdk); },
      deactivate(sdk) { probe.log.push('deactivate ' + sdk.lifecycle.signal.aborted); },
      views: ${JSON.stringify(views)}.map((view) => ({ ...view, component })),
    };`;
  // The digest covers code and css in just this form. A test that swaps `code` afterwards leaves a
  // digest that no longer matches, and the extension is then refused.
  const digest = sha256DigestHex(JSON.stringify({ code, css: '' }));
  // Gives each view a binding of the same id. A view in the interaction slot is also tied to the
  // node `ask`, the interaction in the story of `makeWork`.
  const bindings = views.map((view) => ({
    id: view.id,
    viewId: view.id,
    ...(view.slot === 'interaction' && { nodeId: 'ask' }),
  }));
  const source = { channel: 'dev', entry: 'index.ts', files: {}, digest };
  // Grants every capability there is; a test takes them away by passing `capabilities: []`.
  const capabilities = PloqExtensionCapabilitySchema.options;
  // `more` comes last, so it can replace any field above, the bindings and capabilities included.
  return { id, version: '1.0.0', code, digest, views, bindings, capabilities, source, ...more };
}

const HUD = { id: 'hud', slot: 'overlay' };

/** a → ask → won with a score of 30 or more, lost with one above 0. */
function makeWork(runtimeExtensions: Raw[], more: Raw = {}) {
  // Makes an exit that needs at least `value` points and adds 1 to `gold`. As `gold` starts at 0,
  // a 1 afterwards shows that the exit took effect exactly once.
  const scoring = (id: string, value: number) => ({
    id,
    name: id,
    requiredConditions: [{ variableName: 'score', operator: '>=', value }],
    variableEffects: [{ variableName: 'gold', operator: '+', value: 1 }],
  });
  // A score of 50 meets both conditions and is expected to win, so the higher bar stands first. A
  // score of 10 meets only the second, and 0 meets neither.
  const stage = { outputs: [scoring('win', 30), scoring('lose', 1)] };
  const chapter = buildChapter({
    scenes: [buildScene('a', { isEntry: true }), buildScene('won', { endingType: 'victory' }), buildScene('lost')],
    interactions: [buildInteraction('ask', { stage, timeoutSeconds: -1 })],
    connections: [
      buildConnection('a', 'a-end', 'ask'),
      buildConnection('ask', 'option-win', 'won'),
      buildConnection('ask', 'option-lose', 'lost'),
    ],
  });
  const variables = { importantInfo: [{ name: 'gold', displayName: '金币', initialValue: 0 }], props: [] };
  // `more` replaces whole entries: a test that passes `chapters` or `variables` gets none of those
  // built above.
  const snapshot = ingestPloqEntries(buildWork({ chapters: [chapter], variables, runtimeExtensions, ...more }));
  return describeWork(snapshot, 'studio-preview');
}

/**
 * Makes a session without starting it, so the start page and the boot can be observed. The screen
 * is a fake and the sound is silent.
 */
function open(runtimeExtensions: Raw[], more?: Raw): PlaySession {
  const session = new PlaySession(makeWork(runtimeExtensions, more), {
    screen: (events) => new FakeScreen(events),
    sounds: () => SILENCE,
    storage: {
      // Gives null for a missing key, as the browser's own storage does.
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    },
    onEvent: () => undefined,
  });
  sessions.push(session);
  return session;
}

/**
 * Waits for the boot to complete, because tests read `probe.sdk` straight afterwards and it is
 * filled only once an extension has been activated.
 */
async function play(runtimeExtensions: Raw[], more?: Raw): Promise<PlaySession> {
  const session = open(runtimeExtensions, more);
  session.play();
  await expect.poll(() => session.scenery.boot.completed).toBe(true);
  return session;
}

/**
 * Mounts a view as the page would. The view is looked up through a function, so after
 * `session.edit` the lookup finds it in the new plan.
 */
async function mount(session: PlaySession, viewId: string) {
  const placed = () => listViews(session.work.plan).find(({ view }) => view.id === viewId)!;
  const errors: unknown[] = [];
  const situation = { isVisible: () => true, mode: undefined, onError: (error: unknown) => void errors.push(error) };
  const view = await session.extensions.mount(placed, situation);
  // `props` is read anew at each call. A `snapshot` that a test took out of it earlier stays as it
  // was, which lets tests compare old with new.
  return { props: () => view.props.value as unknown as RuntimeVueViewProps, release: view.release, errors };
}

/** Enters the interaction, and stands in for the layer that runs its stage. */
async function reachGame(session: PlaySession) {
  session.moves.jump('ask');
  // Comparing the key with the present execution, not with the node, keeps a stage left from an
  // earlier visit to `ask` from being taken for the new one.
  await expect.poll(() => session.scenery.stage?.key).toBe(session.runner.execution!.nodeExecutionId);
  const run = session.scenery.stage!;
  const engine = new StageRuntimeEngine({ ...run.host, stage: run.state.stage });
  // Hands over just the engine's variables whose names begin with `local:`, worked out at each
  // call.
  const locals = () => Object.entries(engine.getAllVariables()).filter(([name]) => name.startsWith('local:'));
  run.mount({
    engine,
    locals,
    isExitOffered: () => undefined,
    hasCountdownEndReceiver: () => false,
    buttons: [],
    click: () => '',
  });
  return mount(session, 'game');
}

/**
 * The extension declares one number, `score`, as its game's result. Results are checked against
 * this declaration, so other names and types are refused.
 */
const game = (more: Raw = {}) => {
  const viewResultVariables = { game: [{ name: 'score', label: '分', type: 'number', defaultValue: 0 }] };
  return extension('x', [{ id: 'game', slot: 'interaction' }], { viewResultVariables, ...more });
};

/**
 * Gives the code of the error that a call throws, or the call's own result. A call that should be
 * refused but goes through therefore shows up as a wrong value in the comparison.
 */
function codeOf(call: () => unknown): unknown {
  try {
    return call();
  } catch (error) {
    return (error as { code: string }).code;
  }
}

test('the start page decides how the story begins, and nothing of it is served before', async () => {
  const phases: string[] = [];
  probe.activate = (sdk) => sdk.phase.subscribe((phase) => phases.push(phase));
  const session = open([extension('x', [{ id: 'home', slot: 'entry' }])]);
  await expect.poll(() => session.scenery.phase).toBe('entry');
  const { sdk, navigation, snapshot } = (await mount(session, 'home')).props();
  expect(snapshot).toMatchObject({ ready: true, scene: null, execution: { nodeId: null } });
  // Before the story runs, even a call that passes the current execution is refused with
  // `NOT_READY`.
  const early = [() => sdk.media.get(), () => sdk.saves.create(), () => sdk.story.restart(snapshot.execution)];
  expect(early.map(codeOf)).toEqual(['NOT_READY', 'NOT_READY', 'NOT_READY']);
  await expect(navigation.loadSave('none')).rejects.toMatchObject({ code: 'INVALID_TARGET' });

  // Goes back to the start page, begins with the given request and reports the scene and the gold.
  // It must wait for `playing`, since media, saves and story are refused earlier.
  const startAt = async (request: Parameters<typeof navigation.openPlayback>[0]) => {
    await navigation.openEntry();
    await navigation.openPlayback({ autoPlay: true, ...request });
    await expect.poll(() => sdk.phase.get()).toBe('playing');
    return [sdk.getSnapshot().scene?.id, sdk.variables.get('gold')];
  };
  expect(await startAt({ hideControls: true })).toEqual(['a', 0]);
  expect([phases.slice(0, 3), session.scenery.hasControls]).toEqual([['entry', 'loading', 'playing'], false]);
  // This save holds scene `a` with no gold. The next two lines move the story to `won` with 7
  // gold, so a resumed story and a loaded save can be told apart.
  const { id: saveId } = sdk.saves.create('门口');
  sdk.variables.set('gold', 7, sdk.getSnapshot().execution);
  sdk.story.jump('won', sdk.getSnapshot().execution);
  // An empty request resumes at `won` with 7 gold, `load` brings back the save's `a` with 0, and
  // `new` also begins at `a` with 0.
  expect(await startAt({})).toEqual(['won', 7]);
  expect(await startAt({ start: 'load', saveId })).toEqual(['a', 0]);
  expect(await startAt({ start: 'new' })).toEqual(['a', 0]);
  // A new game resets the place and the variables but not the progress: `won` still counts as
  // visited.
  expect(session.runner.journey.progress.visitedNodeIds).toContain('won');

  // The author removes the scene of a save, which then goes on just before it.
  sdk.story.jump('won', sdk.getSnapshot().execution);
  const lost = sdk.saves.create();
  const { snapshot: told } = session.work;
  const chapters = told.chapters.map((one) => ({ ...one, scenes: one.scenes.filter(({ id }) => id !== 'won') }));
  session.edit({ ...session.work, snapshot: { ...told, chapters } });
  expect(await startAt({ start: 'load', saveId: lost.id })).toEqual(['a', 0]);
});

test('a chapter that is begun anew from the start page leaves viewers their lasting props', async () => {
  // Takes the place of the default variables, so this work has the prop `key`, false by default,
  // and no `gold`.
  const variables = { importantInfo: [], props: [{ id: 'key', name: '钥匙', defaultValue: false }] };
  const session = await play([], { variables });
  // On the start page the variables show their defaults, hence the false. Both ways back into the
  // story must then bring the prop back.
  for (const move of [() => session.moves.restartChapter(0), () => session.moves.rewind('a')]) {
    session.runner.setVariable('key', true);
    session.openEntry();
    expect(session.variables.key).toBe(false);
    move();
    expect(session.variables.key).toBe(true);
  }
  // After the whole work is won, no place is saved.
  session.moves.jump('won');
  session.runner.mediaEnded();
  expect(session.runner.view).toMatchObject({ outcome: 'completion' });
  session.openEntry();
  session.moves.restartChapter(0);
  expect(session.variables.key).toBe(true);
  // A new game begins without them, and they don't come back when it is lost.
  session.moves.restart();
  session.moves.jump('lost');
  session.runner.mediaEnded();
  session.openEntry();
  session.moves.restartChapter(0);
  expect(session.variables.key).toBe(false);
});

test('a save whose chapter has lost its last scene begins the story anew', async () => {
  const session = await play([]);
  const { id } = session.moves.createSave()!;
  session.openEntry();
  const { snapshot } = session.work;
  // The only scene left is a copy under a new id in another chapter, so neither the save's scene
  // nor its chapter can be found by chance. The story has to begin at `b`.
  const other = { ...snapshot.chapters[0]!, unitId: 'new', scenes: [{ ...snapshot.chapters[0]!.scenes[1]!, id: 'b' }] };
  const chapters = [{ ...snapshot.chapters[0]!, scenes: [] }, other];
  session.edit({ ...session.work, snapshot: { ...snapshot, chapters } });
  session.moves.loadSave(id);
  expect(session.runner.view?.node.id).toBe('b');
});

test('registered variables are bounded, saved and rewound like the work’s own, and outlive an edit', async () => {
  // Must be set before the session opens, since variables can be registered only while `activate`
  // runs; the late attempt below gets `NOT_READY`.
  probe.activate = ({ variables }) => {
    variables.register([
      { name: 'hp', initialValue: 3, max: 5 },
      { kind: 'prop', name: 'key' },
    ]);
    // A name that is already registered keeps its first declaration: the rewind at the end gives
    // 3, not 9.
    variables.register([{ name: 'hp', initialValue: 9 }]);
  };
  const records = [extension('x', [HUD])];
  const session = await play(records);
  const { variables, story, getSnapshot } = probe.sdk.x!;
  const before = getSnapshot().execution;
  // 99 is cut to the maximum of 5. Setting a variable leaves the execution valid, so `before`
  // still serves for the jump, and only the jump makes it stale.
  variables.set('hp', 99, before);
  story.jump('won', before);
  session.edit(makeWork(records));
  // Outside the extension its variables carry the prefix `ext:x:`, while its own calls use the
  // bare names. The edit kept the value 5.
  expect(getSnapshot().variables).toEqual({ gold: 0, 'ext:x:hp': 5, 'ext:x:key': false });

  const now = getSnapshot().execution;
  // Refused in turn: an execution that the jump ended, text for a number, a name that was never
  // registered, a registration after `activate`, a rewind to a scene not yet visited, and a jump
  // with an unfit third argument.
  const refused = [
    () => variables.set('hp', 1, before),
    () => variables.set('hp', 'much', now),
    () => variables.set('unknown', 1, now),
    () => variables.register([{ name: 'late' }]),
    () => story.rewind('lost', now),
    () => story.jump('won', now, 3),
  ];
  const [stale, invalid] = ['STALE_INSTANCE', 'INVALID_TARGET'];
  expect(refused.map(codeOf)).toEqual([stale, invalid, invalid, 'NOT_READY', invalid, invalid]);

  // A second session on the same storage starts with the saved 5. `story` and `variables` below
  // still belong to the first session, where going back to `a` restores the 3 it had there.
  await play(records);
  expect(probe.sdk.x!.variables.get('hp')).toBe(5);
  story.jump('a', now);
  expect(variables.get('hp')).toBe(3);
});

test.each([
  [50, 'won'],
  [10, 'lost'],
])('a score of %i leads to %s, once, and the view keeps its last frame', async (score, sceneId) => {
  const session = await play([game()]);
  const { props } = await reachGame(session);
  const { finish, snapshot, sdk } = props();
  // An undeclared name, a number given as text, and a score too low for both exits. None of them
  // uses up the interaction, as the valid `finish` below still goes through.
  const wrong = [{ lives: 1 }, { score: '50' }, { score: 0 }] as const;
  expect(wrong.map((values) => codeOf(() => finish!(values)))).toEqual(Array(3).fill('INVALID_TARGET'));
  // Captured during this visit and submitted during the next. It is the same node but another
  // execution, so the submission is stale.
  const late = probe.sdk.x!.interaction.captureInteraction();
  // The snapshot is the caller's own copy: writing into it leaves the story's gold at 0.
  (sdk.getSnapshot().variables as Raw).gold = 9;
  expect(sdk.variables.get('gold')).toBe(0);

  finish!({ score });
  // The exit has taken effect by the time `finish` returns: the scene has changed and one gold was
  // added. A second `finish` is refused, so the gold can't be added twice.
  expect([sdk.getSnapshot().scene?.id, sdk.variables.get('gold')]).toEqual([sceneId, 1]);
  expect(codeOf(() => finish!({ score }))).toBe('ALREADY_SUBMITTED');
  await expect.poll(() => props().snapshot.retiring?.interactionId).toBe('ask');
  // While the view is on its way out, its snapshot still names the execution it was mounted for,
  // although the story has moved on.
  expect(props().snapshot.execution).toEqual(snapshot.execution);
  await reachGame(session);
  expect(codeOf(() => late.submit('lose'))).toBe('STALE_INSTANCE');
});

test('a result that meets a lock is pending: carried out once that opens, and dropped when the viewer turns back', async () => {
  // Puts the lock on the exit `win`, which a score of 50 leads to; the exit `lose` stays open.
  const target = { kind: 'selectExit', chapterUnitId: '1', interactionId: 'ask', exitId: 'win' };
  const policy = { mode: 'restricted', methods: ['coins'], coinPrice: 25 };
  const point = { pointId: 'p', entitlementKey: 'p', target, label: '', scope: 'permanent', overridableFields: [] };
  const main = { commercial: { points: [{ ...point, policy }] } };
  const session = await play([game()], { main });
  const { props } = await reachGame(session);
  const { interaction, getSnapshot, variables } = props().sdk;
  // `finish` reports the pending result instead of throwing, and applies none of the exit's
  // effects while the lock stands.
  expect(interaction.finish({ score: 50 })).toBe('authorization-pending');
  session.turnBack();
  expect([getSnapshot().execution.nodeId, variables.get('gold')]).toEqual(['ask', 0]);
  expect(interaction.captureInteraction().submit('win')).toBe('authorization-pending');
  session.passLock();
  // One gold, not two: the result dropped by `turnBack` isn't made up for when the lock opens for
  // the second.
  expect([getSnapshot().scene?.id, variables.get('gold')]).toEqual(['won', 1]);
});

test('an extension without rights reads, but changes nothing; its game gives way', async () => {
  // The second extension is there so that `bag` is a surface that exists, which leaves the lack of
  // rights as the reason for the refusal.
  const session = await play([game({ capabilities: [] }), extension('y', [{ id: 'bag', slot: 'drawer' }])]);
  const { props, errors } = await reachGame(session);
  const { sdk, navigation } = props();
  const { execution } = sdk.getSnapshot();
  const writes = [
    () => sdk.variables.set('gold', 1, execution),
    () => sdk.story.jump('won', execution),
    () => sdk.starchart.rewindTo('a'),
    () => sdk.story.restart(execution),
    () => sdk.media.video.pause(),
    () => sdk.audio.playSound('a.mp3'),
    () => sdk.storage.shared.set('a', 'b'),
    () => sdk.saves.remove('auto'),
    () => sdk.interaction.finish({ score: 50 }),
  ];
  // Comparing sets proves that each call was refused: one that went through would add its own
  // result as a second member.
  expect(new Set(writes.map(codeOf))).toEqual(new Set(['CAPABILITY_DENIED']));
  // These calls return promises, so the refusal arrives as a rejection. `start` is passed on
  // without its object and must work all the same.
  for (const call of [
    sdk.audio.capture.start,
    () => sdk.ai.intent({ candidates: [] }),
    () => navigation.openSurface('bag'),
  ]) {
    await expect(call()).rejects.toMatchObject({ code: 'CAPABILITY_DENIED' });
  }
  // Reading still works, and the film plays on because `pause` was refused. The one error is what
  // the mounted game reported through `onError`.
  expect([sdk.media.get().video.paused, sdk.saves.latest()?.isAuto, errors.length]).toEqual([false, true, 1]);
});

test('a view opens its own unmounted pages, closes only its own, and moves nothing once it is closed', async () => {
  const views = [HUD, { id: 'bag', slot: 'drawer', surface: 'starmap' }];
  // `bag` has no binding, so it isn't placed anywhere by itself. It opens under its `surface` name
  // and takes its settings from `viewConfigs`.
  const own = extension('x', views, { bindings: [{ id: 'hud', viewId: 'hud' }], viewConfigs: { bag: { size: 3 } } });
  const session = await play([own]);
  const view = await mount(session, 'hud');
  const { navigation, sdk } = view.props();
  await expect(navigation.openSurface('nowhere')).rejects.toMatchObject({ code: 'SURFACE_NOT_FOUND' });
  await navigation.openSurface('starmap');
  expect(session.surfaces).toMatchObject([{ presentation: 'drawer', placed: { config: { size: 3 } } }]);
  // A drawer that serves as the star map interrupts the story, unlike the plain drawer in the next
  // test. The mounted view learns of it through its snapshot.
  await expect.poll(() => view.props().snapshot.playbackState).toBe('interrupted');
  await navigation.openSurface('chapters');
  // Closes the view's own drawer, though `chapters` was opened after it; the page that isn't the
  // extension's stays.
  await navigation.closeSurface();
  expect(session.surfaces).toMatchObject([{ id: 'chapters' }]);
  // Once the view is released, its `sdk` refuses calls as stale even though the extension itself
  // goes on running.
  view.release();
  expect(codeOf(() => sdk.starchart.rewindTo('a'))).toBe('STALE_INSTANCE');
});

test('the story goes on beside a drawer, and waits under a modal', async () => {
  const views = [
    { id: 'chat', slot: 'drawer' },
    { id: 'shop', slot: 'modal' },
  ];
  const session = await play([extension('x', views)]);
  const stateUnder = (surfaceId: string) => {
    session.openSurface(surfaceId, 'x');
    return session.runner.playbackState;
  };
  // The entries run from left to right. The second `chat` shows that the story resumes once a
  // drawer follows the modal.
  expect([stateUnder('chat'), stateUnder('shop'), stateUnder('chat')]).toEqual(['playing', 'interrupted', 'playing']);
});

test('an edit of settings keeps an extension running; one of its code replaces it', async () => {
  // Two levels differ only in a nested setting, so the edit below changes the record but not its
  // code.
  const bound = (level: number) => ({ bindings: [{ id: 'hud', viewId: 'hud', config: { list: [level] } }] });
  const session = await play([extension('x', [HUD], bound(1))]);
  const [old, view] = [probe.sdk.x!, await mount(session, 'hud')];
  old.lifecycle.onDispose(() => probe.log.push('cleanup'));
  session.edit(makeWork([extension('x', [HUD], bound(2))]));
  expect(view.props().config).toEqual({ list: [2] });
  // The settings are frozen all the way down, so a view can't change the list it shares with the
  // session.
  expect(Object.isFrozen(view.props().config.list)).toBe(true);

  // Set before the edit, because the new instance calls it while it starts.
  probe.activate = ({ variables }) => variables.register([{ name: 'hp' }]);
  session.edit(makeWork([extension('x', [HUD], bound(2), '// new')]));
  // A single `activate` before the cleanup shows that the edit of settings restarted nothing. The
  // old instance is wound up completely, with its signal already aborted in `deactivate`, before
  // the new one starts.
  await expect.poll(() => probe.log).toEqual(['activate', 'cleanup', 'deactivate true', 'activate']);
  // The old instance's `sdk` is dead, and a variable registered without an initial value starts at
  // 0.
  expect([codeOf(old.getSnapshot), probe.sdk.x!.variables.get('hp')]).toEqual(['STALE_INSTANCE', 0]);
});

/**
 * One view takes the place of the start page, the other that of the star chart, so a failing
 * extension would leave gaps in both.
 */
const TAKE_OVERS = [
  { id: 'home', slot: 'entry' },
  { id: 'chart', slot: 'module:starchart' },
];

// The first case keeps the digest of the old code, so its code must not run at all, which is why
// `ran` may not be in the log. The others fail when the code runs, in what it returns, and in
// `activate`.
test.each([
  ['whose code was changed', () => ({ ...extension('x', TAKE_OVERS), code: 'probe.log.push("ran")' })],
  ['that throws when it is run', () => extension('x', TAKE_OVERS, {}, 'throw new Error("no");')],
  ['that is none', () => extension('x', TAKE_OVERS, {}, 'return {};')],
  ['whose activate fails', () => extension('x', TAKE_OVERS, {}, 'probe.activate = () => Promise.reject(1);')],
])('an extension %s is left out, and what it replaced is back', async (_, record) => {
  const session = open([record()]);
  // The boot gets as far as waiting for a gesture without stopping at a start page, so the
  // extension's `home` is out of the way.
  await expect.poll(() => session.scenery.boot.needsUserGesture).toBe(true);
  session.play();
  session.pages.openStarMap();
  expect(session.surfaces[0]?.placed.extension.id).toBe('ext.vantoro.starchart');
  expect([probe.log.includes('ran'), vi.mocked(console.error).mock.calls.length]).toEqual([false, 1]);
});

test('an activate that never ends delays the story by three seconds', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const reached = new Promise<void>((resolve) => {
    probe.activate = () => {
      // The clock is faked only here: everything before `activate` needs real time to pass, and
      // the wait under test begins afterwards.
      vi.useFakeTimers();
      resolve();
      return new Promise(() => undefined);
    };
  });
  const session = open([extension('x', [HUD])]);
  session.play();
  await reached;
  // 2.9 seconds fall just short of the limit and 3.1 lie just past it, so the two checks enclose
  // the three seconds.
  await vi.advanceTimersByTimeAsync(2900);
  expect(session.scenery.phase).toBe('package');
  await vi.advanceTimersByTimeAsync(200);
  expect(probe.sdk.x!.getSnapshot().scene?.id).toBe('a');
});

test('listeners hear the story after its step; one that throws ends only its own subscription', async () => {
  const session = await play([extension('x', [HUD]), extension('y', [{ ...HUD, id: 'other' }])]);
  const [x, y] = [probe.sdk.x!, probe.sdk.y!];
  const heard: unknown[] = [];
  // A listener is called at once when it subscribes, and an error in that first call goes to the
  // subscriber.
  expect(() => x.subscribe(() => JSON.parse('{'))).toThrow(SyntaxError);
  // `push` returns the new length. The first call makes it 1 and passes; the second, for `won`,
  // makes it 2, so the listener records the scene and then throws.
  x.subscribe(({ scene }) => heard.push(scene?.id) > 1 && JSON.parse('{'));
  y.events.subscribe((event) => heard.push(event));
  y.storage.shared.subscribe((key) => heard.push(y.storage.shared.get(key)));
  session.moves.jump('won');
  // Both stores get the same key. Extension `y` hears and reads only the shared one.
  x.storage.set('key', 'own');
  x.storage.shared.set('key', 'for all');
  await expect.poll(() => heard).toEqual(['a', 'won', { type: 'scene', sceneId: 'won' }, 'for all']);
  session.moves.jump('lost');
  // Only the event from `y` is added: the listener of `x` that threw is gone, and the throw didn't
  // end the subscription of `y`.
  await expect.poll(() => heard.slice(4)).toEqual([{ type: 'scene', sceneId: 'lost' }]);
  // `toString` gives null, so names that plain objects inherit aren't mistaken for stored keys.
  expect([x.storage.get('key'), y.storage.get('key'), x.storage.get('toString')]).toEqual(['own', null, null]);
});

test('assets come from the pool, and no folder’s name breaks the code that their addresses are put into', async () => {
  // The apostrophe is the hard case: put as it is into the quoted string in `body`, it would end
  // that string and break the code.
  setLocalPathResolver(projectFiles("/Ann's (film)"));
  const id = 'a'.repeat(64);
  const { resources } = makeWork([]).snapshot;
  const asset = { id, name: 'sky.png', url: 'game-asset://local/assets/sky.png' };
  const images = { ...resources!.images, assets: [asset] };
  const body = `probe.log.push('game-asset://local/${id}');`;
  await play([extension('x', [HUD], { assets: { 'sky.png': id } }, body)], { resources: { ...resources, images } });
  const address = "vantoro-local://local/Ann's%20(film)/assets/sky.png";
  // A file's name and its id give the same address, and an unknown name gives an empty one. `url`
  // is passed to `map` by itself, so it must not rely on `this`.
  expect(['sky.png', id, 'gone.png'].map(probe.sdk.x!.assets.url)).toEqual([address, address, '']);
  // The address inside the code may have more characters escaped than the one from `url`, so both
  // are decoded before they are compared.
  expect(decodeURIComponent(probe.log[0]!)).toBe(decodeURIComponent(address));
});

test('a load ends with its view, and loads past the budget of a node are served with one warning', async () => {
  setLocalPathResolver(projectFiles('/film'));
  const { resources } = makeWork([]).snapshot;
  const asset = { id: 'a'.repeat(64), name: 'sky.png', url: 'game-asset://local/assets/sky.png' };
  const images = { ...resources!.images, assets: [asset] };
  const session = await play([extension('x', [HUD])], { resources: { ...resources, images } });
  // Watched only from here on, so that warnings during the boot don't count.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // Waits one step before it looks at the signal, which gives a release right after the call the
  // time to abort it. Each answer claims 40 MiB without holding that much.
  vi.stubGlobal('fetch', async (_: string, { signal }: { signal: AbortSignal }) => {
    await Promise.resolve();
    signal.throwIfAborted();
    return { ok: true, arrayBuffer: async () => ({ byteLength: 40 * 2 ** 20 }) };
  });
  const load = () => probe.sdk.x!.assets.load(asset.id);
  await load();
  // The budget counts anew at each node: 40 MiB at `a` and 40 at `won` bring no warning. Two more
  // loads make 120 MiB at `won`, and the warning comes once.
  session.moves.jump('won');
  await load();
  expect(warn).not.toHaveBeenCalled();
  await Promise.all([load(), load()]);
  expect(warn).toHaveBeenCalledOnce();

  const view = await mount(session, 'hud');
  // Both loads must be under way before the release, which ends the view's load and leaves the
  // extension's alone.
  const [ofView, ofExtension] = [view.props().sdk.assets.load(asset.id), load()];
  view.release();
  await expect(ofView).rejects.toMatchObject({ name: 'AbortError' });
  await expect(ofExtension).resolves.toBeDefined();
});

test('a page over the story moves the film behind it, but not past a decision', async () => {
  const session = await play([extension('x', [HUD])]);
  session.pages.openStarMap();
  // Seeking far beyond the end succeeds but stays in scene `a`. The story moves on to `ask` only
  // with the next frame after the page is closed.
  expect([probe.sdk.x!.media.video.seek(999), session.runner.view?.node.id]).toEqual([true, 'a']);
  session.closeSurface();
  session.frame(0.01);
  expect([session.runner.view?.node.id, probe.sdk.x!.media.video.seek(0)]).toEqual(['ask', false]);
});

test('the references that the sdk and the settings hand out lead to files, also where the pool lists none', async () => {
  setLocalPathResolver(projectFiles('/film'));
  const scene = buildScene('a', { isEntry: true, videoAssetId: 'a.mp4', zoneMusic: { audioAssetId: 'sea.m4a' } });
  const more = { chapters: [buildChapter({ scenes: [scene] })], meta: { gameCoverAssetId: 'cover.jpg' } };
  // Both settings hold the name of a file, but only `badge` is declared as an asset. So `word` is
  // plain text, and its value gets no address.
  const settings = {
    viewConfigSchemas: { hud: { badge: { type: 'asset', label: '徽章' }, word: { type: 'string', label: '字' } } },
    viewConfigs: { hud: { badge: 'badge.png', word: 'other.png' } },
  };
  const session = await play([extension('x', [HUD], settings)], more);
  const { assets, media, work } = probe.sdk.x!;
  const references = [work.get().coverRef, media.get().video.assetRef!, 'sea.m4a', 'badge.png', 'other.png'];
  const addresses = ['cover.jpg', 'a.mp4', 'sea.m4a', 'badge.png'].map((name) => `vantoro-local://local/film/${name}`);
  expect(references.map(assets.url)).toEqual([...addresses, '']);

  // The views are drawn with the new choice at once.
  const chosen = { ...settings, viewConfigs: { hud: { badge: 'new.png' } } };
  // The new name must resolve directly after the edit, without waiting for anything.
  session.edit(makeWork([extension('x', [HUD], chosen)], more));
  expect(assets.url('new.png')).toBe('vantoro-local://local/film/new.png');
});

test('a button without a label of its own bears the name of its extension', () => {
  // The name comes from the manifest among the extension's source files, and serves both as the
  // button's title and as its text.
  const manifest = { encoding: 'utf8', content: '{"name":"小店"}' };
  const source = { channel: 'dev', entry: 'a.ts', files: { 'manifest.json': manifest }, digest: '0'.repeat(64) };
  const views = [
    { id: 'shop', slot: 'hudItem', opens: 'goods' },
    { id: 'goods', slot: 'modal' },
  ];
  const buttons = listHudButtons(makeWork([extension('x', views, { source })]));
  expect(buttons.find(({ opens }) => opens === 'goods')).toMatchObject({ title: '小店', look: { text: '小店' } });
});

test('a work that is open twice keeps the slots and the explored ways of both pages', async () => {
  // Both pages have loaded the same empty game before either writes, so each would overwrite the
  // other's slots if it saved just what it knows itself.
  const [first, second] = [await play([]), await play([])];
  second.moves.jump('won');
  second.moves.createSave('第二页');
  first.moves.jump('lost');
  first.moves.createSave('第一页');
  first.moves.jump('a');
  const { saves } = open([]);
  // The newest slot comes first, so this renames the one that `first` made last.
  saves.rename(saves.game.slots[0]!.id, '第三页');
  first.runner.mediaTime(0.5);
  // Hiding the page writes the automatic save, and the third session's `saves` then reads the time
  // 0.5 from it.
  first.setVisible(false);
  const { auto, slots, progress } = saves.game;
  expect([auto?.time, ...slots.map(({ label }) => label)]).toEqual([0.5, '第三页', '第二页']);
  // `won` was visited only in the second page, yet it outlasts the later saves of the first.
  expect(progress.visitedNodeIds).toEqual(['a', 'won', 'lost']);
});

test('a page that has only been looked at, or begins last, goes on where the viewer left off in the other', async () => {
  // `waiting` is opened before anything is saved and isn't started yet; the other three stand at
  // `a` when a fifth page goes on to `lost`.
  const [waiting, hidden, left, closed] = [open([]), await play([]), await play([]), await play([])];
  (await play([])).moves.jump('lost');
  // Hiding, leaving and closing are three occasions on which a page could save its place. None of
  // these pages has moved, so none may write its `a` over the newer `lost`.
  hidden.setVisible(false);
  left.openEntry();
  closed.dispose();
  waiting.play();
  expect(waiting.runner.view?.node.id).toBe('lost');
  expect(waiting.runner.journey.progress.visitedNodeIds).toEqual(['a', 'lost']);
});

test('a click that sets off two exits answers one question', async () => {
  // Both interactions name their exit `on`, so a second signal meant for the first would fit the
  // next one too.
  const ask = (id: string) =>
    buildInteraction(id, { stage: { outputs: [{ id: 'on', name: '' }] }, timeoutSeconds: -1 });
  const chapter = buildChapter({
    scenes: [buildScene('a', { isEntry: true }), buildScene('end')],
    interactions: [ask('first'), ask('second')],
    connections: [
      buildConnection('a', 'a-end', 'first'),
      buildConnection('first', 'option-on', 'second'),
      buildConnection('second', 'option-on', 'end'),
    ],
  });
  const { scenery, runner, moves } = await play([], { chapters: [chapter] });
  moves.jump('first');
  await expect.poll(() => scenery.stage?.key).toBe(runner.execution!.nodeExecutionId);
  const { host } = scenery.stage!;
  // Both signals come from the stage of `first`. If the second one counted, the story would
  // already stand at `end`.
  for (const _ of [1, 2]) host.onOutputTriggered!('on', '');
  expect(runner.view?.node.id).toBe('second');
});
