import type { ApiRequestPayload, ApiStreamEvent, ApiStreamHead } from '../bridge/records.ts';
import {
  collectResponseHeaders,
  failure,
  gatewayTimeout,
  prepareAuthorizedFetch,
  resolveRequestMethod,
  type TokenSource,
} from './apiProxy.ts';
import { messageOf } from '../unknownValues.ts';

/** The page that started a call, which alone gets its events. */
export interface StreamListener {
  readonly isDestroyed: boolean;
  send(channel: 'vts:api-stream-event', event: ApiStreamEvent): void;
}

type StreamPayload = ApiRequestPayload & { requestId: string };
interface RunningCall {
  abort: AbortController;
  reason?: 'user' | 'timeout';
}

const MAX_REMEMBERED_IDS = 256;

/** Forwards backend calls. A call returns the head; a streamed body follows as events, ended by "end" or "error". */
export class ApiStreams {
  readonly #running = new Map<string, RunningCall>();
  readonly #abortedBeforeStart = new Set<string>();
  /** The ids of finished calls. A late cancel is ignored for them, or it would stop a later call with that id. */
  readonly #finished = new Set<string>();

  async handleApiStreamRequest(
    payload: StreamPayload,
    token: TokenSource,
    page: StreamListener,
  ): Promise<ApiStreamHead> {
    const { requestId } = payload;
    const call: RunningCall = { abort: new AbortController() };
    let timer: NodeJS.Timeout | undefined;
    const release = () => {
      clearTimeout(timer);
      this.#running.delete(requestId);
      this.#markFinished(requestId);
    };
    const answer = (head: Omit<ApiStreamHead, 'requestId'>): ApiStreamHead => {
      release();
      return { ...head, requestId };
    };

    if (this.#abortedBeforeStart.has(requestId)) return answer(abortedStart('user'));
    this.#running.set(requestId, call);
    try {
      const { headers, body, timeoutMs } = prepareAuthorizedFetch(payload, await tokenOf(token), 'text/event-stream');
      timer = setTimeout(() => abort(call, 'timeout'), timeoutMs);
      if (call.reason) return answer(abortedStart(call.reason));

      const response = await fetch(payload.url, {
        method: resolveRequestMethod(payload.method, body),
        headers,
        body,
        redirect: 'manual',
        signal: call.abort.signal,
      });
      const { status, statusText } = response;
      const head = { status, statusText, headers: collectResponseHeaders(response) };
      const isStream = response.ok && response.headers.get('content-type')?.includes('text/event-stream');
      if (!isStream || !response.body) return answer({ ...head, bodyText: await response.text() });

      void pumpSseBody(response.body, page, requestId, call).finally(release);
      return { ...head, requestId };
    } catch (error) {
      if (error instanceof TokenFailure) {
        release();
        throw error.cause;
      }
      if (call.reason) return answer(abortedStart(call.reason));
      const message = messageOf(error);
      console.warn('[apiStreamProxy] 转发失败:', payload.url, message);
      return answer(gatewayTimeout(message));
    }
  }

  abortApiStream(requestId: unknown): void {
    if (typeof requestId !== 'string' || !requestId || this.#finished.has(requestId)) return;
    const call = this.#running.get(requestId);
    if (call) abort(call, 'user');
    else remember(this.#abortedBeforeStart, requestId);
  }

  #markFinished(requestId: string): void {
    this.#abortedBeforeStart.delete(requestId);
    remember(this.#finished, requestId);
  }
}

function remember(ids: Set<string>, requestId: string): void {
  const [oldest = ''] = ids.add(requestId);
  if (ids.size > MAX_REMEMBERED_IDS) ids.delete(oldest);
}

/** No token could be fetched. The page's call is then rejected, and not answered like a network failure. */
class TokenFailure extends Error {}

function tokenOf(token: TokenSource): Promise<string> {
  return token().catch((cause: unknown) => {
    throw new TokenFailure('no token', { cause });
  });
}

function abort(call: RunningCall, reason: 'user' | 'timeout'): void {
  call.reason ??= reason;
  call.abort.abort();
}

const abortedStart = (reason: 'user' | 'timeout') =>
  reason === 'timeout' ? gatewayTimeout('请求超时') : failure(499, 'Client Closed Request', '请求已取消');

/** Sends the body to the page part by part. After the window is closed, the next part ends the call. */
async function pumpSseBody(
  body: ReadableStream<Uint8Array>,
  page: StreamListener,
  requestId: string,
  call: RunningCall,
): Promise<void> {
  const send = (event: ApiStreamEvent) => {
    if (!page.isDestroyed) page.send('vts:api-stream-event', event);
  };
  try {
    for await (const bytes of body) {
      if (page.isDestroyed) abort(call, 'user');
      if (call.reason) break;
      if (bytes.length > 0) send({ requestId, type: 'chunk', chunkBase64: Buffer.from(bytes).toString('base64') });
    }
    send(call.reason ? { requestId, type: 'error', message: endMessage(call.reason) } : { requestId, type: 'end' });
  } catch (error) {
    const message = call.reason ? endMessage(call.reason) : messageOf(error);
    send({ requestId, type: 'error', message });
  }
}

const endMessage = (reason: 'user' | 'timeout') => (reason === 'timeout' ? '请求超时' : '请求已取消');
