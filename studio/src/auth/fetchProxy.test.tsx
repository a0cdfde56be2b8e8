/*
 * Checks the `fetch` that the desktop application installs, against a bridge that records what it
 * is asked. `install` puts the bridge in place first and then the proxy, because the proxy takes
 * the bridge once, when it is installed. A test's `stream` callback decides the head of a streamed
 * answer and sends body events through `tell`. The tests then read ordinary `Response` objects, as
 * page code would, and look at the recorded payloads, aborts and listeners.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequestPayload, ApiStreamEvent, ApiStreamHead } from '#studio/platform/desktopBridge.ts';
import { installDesktopFetchProxy, isVtsApiPath, shouldStreamApiRequest } from './fetchProxy.ts';

let ownFetch: typeof fetch;
// Not while this file loads: the stand-in of the file before may still be in place then.
beforeEach(() => void (ownFetch = globalThis.fetch));
// Each `install` replaces the global `fetch`, so it is put back for the next test.
afterEach(() => void (globalThis.fetch = ownFetch));

const head = { status: 200, statusText: 'OK', headers: { 'content-type': 'text/event-stream' } };

/** A main process that answers as it is told; `tell` sends events to the page. */
function install(
  stream: (id: string, tell: (event: Omit<ApiStreamEvent, 'requestId'>) => void) => Partial<ApiStreamHead>,
) {
  const asked: ApiRequestPayload[] = [];
  const aborted: string[] = [];
  // Holds the proxy's current subscriptions. An empty set after a stream shows that it has
  // unsubscribed.
  const listeners = new Set<(event: ApiStreamEvent) => void>();
  vi.stubGlobal('vantoroDesktop', {
    apiRequest: async (payload: ApiRequestPayload) => {
      asked.push(payload);
      // A 204 comes with an empty text here. `Response` refuses even that for a status without a
      // body, so the proxy has to pass null.
      return { ...head, status: payload.url.includes('empty') ? 204 : 200, bodyText: '' };
    },
    apiRequestStream: async (payload: ApiRequestPayload & { requestId: string }) => {
      asked.push(payload);
      // Adds the request's own id, since the proxy ignores events that carry another one.
      const tell = (event: Omit<ApiStreamEvent, 'requestId'>) => {
        for (const listener of listeners) listener({ requestId: payload.requestId, ...event } as ApiStreamEvent);
      };
      // Without a `bodyText` from `stream`, the proxy takes the body from events; with one, it
      // answers with that text and closes the stream.
      return { ...head, requestId: payload.requestId, ...stream(payload.requestId, tell) };
    },
    abortApiStream: async (id: string) => void aborted.push(id),
    onApiStreamEvent: (listener: (event: ApiStreamEvent) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  installDesktopFetchProxy();
  return { asked, aborted, listeners };
}

const chunk = (text: string) => ({ type: 'chunk', chunkBase64: btoa(text) }) as const;

test('only backend paths are taken, and of these only the agent’s chat streams', () => {
  // The origin plays no part: an address on another host is taken too if its path begins with
  // "/api/".
  const taken = [
    '/api/x',
    'https://elsewhere.example/api/auth/me',
    new URL('http://a.example/api/'),
    new Request('/api/x'),
  ];
  expect(taken.map(isVtsApiPath)).toEqual([true, true, true, true]);
  // The prefix needs its closing slash and has to start the path: "/apis/x" fails the first, and
  // in "image.png?/api/" it stands only in the query. A number is no address at all.
  expect(['/apis/x', 'data:,api', 'image.png?/api/', 7].map(isVtsApiPath)).toEqual([false, false, false, false]);
  const chat = '/api/creator/agent/chat';
  // Only a body that parses and says `stream: false` turns streaming off. A missing or unreadable
  // body leaves it on.
  const bodies = [undefined, 'no json', '{"stream":true}', '{"stream":false}'];
  expect(bodies.map((body) => shouldStreamApiRequest(chat, body))).toEqual([true, true, true, false]);
  expect(shouldStreamApiRequest('/api/agent/models')).toBe(false);
});

test('every kind of body reaches the main process', async () => {
  const { asked } = install(() => ({}));
  const form = new FormData();
  form.append('file', new File(['hi'], '雨.txt', { type: 'text/plain' }));
  form.append('name', '雨');
  // A view of the middle two of four bytes. "aGk=" is "hi" alone, so the zeros around it in the
  // shared buffer must not be sent.
  const view = new Uint8Array([0, 104, 105, 0]).subarray(1, 3);
  await fetch('/api/a?b=1', { method: 'PUT', headers: { 'X-Own': '1' }, body: 'text' });
  await fetch('/api/a', { method: 'POST', body: form });
  await fetch('/api/a', { method: 'POST', body: view });
  // Here the body sits in the `Request` and not in `init`. It is read as bytes, so even a text
  // arrives as base64.
  await fetch(new Request('/api/a', { method: 'POST', body: 'hi' }));
  expect((await fetch('/api/empty')).status).toBe(204);

  // Header names come out in lower case because they pass through `Headers`. Form parts keep their
  // order.
  expect(asked).toMatchObject([
    { url: '/api/a?b=1', method: 'PUT', headers: { 'x-own': '1' }, body: 'text' },
    {
      bodyFormData: [
        { kind: 'file', name: 'file', fileName: '雨.txt', type: 'text/plain', dataBase64: 'aGk=' },
        { kind: 'field', name: 'name', value: '雨' },
      ],
    },
    { bodyBase64: 'aGk=' },
    { bodyBase64: 'aGk=', method: 'POST' },
    { url: '/api/empty' },
  ]);
});

test('an outage is told in plain words; what the backend itself says is left alone', async () => {
  const told = async (message: string) => {
    // The proxy swaps the message only if status 504 comes with a value that starts with its
    // marker for failed requests. The second message has the same status but no marker, so it
    // passes unchanged.
    install(() => ({ status: 504, bodyText: JSON.stringify({ success: false, message }) }));
    return ((await (await fetch('/api/creator/agent/chat')).json()) as { message: string }).message;
  };
  expect(await told('网络请求失败: ECONNREFUSED：端口无人监听')).toBe('暂时连不上服务器，请稍后再试。');
  expect(await told('模型没有回应')).toBe('模型没有回应');
});

test('a stream keeps what came before its head and ends once', async () => {
  const { listeners } = install((_, tell) => {
    // Sent before the call returns its head. The proxy subscribes before it calls, and the stream
    // queues the chunk until someone reads; subscribing afterwards would lose "one ".
    tell(chunk('one '));
    setTimeout(() => {
      tell(chunk('two'));
      tell({ type: 'end' });
    });
    return {};
  });
  expect(await (await fetch('/api/agent/chat', { method: 'POST' })).text()).toBe('one two');
  expect(listeners.size).toBe(0);
});

test('refusals, failures and aborts of a stream', async () => {
  // A refusal has a whole text as its body, so status and JSON reach the caller as with a plain
  // request.
  install(() => ({ status: 402, bodyText: '{"code":"INSUFFICIENT_CREDITS"}' }));
  const refused = await fetch('/api/agent/chat');
  expect([refused.status, await refused.json()]).toEqual([402, { code: 'INSUFFICIENT_CREDITS' }]);

  install((_, tell) => {
    // The timer lets the head arrive first. `fetch` has then already resolved, so the error can
    // only appear when the body is read.
    setTimeout(() => tell({ type: 'error', message: '请求超时' } as never));
    return {};
  });
  const late = await fetch('/api/agent/chat');
  await expect(late.body?.getReader().read()).rejects.toThrow('请求超时');

  const { aborted, asked } = install(() => ({}));
  const abort = new AbortController();
  const response = await fetch('/api/agent/chat', { signal: abort.signal });
  // Aborting after the head does two things: it tells the main process to stop this request, and
  // it makes the reader fail.
  abort.abort();
  await expect(response.body?.getReader().read()).rejects.toThrow('aborted');
  expect(aborted).toHaveLength(1);
  // A signal that is already aborted rejects before the bridge is called, so `asked` stays at one.
  await expect(fetch('/api/agent/chat', { signal: abort.signal })).rejects.toThrow('aborted');
  expect(asked).toHaveLength(1);
});
