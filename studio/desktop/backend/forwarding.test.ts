/*
 * Drives the API proxy, the stream forwarder and the task event bus against a development backend,
 * and checks both what reaches that backend and what comes back to the caller. Each request gets
 * its token from a function passed in, so a test chooses who is signed in; the backend keeps the
 * requests in `calls` for later comparison. Stream and task events arrive after the call that
 * starts them has returned, so those tests poll with `vi.waitFor` before they compare.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { DEV_TOKEN, type DevBackend, startDevBackend } from '../../../tools/dev-backend/server.ts';
import type { ApiStreamEvent } from '../bridge/records.ts';
import { buildAllowedApiOrigins, handleApiRequest, resolveApiAddress } from './apiProxy.ts';
import { ApiStreams } from './apiStream.ts';
import { TaskEventBus } from './taskEventBus.ts';

let backend: DevBackend;
// Vitest runs the returned function after the test, so recorded calls and prepared answers do not
// carry over to the next one.
beforeEach(async () => {
  backend = await startDevBackend();
  return () => backend.close();
});

const signedIn = () => Promise.resolve(DEV_TOKEN);
const signedOut = () => Promise.resolve('');

/** A page that keeps what it hears; `ended` waits for the event that closes the call. */
function listeningPage() {
  const events: ApiStreamEvent[] = [];
  const page = { isDestroyed: false, send: (_: string, event: ApiStreamEvent) => void events.push(event) };
  // With no event yet the type is undefined, the expectation fails and `waitFor` tries again. Only
  // the last event is looked at, so once a stream has ended this returns at once, even if another
  // has just begun.
  const ended = () => vi.waitFor(() => expect(['end', 'error']).toContain(events.at(-1)?.type));
  return { page, events, ended };
}

test('only the backend’s own origins are reached', () => {
  // The first address counts by its origin alone: its path `/base` does not keep `/api/x` from
  // passing below. The second is no URL and must not make the list fail.
  const allowed = buildAllowedApiOrigins('https://api.example.com/base', 'no address');
  const resolve = (url: unknown) => resolveApiAddress({ url }, allowed, 'api-request', 'http://127.0.0.1:3010').url;
  expect(resolve('/api/x?a=1')).toBe('http://127.0.0.1:3010/api/x?a=1');
  expect(resolve('api/x')).toBe('http://127.0.0.1:3010/api/x');
  expect(resolve('https://api.example.com/api/x')).toBe('https://api.example.com/api/x');
  expect(() => resolve('http://localhost:9003/api/x')).toThrow('Origin not allowed: http://localhost:9003');
  expect(() => resolve(7)).toThrow('api-request: payload.url required');
});

test('the desktop token takes the place of the page’s authorization; bodies arrive as they were given', async () => {
  backend.answer('POST /api/echo', () => ({ body: { success: true } }));
  const url = `${backend.url}/api/echo`;
  const headers = { authorization: 'Bearer stolen', accept: 'text/html' };
  await handleApiRequest({ url, headers, body: '{"a":1}' }, signedIn);
  // The name holds a quote and the file name a line break, which would both break the part's
  // header line. They are expected as `%22` and as a space.
  const file = { kind: 'file', name: 'f"ile', fileName: 'a\nb.txt', type: 'text/plain', dataBase64: 'aGk=' } as const;
  await handleApiRequest({ url, bodyFormData: [{ kind: 'field', name: 'n', value: '雨' }, file] }, signedIn);
  const refused = await handleApiRequest({ url, headers, body: '{}' }, signedOut);

  const [text, form, open] = backend.calls;
  expect(text).toMatchObject({ json: { a: 1 }, headers: { authorization: `Bearer ${DEV_TOKEN}` } });
  expect(text?.headers.accept).toBe('application/json');
  expect(form?.body.toString()).toContain(
    'name="f%22ile"; filename="a b.txt"\r\nContent-Type: text/plain\r\n\r\nhi\r\n',
  );
  expect(open?.headers.authorization).toBeUndefined();
  expect(refused.status).toBe(401);
});

