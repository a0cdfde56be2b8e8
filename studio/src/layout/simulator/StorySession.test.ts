/*
 * Drives StorySession through its real bridge against a pretend player page, and checks the
 * messages it sends and the log lines it writes. Each test opens a session, attaches the page with
 * openPlayer, lets it speak through window events and moves fake time forward past the delays. The
 * sessions share module state about a story left running, so each test disposes of its session and
 * the order of visits matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PLAYER_BRIDGE_SOURCE, WORK_CHANGES } from '#core';
import { ingestPloqEntries, type PloqSnapshot } from '#schema';
import { buildChapter, buildInteraction, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { clearLogs, getRecentLogs } from '#studio/diagnostics/consoleLog.ts';
import { requestSandboxStartScene } from '#studio/registries/signals/simulator.ts';
import { requestSandboxSaveClear } from './sandboxSaves.ts';
import { StorySession, type StorySessionInput } from './StorySession.ts';

type Message = Record<string, unknown> & { type: string };

/**
 * An output without conditions, which is open from the start.
 */
const exit = (id: string) => ({ id, name: id, requiredConditions: [], variableEffects: [] });
/**
 * The button triggers 'left', while nothing triggers 'unbound'. The tour test relies on this
 * difference to see that only 'left' is chosen.
 */
const work: PloqSnapshot = ingestPloqEntries(
  buildWork({
    meta: { bundleId: 'rain' },
    chapters: [
      buildChapter({
        scenes: [buildScene('s1', { isEntry: true })],
        interactions: [
          buildInteraction('ask', {
            stage: {
              entities: [{ id: 'b', type: 'button', triggerBinding: { mode: 'output', outputId: 'left' } }],
              outputs: [exit('left'), exit('unbound')],
            },
          }),
        ],
      }),
    ],
  }),
);

const input: StorySessionInput = {
  snapshot: work,
  projectRoot: '/works/rain',
  debugProgressBar: false,
  autoTour: false,
  selectedMicrophoneId: '',
};

let studioWindow: EventTarget;

/** A player page that takes down what it is sent. */
function openPlayer(session: StorySession) {
  // The array is emptied in place and never replaced, so a destructured sent stays current.
  const sent: Message[] = [];
  const contentWindow = { postMessage: (message: Message) => void sent.push(message) };
  session.bridge.attach({ contentWindow } as unknown as HTMLIFrameElement);
  // The message carries the session's id and names contentWindow as its source, as a real page's
  // would. Fields in more override these, which is how a test plays a stranger.
  const say = (message: Message, more: object = {}) => {
    const data = { source: PLAYER_BRIDGE_SOURCE, version: 1, sessionId: session.bridge.getSessionId(), ...message };
    studioWindow.dispatchEvent(Object.assign(new Event('message'), { data, source: contentWindow, ...more }));
  };
  // Calling types also empties the list, so each check sees only what was sent since the one
  // before. Content has to be looked at first.
  return { say, types: () => sent.splice(0).map(({ type }) => type), sent };
}

// The window has to be replaced before a test makes its session, so that the bridge listens where
// say speaks. The fake timers also govern Date, on which the lifetime of a reason depends.
beforeEach(() => {
  vi.useFakeTimers();
  studioWindow = new EventTarget();
  vi.stubGlobal('window', studioWindow);
  clearLogs();
});
afterEach(clearLogs);

