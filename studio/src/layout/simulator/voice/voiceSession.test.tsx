/*
 * Runs the voice session in a browser page with `fetch` and the microphone replaced, and checks
 * which option reaches the bridge and how many requests were sent. One snapshot serves all tests:
 * its interactions differ in whether they take spoken answers and whether they have buttons.
 * Replies are queued in the order in which the session will ask for them, so each test has to
 * queue them before the step that uses them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { OFFICIAL_VOICE_ID, type StudioVoiceToken } from '#core';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildInteraction, buildWork } from '#schema/testing/work-builder.ts';
import { clearLogs, getRecentLogs } from '#studio/diagnostics/consoleLog.ts';
import { releaseMicrophone } from '#studio/player-extensibility/voice/microphoneStream.ts';
import { toneStream } from '#studio/player-extensibility/voice/testMicrophone.ts';
import { SimulatorVoiceSession } from './SimulatorVoiceSession.ts';

const exit = (id: string, name: string) => ({ id, name, requiredConditions: [], variableEffects: [] });
/**
 * Ties a button to the output with the same id. An output without such a button isn't offered as
 * an option, which is what 'bare' relies on.
 */
const button = (id: string) => ({ id: `b-${id}`, type: 'button', triggerBinding: { mode: 'output', outputId: id } });
const hasKey = { variableName: 'key', operator: '==', value: true };
/**
 * No `leadMargin` is set, so the default threshold applies, which the first test sees as 30%.
 */
const config = { fallbackOptionId: 'wait', optionIntents: { run: { keywords: ['逃跑'] } } };
const stage = {
  entities: [button('run'), button('wait'), button('open')],
  outputs: [
    exit('run', '转身就跑'),
    exit('wait', '留在原地'),
    { ...exit('open', '用钥匙开门'), requiredConditions: [hasKey] },
  ],
};
/**
 * 'silent' is left out on purpose: it has the same stage as 'ask' but takes no spoken or typed
 * answers.
 */
const bindings = ['ask', 'bare'].map((nodeId) => ({ id: `v-${nodeId}`, nodeId, config }));
const snapshot = ingestPloqEntries(
  buildWork({
    chapters: [
      buildChapter({
        interactions: [
          buildInteraction('ask', { stage }),
          buildInteraction('silent', { stage }),
          buildInteraction('bare', { stage: { ...stage, entities: [] } }),
        ],
      }),
    ],
    officialExtensions: [{ id: OFFICIAL_VOICE_ID, version: '1.0.0', bindings }],
  }),
);

/**
 * The owner decides who may stop or cancel a recording, and the node has to be the interaction on
 * show.
 */
const tokenOf = (ownerId: string, nodeId = 'ask'): StudioVoiceToken => ({
  ownerId,
  execution: { sessionId: 's', executionRevision: 0, nodeId, nodeExecutionId: 'n' },
});

const resolveVoiceIntent = vi.fn<(optionId: string, text: string, token: StudioVoiceToken) => void>();
const setVoiceAudioLevels = vi.fn<(levels: readonly number[]) => void>();
const backend = vi.fn<typeof fetch>();
/**
 * Queues a reply for one request. Further calls add replies behind it.
 */
const answer = (data: unknown) => backend.mockResolvedValueOnce(Response.json({ success: true, data }));
const answers = () => resolveVoiceIntent.mock.calls.map(([optionId, text]) => [optionId, text]);

/**
 * Each call makes a new session with its own count of paid requests, while the bridge mocks are
 * shared within a test.
 */
function openSession(interactionId = 'ask', variables = {}) {
  const bridge = { resolveVoiceIntent, setVoiceAudioLevels };
  const shown = { snapshot, interactionId, variables, projectRoot: null, selectedMicrophoneId: '' };
  const session = new SimulatorVoiceSession(bridge, () => shown);
  const act = (type: 'START_RECORD' | 'STOP_RECORD' | 'CANCEL_RECORD', ownerId = 'me') =>
    session.handleVoiceAction({ type, token: tokenOf(ownerId) });
  const say = (text: string, nodeId?: string) =>
    session.handleVoiceAction({ type: 'SUBMIT_TEXT', token: tokenOf('me', nodeId), text });
  return { act, say };
}

