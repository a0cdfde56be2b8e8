/*
 * Plays a work with a single question in a real `PlaySession`, with screen, sound and storage
 * faked, and checks which exit an answer takes or what trouble it leaves. `ask` jumps to the
 * question and sets up the `Answering`; `outcome` reads the result. The table sends typed answers,
 * some with an intent service behind a stubbed `fetch`. The last test uses a studio host instead,
 * whose replies it sends by hand.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { StudioVoiceAction } from '#core';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { prepareWork } from '../../host/work.ts';
import { FakeScreen, SILENCE } from '../../media/testMedia.ts';
import type { StudioVoiceMessage } from '../../play/listening.ts';
import { PlaySession, type SessionHost } from '../../play/playSession.ts';
import { Answering } from './answering.ts';
import { readVoiceSettings } from './settings.ts';

const WAYS = { knock: '敲门', run: '逃跑', key: '用钥匙开门' };
/**
 * `keys` starts at 0 and nothing here raises it, so the exit `key` stays closed.
 */
const needsKey = [{ variableName: 'keys', operator: '>=', value: 1 }];
const ways = Object.entries(WAYS);
const stage = {
  outputs: ways.map(([id, name]) => ({ id, name, requiredConditions: id === 'key' ? needsKey : [] })),
  entities: ways.map(([id, name]) => ({ id, name, type: 'button', triggerBinding: { mode: 'output', outputId: id } })),
};
/**
 * Each way's id names its output and also the scene it leads to, so the id of the node shown tells
 * which exit was taken.
 */
const snapshot = ingestPloqEntries(
  buildWork({
    variables: { importantInfo: [{ name: 'keys', displayName: '钥匙', initialValue: 0 }], props: [] },
    chapters: [
      buildChapter({
        scenes: ['start', ...Object.keys(WAYS)].map((id) => buildScene(id)),
        interactions: [buildInteraction('ask', { stage, timeoutSeconds: 5, options: [] })],
        connections: ways.map(([id]) => buildConnection('ask', `option-${id}`, id)),
      }),
    ],
  }),
);

function ask(config: Record<string, unknown>, host: Partial<SessionHost> = {}) {
  const session = new PlaySession(prepareWork(snapshot, 'standalone-web'), {
    screen: (events) => new FakeScreen(events),
    sounds: () => SILENCE,
    storage: { getItem: () => null, setItem: vi.fn(), removeItem: vi.fn() },
    onEvent: vi.fn(),
    ...host,
  });
  // Must come before any `send`, which is ignored unless the runner waits for an interaction.
  session.moves.jump('ask');
  const optionIntents = { run: { keywords: ['快走'] } };
  const answering = new Answering(session, () => readVoiceSettings({ optionIntents, ...config }));
  // Trouble comes first, since after a failed answer the view is still at `ask`.
  return { session, answering, outcome: () => answering.state.trouble ?? session.runner.view?.node.id };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const FALLBACK = { fallbackOptionId: 'knock' };
const verdict = (optionId: string, confidence: number) => ({ data: { optionId, confidence } });

// Each row gives the text, the settings, the service's reply and the outcome. Without a reply
// there is no service at all.
test.each([
  ['a keyword needs no service', '我们快走吧', {}, undefined, 'run'],
  ['a closed exit is no candidate', '用钥匙开门', {}, undefined, 'unclear'],
  ['what matches nothing takes the fallback', '唱歌', FALLBACK, undefined, 'knock'],
  ['the service decides what the rules cannot', '溜了', FALLBACK, verdict('run', 0.9), 'run'],
  ['a doubtful service does not', '溜了', FALLBACK, verdict('run', 0.2), 'knock'],
  ['nor one that names a closed exit', '溜了', FALLBACK, verdict('key', 1), 'knock'],
  [
    'an empty wallet leaves the choice open',
    '溜了',
    FALLBACK,
    { success: false, code: 'INSUFFICIENT_CREDITS' },
    'credits',
  ],
])('%s', async (_, text, config, reply, expected) => {
  vi.stubGlobal('fetch', async () => Response.json(reply));
  const { session, answering, outcome } = ask(config, { intentService: reply && { apiBase: '', projectKey: 'k' } });
  answering.send(text);
  // The verdict may come only after a request, so the outcome is polled.
  await expect.poll(outcome).toBe(expected);
  // The hold has to end after trouble as well as after a taken exit.
  expect(session.runner.isCountdownHeld).toBe(false);
});

test('the studio is waited for while the countdown stands, but not for ever, and not by a later run of the node', () => {
  vi.useFakeTimers();
  const sent: StudioVoiceAction[] = [];
  let tell: (message: StudioVoiceMessage) => void;
  const { session, answering, outcome } = ask(
    {},
    { studioVoice: { send: (action) => sent.push(action), listen: (listener) => ((tell = listener), vi.fn()) } },
  );
  // Sends back the token of the action it answers, which ties the reply to one attempt.
  const answer = ({ token }: StudioVoiceAction, optionId = 'run') =>
    tell({ type: 'RESOLVE_VOICE_INTENT', optionId, text: '', token });

  answering.send('一');
  // Ten seconds would use up the five of the countdown, but it is held while the answer is judged
  // and still reads 5 below.
  session.runner.tick(10);
  vi.advanceTimersByTime(60_000);
  expect([outcome(), session.runner.countdown, sent[1]]).toMatchObject(['timeout', 5, { type: 'CANCEL_RECORD' }]);
  answering.send('二');
  // This token belongs to the attempt that timed out, so the reply must not settle the second one.
  answer(sent[0]!);
  session.moves.jump('ask');
  // After the jump the node is the same but its execution id isn't, so the verdict is dropped
  // without trouble.
  answer(sent.at(-1)!);
  expect(outcome()).toBe('ask');
  answering.send('三');
  answer(sent.at(-1)!, '');
  expect(outcome()).toBe('unclear');
  // A new answer clears the earlier trouble, so the question can still be answered after a
  // failure.
  answering.send('四');
  answer(sent.at(-1)!);
  expect(outcome()).toBe('run');
});