test('a page that has loaded gets the whole work, and after many edits once what they have changed, if it takes that', () => {
  const session = new StorySession(input, () => undefined);
  const { say, sent, types } = openPlayer(session);
  requestSandboxSaveClear('rain');
  requestSandboxStartScene('ask');
  // The page isn't ready yet, so this edit plans no sending; the greeting will carry the newest
  // input anyway.
  session.update({ ...input, snapshot: { ...work } });
  expect(types()).toEqual([]);

  // The capability tells the session's bridge that this page accepts changes in place of a whole
  // work.
  say({ type: 'BRIDGE_READY', capabilities: [WORK_CHANGES] });
  expect(sent[1]).toMatchObject({ clearSaves: true, initialSceneId: 'ask', projectRoot: '/works/rain' });
  expect(sent[1]).toMatchObject({ edition: 1, snapshot: { chapters: work.chapters } });
  expect(types()).toEqual(['CLEAR_SAVES', 'INIT_STORY']);

  // Two edits within 300 ms make one message, edition 2, which holds the later of them. Only the
  // variables were replaced, so the chapter appears as the number 0 and not with its content.
  const newest = { ...work, variables: { ...work.variables } };
  session.update({ ...input, snapshot: { ...work } });
  session.update({ ...input, snapshot: newest });
  vi.advanceTimersByTime(300);
  const changes = { parts: { variables: work.variables }, chapters: [0] };
  expect(sent[0]).toMatchObject({ clearSaves: false, edition: 2 });
  expect(sent[0]!.changes).toEqual(changes);
  // The start scene and the clearing were used up by the first message.
  expect(sent[0]).not.toHaveProperty('initialSceneId');
  expect(types()).toEqual(['INIT_STORY']);

  // A page that loads again holds nothing to apply changes to, and this one doesn't take them
  // either, so both messages contain the whole work.
  say({ type: 'BRIDGE_READY', capabilities: [] });
  expect(sent[0]).toMatchObject({ snapshot: newest });
  session.update({ ...input, snapshot: work });
  vi.advanceTimersByTime(300);
  expect(sent[1]).toMatchObject({ snapshot: work });
  expect(types()).toEqual(['INIT_STORY', 'INIT_STORY']);
  session.dispose();
  expect(types()).toEqual(['TEARDOWN']);
});

test('a story that was left running goes on by itself once an extension has new code', () => {
  const withCode = (digest: string) => ({
    ...input,
    snapshot: { ...work, runtimeExtensions: [{ digest, source: { files: {} } }] } as PloqSnapshot,
  });
  // Plays one whole visit, from loading to disposal, and tells whether the session asked the page
  // to play.
  const visit = (digest: string, ...played: Message[]) => {
    const session = new StorySession(withCode(digest), () => undefined);
    const { say, types } = openPlayer(session);
    for (const message of [
      { type: 'BRIDGE_READY', capabilities: [] },
      { type: 'STORY_READY', bundleId: 'rain' },
      ...played,
    ])
      say(message);
    session.dispose();
    return types().includes('PLAY');
  };
  const asked = { type: 'INTERACTION_CHANGE', interactionId: 'ask' };
  const ended = { type: 'ENDED', outcome: 'failure' };
  visit('a');
  // The first 'b' is left running, and the second finds the same code, so neither plays. 'c'
  // differs from 'b' and plays, but its story ends, which leaves nothing for 'd' to go on with.
  expect([visit('b', asked), visit('b', asked), visit('c', asked, ended), visit('d')]).toEqual([
    false,
    false,
    true,
    false,
  ]);
});