test('a dead backend answers 504 and is logged once', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const ask = () => handleApiRequest({ url: 'http://127.0.0.1:1/api/x' }, signedIn);
  // The two requests run one after the other, and only the first answer is kept; the second is
  // there to show that it adds no further warning.
  const [answer] = [await ask(), await ask()];
  expect(answer).toMatchObject({ status: 504, statusText: 'Gateway Timeout' });
  expect(answer.bodyText).toContain('网络请求失败: ');
  expect(warn).toHaveBeenCalledOnce();
});

test('a stream comes in chunks; a refusal comes whole; a cancel ends it wherever it is', async () => {
  const streams = new ApiStreams();
  const url = `${backend.url}/api/creator/agent/chat`;
  const { page, events, ended } = listeningPage();
  const start = (requestId: string, token = signedIn) =>
    streams.handleApiStreamRequest({ url, requestId, method: 'POST' }, token, page);

  // The call resolves with the status while the body still follows as events, hence the separate
  // wait for the end.
  expect(await start('whole')).toMatchObject({ status: 200, requestId: 'whole' });
  await ended();
  // `join` turns each buffer into text by itself, so a character split between two chunks would be
  // garbled; the text looked for is plain ASCII.
  const text = events.map((event) => (event.type === 'chunk' ? Buffer.from(event.chunkBase64, 'base64') : ''));
  expect(text.join('')).toContain('event: done');
  expect(events.at(-1)).toEqual({ requestId: 'whole', type: 'end' });

  const heard = events.length;
  expect(await start('refused', signedOut)).toMatchObject({ status: 401, bodyText: expect.stringContaining('未登录') });
  // The cancel comes before its request has started and still counts: the later start with that id
  // answers 499.
  streams.abortApiStream('early');
  expect(await start('early')).toMatchObject({ status: 499 });
  streams.abortApiStream('whole');
  // Neither the refusal, the early cancel nor the cancel of a finished stream may send the page an
  // event.
  expect(events).toHaveLength(heard);

  await start('running');
  streams.abortApiStream('running');
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ requestId: 'running', type: 'error', message: '请求已取消' }));

  await expect(start('no token', () => Promise.reject(new Error('disk full')))).rejects.toThrow('disk full');
});

test('task events are told to every window, from where the last connection ended', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let token = '';
  const heard: unknown[] = [];
  let vtsUserId = 'first';
  const bus = new TaskEventBus(
    backend.url,
    {
      ensureValidToken: async () => token,
      getCurrentToken: () => ({ jwt: token, expiresAt: 0, vtsUserId, nickname: '' }),
    },
    (event) => heard.push(event),
  );
  // The bus reconnects by itself when its socket closes, so it has to be stopped or it would go on
  // trying after the test.
  onTestFinished(() => bus.stop());
  const push = (topic: string) => backend.pushTaskEvent({ topic, type: 'result', payload: null });

  bus.startTaskEventBus();
  push('before');
  token = DEV_TOKEN;
  bus.resumeTaskEventBusForAuth(true);
  await vi.waitFor(() => expect(heard).toMatchObject([{ seq: 1, topic: 'before' }]));

  bus.resumeTaskEventBusForAuth(false);
  push('signed out');
  // That nothing arrives cannot be polled for, so this gives a socket left open by mistake 50 ms
  // to deliver.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(heard).toHaveLength(1);
  bus.resumeTaskEventBusForAuth(true);
  await vi.waitFor(() => expect(heard).toHaveLength(2));
  expect(heard[1]).toMatchObject({ seq: 2, topic: 'signed out' });

  // Another account has a socket and a numbering of its own.
  vtsUserId = 'second';
  // The token is the same but the user id differs, so the bus replaces its socket and asks from 0
  // again. Both stored events come a second time, as entries 3 and 4 of `heard`.
  bus.resumeTaskEventBusForAuth(true);
  await vi.waitFor(() => expect(heard.slice(2)).toMatchObject([{ seq: 1 }, { seq: 2 }]));
});
