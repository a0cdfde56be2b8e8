/*
 * Checks sentence expansion, typed hints, remote matching and audio upload without a network. The
 * global `fetch` is replaced by one mock, and a test queues the responses that the code under test
 * will consume, in the order of its requests. After a call, a test compares the returned result
 * and, through `sent`, the JSON body of the latest request. The mock is shared by the tests, so it
 * is emptied before each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { matchIntentRemotely } from './remoteMatching.ts';
import { uploadAudioBlobToOss } from './audioUpload.ts';
import { expandUtterances, mergeExpansions } from './expansion.ts';
import { parseSentences } from './typedHints.ts';

const backend = vi.fn<typeof fetch>();
/**
 * Each queued response serves one request, since a `Response` body can be read only once.
 */
const answer = (body: unknown, status = 200) => backend.mockResolvedValueOnce(Response.json(body, { status }));
const sent = () => JSON.parse(backend.mock.lastCall?.[1]?.body as string) as unknown;

beforeEach(() => {
  // Also drops responses that an earlier test left unused, and the call records that
  // `not.toHaveBeenCalled` relies on.
  backend.mockReset();
  vi.stubGlobal('fetch', backend);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * The second option has neither text nor hints, so it exercises the defaults: an empty text and no
 * seeds.
 */
const options = [{ id: 'a', text: '绕过去' }, { id: 'b' }];
const hints = { a: { keywords: ['绕'], utterances: ['绕过去！'] } };

test('new sentences join the author’s own, without those that say the same', async () => {
  answer({ success: true, data: { expansions: { a: ['绕过去', '绕 过去', '走正门'], b: ['等等'] } } });
  const { expansions } = await expandUtterances({ options, hints });
  expect(sent()).toEqual({
    prompt: '',
    perOption: 20,
    options: [
      { id: 'a', text: '绕过去', seeds: ['绕过去！'] },
      { id: 'b', text: '', seeds: [] },
    ],
  });
  // Both spellings of 绕过去 normalize to the author's 绕过去！ and are dropped. Keywords survive the
  // merge, and `b` gains an entry although it had no hints.
  expect(mergeExpansions(hints, expansions)).toEqual({
    a: { keywords: ['绕'], utterances: ['绕过去！', '走正门'] },
    b: { utterances: ['等等'] },
  });
});

// The first line is among the present sentences, so its comma stays. The second matches none of
// them as a whole and is split into two.
test('editing one sentence leaves the generated ones whole', () => {
  expect(parseSentences('好，走吧\n绕过去，躲起来\n\n', ['好，走吧', '绕过去'])).toEqual([
    '好，走吧',
    '绕过去',
    '躲起来',
  ]);
});

test('every failure is a result, and a lack of credits is told to the page', async () => {
  const events = new EventTarget();
  vi.stubGlobal('window', events);
  const estimates: unknown[] = [];
  events.addEventListener('vts:credits-locked', (event) => estimates.push((event as CustomEvent<unknown>).detail));
  const expand = () => expandUtterances({ options, hints });

  answer({ success: false, code: 'INSUFFICIENT_CREDITS', requiredCredits: 12, message: '积分不足' }, 402);
  expect(await expand()).toEqual({ expansions: {}, failure: 'credits', message: '积分不足' });
  // The status is 200 here, so the failure has to come from the body. A `requiredCredits` that is
  // a string gives no estimate.
  answer({ success: false, code: 'INSUFFICIENT_CREDITS', requiredCredits: '12' });
  expect(await matchIntentRemotely({ input: '绕', candidates: options })).toMatchObject({ failure: 'credits' });
  expect(estimates).toEqual([{ estimatedRequiredCredits: 12 }, { estimatedRequiredCredits: undefined }]);

  answer({ success: false, code: 'EXPAND_TIMEOUT' });
  expect((await expand()).failure).toBe('timeout');
  // A body that isn't JSON counts as a server failure even with status 200, while a rejected
  // `fetch` counts as a network failure.
  backend.mockResolvedValueOnce(new Response('<html>', { status: 200 }));
  expect((await expand()).failure).toBe('server');
  backend.mockRejectedValueOnce(new TypeError('offline'));
  expect((await expand()).failure).toBe('network');
});

test('a model may only choose among the options', async () => {
  // The 41-character string and the array are left out of the request. Of the fourteen numbers `a`
  // to `n`, the first twelve are sent, so the two left out use up no places.
  const variables = {
    long: 'x'.repeat(41),
    list: [],
    ...Object.fromEntries(Array.from('abcdefghijklmn', (key) => [key, 1])),
  };
  answer({ success: true, data: { optionId: 'a', confidence: '0.82', reason: '像' } });
  const ask = () => matchIntentRemotely({ input: '绕', candidates: options, hints, variables });
  expect(await ask()).toMatchObject({ optionId: 'a', confidence: 0.82, reason: '像' });
  expect(sent()).toEqual({
    input: '绕',
    prompt: '',
    variables: Object.fromEntries(Array.from('abcdefghijkl', (key) => [key, 1])),
    candidates: [
      { id: 'a', text: '绕过去', ...hints.a },
      { id: 'b', text: '' },
    ],
  });
  // `c` is not a candidate, so the choice becomes null with confidence 0, and only the reason is
  // kept.
  answer({ success: true, data: { optionId: 'c', confidence: 0.9, reason: '像' } });
  expect(await ask()).toMatchObject({ optionId: null, confidence: 0, reason: '像' });
});

test('a recording is stored under its own type, and nothing is sent for an empty one', async () => {
  expect(await uploadAudioBlobToOss(new Blob())).toEqual({ success: false, error: '音频数据为空' });
  expect(backend).not.toHaveBeenCalled();

  const file = { uploadUrl: 'https://store/put', fileUrl: 'https://store/a', objectKey: 'a' };
  // An upload makes two requests: the first gets the upload address, the second puts the recording
  // there.
  answer({ success: true, data: file });
  answer({});
  const recording = new Blob(['sound'], { type: 'audio/mp4' });
  expect(await uploadAudioBlobToOss(recording)).toEqual({
    success: true,
    ...file,
    mimeType: 'audio/mp4',
    format: 'm4a',
  });
  expect(backend.mock.lastCall).toEqual([
    'https://store/put',
    { method: 'PUT', headers: { 'Content-Type': 'audio/mp4' }, body: recording },
  ]);
  // An empty message counts as none, so the error text is built from the status.
  answer({ success: false, message: '' }, 500);
  expect(await uploadAudioBlobToOss(recording)).toEqual({ success: false, error: '获取直传签名失败 (500)' });
});