test('a page that loads anew goes on with the story that it was playing', () => {
  const session = new StorySession(input, () => undefined);
  const { say, types } = openPlayer(session);
  // Loads the page again within the same session, which remembers whether the story was running.
  const load = (...played: Message[]) => {
    for (const message of [
      { type: 'BRIDGE_READY', capabilities: [] },
      { type: 'STORY_READY', bundleId: 'rain' },
      ...played,
    ])
      say(message);
    return types().includes('PLAY');
  };
  const asked = { type: 'INTERACTION_CHANGE', interactionId: 'ask' };
  // The second load enters an interaction, so the third finds the story interrupted and plays.
  // That one ends, and the fourth stays still.
  expect([load(), load(asked), load({ type: 'ENDED', outcome: 'failure' }), load()]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  session.dispose();
});

test('the tour takes an open answer, and stops with its switch', () => {
  const session = new StorySession({ ...input, autoTour: true }, () => undefined);
  const { say, sent, types } = openPlayer(session);
  say({ type: 'BRIDGE_READY', capabilities: [] });
  say({ type: 'STORY_READY', bundleId: 'rain' });
  expect(types()).toEqual(['INIT_STORY', 'SET_DEBUG_PROGRESS_BAR', 'SET_AUTO_TOUR', 'PLAY']);
  say({ type: 'INTERACTION_CHANGE', interactionId: 'ask' });
  vi.advanceTimersByTime(3000);
  expect(sent.splice(0)).toMatchObject([{ type: 'SELECT_OPTION', optionId: 'left' }]);

  // The ending plans a restart after 3000 ms. Switching the tour off has to cancel it, so ten
  // seconds later no restart has been sent.
  say({ type: 'ENDED', outcome: 'failure' });
  session.update({ ...input, autoTour: false });
  vi.advanceTimersByTime(10_000);
  expect(types()).toEqual(['SET_AUTO_TOUR']);
  session.dispose();
});

test('the tour takes what the story has opened by now', () => {
  const snapshot = structuredClone(work);
  const [left] = snapshot.chapters[0]!.interactions[0]!.stage!.outputs;
  // The button's only output now needs a coin. The work is cloned first because the other tests
  // share it.
  left!.requiredConditions = [{ variableName: 'coins', operator: '>=', value: 1 }];
  const session = new StorySession({ ...input, snapshot, autoTour: true }, () => undefined);
  const { say, types } = openPlayer(session);
  say({ type: 'BRIDGE_READY', capabilities: [] });
  say({ type: 'STORY_READY', bundleId: 'rain' });
  // Earlier messages are thrown away, so the result holds only what the tour did with this number
  // of coins.
  const chosenWith = (coins: number) => {
    types();
    say({ type: 'VARIABLES_CHANGE', variables: { coins } });
    say({ type: 'INTERACTION_CHANGE', interactionId: 'ask' });
    vi.advanceTimersByTime(3000);
    return types();
  };
  // With 0 coins no option is open and the tour sends nothing; with 1 coin the condition 1 >= 1
  // holds.
  expect([chosenWith(0), chosenWith(1)]).toEqual([[], ['SELECT_OPTION']]);
  session.dispose();
});

test('a change of variables has the last step of the story as its reason, for a while', () => {
  const session = new StorySession(input, () => undefined);
  const { say } = openPlayer(session);
  say({ type: 'BRIDGE_READY', capabilities: [] });
  say({ type: 'STORY_READY', bundleId: 'rain' });
  const change = (coins: number) => say({ type: 'VARIABLES_CHANGE', variables: { coins } });
  // Drops the lines about loading and readiness, so the first line left is the entry into the
  // interaction.
  clearLogs();
  say({ type: 'INTERACTION_CHANGE', interactionId: 'ask' });
  change(1);
  change(2);
  say({ type: 'INTERACTION_CHANGE', interactionId: '' });
  // One millisecond beyond the lifetime of 5000 ms, so leaving no longer explains the change to 3.
  vi.advanceTimersByTime(5001);
  change(3);
  // The first change uses the reason up, which is why the step from 1 to 2 has none.
  const [entered, withReason, ...others] = getRecentLogs(9).map(({ msg }) => msg);
  expect(withReason).toBe(`[变量] coins 未定义 → 1（${entered!.replace('[交互] 进入', '交互')}）`);
  expect(others).toEqual(['[变量] coins 1 → 2', expect.stringContaining('离开'), '[变量] coins 2 → 3']);
  session.dispose();
});

test('requests end once: by their answer, by time, or with the session; strangers are not heard', async () => {
  const session = new StorySession(input, () => undefined);
  const { bridge } = session;
  const { say, sent } = openPlayer(session);
  await expect(bridge.getRuntimeState()).rejects.toThrow('SIMULATOR_PLAYER_OUTDATED');
  // The right message from a foreign source must not make the capability known.
  say({ type: 'BRIDGE_READY', capabilities: ['GET_RUNTIME_STATE'] }, { source: {} });
  await expect(bridge.getRuntimeState()).rejects.toThrow('SIMULATOR_PLAYER_OUTDATED');

  say({ type: 'BRIDGE_READY', capabilities: ['GET_RUNTIME_STATE'] });
  const [answered, late, abandoned] = [bridge.getRuntimeState(), bridge.getRuntimeState(20), bridge.getRuntimeState()];
  // Both rejections are awaited from here on, before they happen, so none of them goes unhandled.
  const ends = Promise.allSettled([late, abandoned]);
  // This finds the first request, the one kept in answered.
  const { requestId } = sent.find(({ type }) => type === 'GET_RUNTIME_STATE')!;
  say({ type: 'REQUEST_RESULT', requestId, state: { phase: 'playing' } });
  await expect(answered).resolves.toMatchObject({ state: { phase: 'playing' } });
  vi.advanceTimersByTime(20);
  session.dispose();
  // An error's text begins with its name and a colon, so the second piece is the code.
  expect((await ends).map((end) => String((end as PromiseRejectedResult).reason).split(': ')[1])).toEqual([
    'SIMULATOR_REQUEST_TIMEOUT',
    'SIMULATOR_BRIDGE_DESTROYED',
  ]);
});