beforeEach(() => {
  // `mockReset` also removes queued replies, so one that a test left unused can't answer a request
  // in the next.
  for (const mock of [resolveVoiceIntent, setVoiceAudioLevels, backend]) mock.mockReset();
  vi.stubGlobal('fetch', backend);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => toneStream());
});
// Test files share the page, and so its console.
beforeEach(clearLogs);
// The session leaves the shared microphone open after a cancel, so it has to be released here for
// the next test to open its own.
afterEach(() => {
  releaseMicrophone();
  clearLogs();
});

test('a typed sentence is understood here, else by the model, else the author’s own way out is taken', async () => {
  const { say } = openSession();
  await say('  ');
  await say('逃跑');
  expect(backend).not.toHaveBeenCalled();
  answer({ optionId: 'run', confidence: 0.9 });
  await say('三十六计');
  answer({ optionId: 'run', confidence: 0.1 });
  await say('今天天气不错');
  expect(answers()).toEqual([
    ['run', '逃跑'],
    ['run', '三十六计'],
    ['wait', '留在原地'],
  ]);
  // The refusal is followed by the line about the fallback, so it is the last but one.
  expect(getRecentLogs(2)[0]!.msg).toContain('模型置信度: 10% < 严格度: 30%');
});

// With the key, the sentence equals an open option's text and is matched locally. Without it,
// 'open' is no candidate; the model's empty reply names no option, and the fallback is taken.
test('what the story has opened by now can be said', async () => {
  await openSession('ask', { key: true }).say('用钥匙开门');
  answer({});
  await openSession('ask', { key: false }).say('用钥匙开门');
  expect(answers()).toEqual([
    ['open', '用钥匙开门'],
    ['wait', '留在原地'],
  ]);
});

test('where no button is left, the viewer hears at once that no answer fits, and no model is asked', async () => {
  await openSession('bare').say('转身就跑', 'bare');
  expect(answers()).toEqual([['', '转身就跑']]);
  expect(backend).not.toHaveBeenCalled();
});

test('only the newest sentence is answered', async () => {
  const { say } = openSession();
  let reply: (response: Response) => void = () => undefined;
  // Holds back the first reply until the second sentence has been answered locally.
  backend.mockReturnValueOnce(new Promise((resolve) => (reply = resolve)));
  const first = say('三十六计');
  await say('逃跑');
  // This would choose 'wait' with full confidence, but its turn has been replaced by now.
  reply(Response.json({ success: true, data: { optionId: 'wait', confidence: 1 } }));
  await first;
  expect(answers()).toEqual([['run', '逃跑']]);
});

test('code in the player has no model asked but for the question on show, if that takes such answers, and a few times a minute', async () => {
  backend.mockImplementation(async () => Response.json({ success: true, data: {} }));
  // The token names 'ask' while no interaction is on show, so the request is turned down.
  await openSession('').say('三十六计');
  await openSession('silent').say('三十六计', 'silent');
  expect(backend).not.toHaveBeenCalled();
  const { say } = openSession();
  // All 50 go through one session, since the limit is kept per session. Ten reach the model, whose
  // empty replies name no option, and the other 40 go straight to the fallback. Every sentence is
  // answered either way.
  for (let n = 0; n < 50; n++) await say('三十六计');
  expect(backend).toHaveBeenCalledTimes(10);
  expect(answers()).toHaveLength(50);
});

test('a recording is answered when its owner stops it, and dropped when it is cancelled', async () => {
  const { act } = openSession();
  // Pages without a click make no sound, and so hear none here.
  await userEvent.click(document.body);
  await act('START_RECORD');
  // Waits for real level reports, which shows that sound is being recorded before the stop.
  await expect.poll(() => setVoiceAudioLevels.mock.calls.length).toBeGreaterThan(10);
  // A stop from another owner does nothing, and the recording goes on.
  await act('STOP_RECORD', 'somebody else');
  expect(backend).not.toHaveBeenCalled();

  // The upload uses up the first two replies and the model's judgement the third.
  answer({ uploadUrl: 'https://store/put', fileUrl: 'https://store/a' });
  answer({});
  answer({ optionId: 'run', confidence: 0.8, transcription: '快跑' });
  await act('STOP_RECORD');
  expect(answers()).toEqual([['run', '快跑']]);
  // The closing silence gets past the 50 ms limit and brings the meter back to zero.
  expect(setVoiceAudioLevels.mock.lastCall).toEqual([[0, 0, 0, 0, 0]]);

  await act('START_RECORD');
  await act('CANCEL_RECORD');
  // The cancel has removed the turn, so this stop finds nothing to answer and the count stays at
  // the three requests made before.
  await act('STOP_RECORD');
  expect(backend).toHaveBeenCalledTimes(3);
});
