/*
 * Follows layer tasks from submission to the stored files and their claim, against a stubbed
 * project. `answers` maps part of an address to its reply: a number stands for an HTTP status, an
 * object for the body, and a function can change its reply between requests. A wait may end
 * through polling or through a pushed event. Tests of long waits fake the clock and move it by
 * hand.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { stubProject } from '../testProject.ts';
import { LAYER_DECOMPOSE_MODEL_KEY, pollDecompose, submitDecompose } from './decompose.ts';
import { deliverLayers } from './delivery.ts';
import { recoverPendingTasks } from './recovery.ts';
import { fetchResult } from './taskClient.ts';

afterEach(() => vi.useRealTimers());

/**
 * Turns a rejection into its message, so that one expectation fits results and failures alike, and
 * a promise nobody awaits raises no unhandled rejection.
 */
const outcomeOf = (wait: Promise<unknown>) => wait.catch((error: Error) => error.message);

test.each<[string, (object | number)[], unknown]>([
  [
    'a lost connection and a restart are waited out',
    [504, 503, {}, { status: 'SUCCESS', layerImages: ['a', ''] }],
    { layerImages: ['a'], boxes: new Map() },
  ],
  ['a refusal ends the wait', [500], '查询图层拆分任务失败'],
  ['the backend says why', [{ status: 'FAILURE', error: '余额不足' }], '余额不足'],
  ['no layers are no result', [{ status: 'SUCCESS', layerImages: [] }], '图层拆分完成但未返回任何图层'],
  ['the deadline', [], '图层拆分等待超时，任务 t 可能仍在运行，请稍后重试'],
])('polling: %s', async (_, statuses, outcome) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const { answers, listeners } = stubProject();
  // Once the list is used up, the reply stays 504. The deadline case starts with an empty list, so
  // it sees nothing but lost connections until the wait gives up.
  answers['?taskId=t'] = () => statuses.shift() ?? 504;
  const ended = vi.fn();
  void outcomeOf(pollDecompose('t')).then(ended);
  // Moves the clock until the wait settles, so the cases depend on neither the polling interval
  // nor the length of the deadline.
  while (ended.mock.calls.length === 0) await vi.advanceTimersByTimeAsync(30_000);
  expect(ended).toHaveBeenCalledWith(outcome);
  // However the wait ended, it must have removed its listener from the bus.
  expect(listeners.size).toBe(0);
});

test('a task that ended while the computer slept brings its result, though the network comes back later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const statuses = [{ status: 'RUNNING' }, 504, { status: 'SUCCESS', layerImages: ['a'] }];
  stubProject().answers['?taskId=t'] = () => statuses.shift()!;
  const ended = vi.fn();
  void outcomeOf(pollDecompose('t')).then(ended);
  await vi.advanceTimersByTimeAsync(1000);
  // Moves the date by 8 hours without running the timers due in between, as sleep does. A wait
  // that gave up by the date alone at the following 504 would lose a finished result.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  while (ended.mock.calls.length === 0) await vi.advanceTimersByTimeAsync(30_000);
  expect(ended).toHaveBeenCalledWith(expect.objectContaining({ layerImages: ['a'] }));
});

test('a task that the account can not pay for says so, and has the top-up offered', async () => {
  const { answers } = stubProject();
  const offer = vi.fn();
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  page.addEventListener('vts:credits-locked', offer);
  answers['-decomposition'] = {
    success: false,
    code: 'INSUFFICIENT_CREDITS',
    message: '积分不足',
    requiredCredits: 12,
  };
  const request = { image: 'https://cdn/poster.png', sourceName: 'poster.png' };
  expect(await outcomeOf(submitDecompose(request))).toBe('积分不足');
  expect(offer.mock.calls[0]?.[0].detail).toEqual({ estimatedRequiredCredits: 12 });
  // A bare 500 carries no message of its own, so the general text appears.
  answers['-decomposition'] = 500;
  expect(await outcomeOf(submitDecompose(request))).toBe('图层拆分任务提交失败');
});

test('the files of a finished task are waited for while their server restarts', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  // 503 and 502 are retried. 404 is final, and is handed back as a response instead of being
  // thrown.
  const statuses = [503, 502, 404];
  stubProject().answers['/0'] = () => statuses.shift()!;
  const response = fetchResult('https://cdn/0');
  await vi.advanceTimersByTimeAsync(30_000);
  expect((await response).status).toBe(404);
});

test('the bus ends a wait at once, with the first event of its task that holds layers', async () => {
  const { answers, push } = stubProject();
  // Polling never reports an end here, so only the bus can finish the wait. Neither another task's
  // error nor a result with an empty list may do so.
  answers['?taskId=t'] = { status: 'RUNNING' };
  const wait = pollDecompose('t');
  push({ topic: 'task:other', type: 'error', payload: {} });
  push({ topic: 'task:t', type: 'result', payload: { layerImages: [] } });
  push({ topic: 'task:t', type: 'result', payload: { layerImages: ['a'] } });
  expect((await wait).layerImages).toEqual(['a']);
});

test('paid layers are stored once, and the receipt waits for the last of them', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { answers, namesIn } = stubProject();
  const layerImages = ['https://cdn/0', 'https://cdn/1', 'https://cdn/2'];
  const task = { modelKey: LAYER_DECOMPOSE_MODEL_KEY, status: 'succeeded', sourceName: '海报.png', layerImages };
  const claim = vi.fn(() => ({ success: true }));
  const items = [
    { ...task, taskId: 'unclaimed' },
    { ...task, taskId: 'claimed', assetPaths: ['a'] },
    { ...task, taskId: 'running', status: 'processing' },
    { ...task, taskId: 'too-old', expiresAt: 1 },
  ];
  // The third layer, `/2`, has no answer yet. The unclaimed task therefore counts as failed and
  // must not be claimed, else its missing layer could no longer be recovered.
  Object.assign(answers, {
    '/pending': { success: true, items },
    '/claim': claim,
    '/0': new Blob(['0']),
    '/1': new Blob(['1']),
  });
  const folder = 'assets/images/edited/海报-分层';

  expect(await recoverPendingTasks('/film')).toMatchObject({ recovered: 0, failed: 1, expired: 1 });
  expect(claim).not.toHaveBeenCalled();

  answers['/2'] = new Blob(['2']);
  const order = { taskId: 'unclaimed', layerImages, projectRoot: '/film', sourceName: '海报.png', nameOf: String };
  // A delivery and two recoveries compete for the same task. They must end in one set of files and
  // one claim, with nothing stored in the other project.
  const [delivery] = await Promise.all([
    deliverLayers(order),
    recoverPendingTasks('/film'),
    recoverPendingTasks('/next'),
  ]);
  await delivery.isClaimed;
  // `/pending` still lists the task without `assetPaths`, so the recovery itself has to know that
  // it was delivered.
  expect(await recoverPendingTasks('/next')).toMatchObject({ recovered: 0, failed: 0, expired: 0 });
  expect([namesIn(`/film/${folder}`), namesIn('/next')]).toEqual([['海报-1.png', '海报-2.png', '海报.png'], []]);
  // The claim lists the paths in layer order, with the unnumbered first layer in front, unlike the
  // folder listing above.
  const assetPaths = ['', '-1', '-2'].map((number) => `${folder}/海报${number}.png`);
  expect(claim.mock.calls).toEqual([[{ taskId: 'unclaimed', assetPaths }]]);
});
