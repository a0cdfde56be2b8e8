import type { ApiFormPart, ApiRequestPayload, ApiStreamEvent, VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { blobToBase64, decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { isOutage, outageText } from './outage.ts';

/** The prefix of backend addresses in page code. A path that begins with "/api/" follows. */
export const API_BASE = '';

type Fetch = typeof fetch;

/** The browser's own `fetch`, kept because the global one is replaced below. */
const nativeFetch: Fetch = globalThis.fetch
  ? globalThis.fetch.bind(globalThis)
  : () => Promise.reject(new Error('fetch not available in current environment'));

/** Replaces `fetch` in the desktop application: backend calls go through the main process, which holds the token. */
export function installDesktopFetchProxy(): void {
  const bridge = globalThis.vantoroDesktop;
  if (!bridge) return;
  globalThis.fetch = async (input, init) => {
    if (!isVtsApiPath(input)) return nativeFetch(input, init);
    const payload = await buildApiRequestPayload(input, init);
    if (shouldStreamApiRequest(payload.url, payload.body)) {
      const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined);
      return desktopStreamFetch(bridge, payload, signal);
    }
    const { bodyText, ...head } = await bridge.apiRequest(payload);
    return toResponse(bodyText, head);
  };
}

/** Whether an address belongs to the backend: its path begins with "/api/", whatever the origin. */
export function isVtsApiPath(input: unknown): boolean {
  if (!(typeof input === 'string' || input instanceof URL || input instanceof Request)) return false;
  return extractApiPath(input).startsWith('/api/');
}

function extractApiPath(input: RequestInfo | URL): string {
  const address = input instanceof Request ? input.url : String(input);
  if (address.startsWith('/api/') || !URL.canParse(address, location.origin)) return address;
  const { pathname, search, hash } = new URL(address, location.origin);
  return `${pathname}${search}${hash}`;
}

async function buildApiRequestPayload(input: RequestInfo | URL, init: RequestInit = {}): Promise<ApiRequestPayload> {
  const request = input instanceof Request ? input : undefined;
  const headers = new Headers(request?.headers);
  new Headers(init.headers).forEach((value, name) => headers.set(name, value));
  return {
    url: extractApiPath(input),
    method: init.method ?? request?.method,
    headers: Object.fromEntries(headers),
    ...(init.body ? await readBody(init.body) : await readRequestBody(request)),
  };
}

type PayloadBody = Pick<ApiRequestPayload, 'body' | 'bodyBase64' | 'bodyFormData'>;

async function readBody(body: BodyInit): Promise<PayloadBody> {
  if (typeof body === 'string') return { body };
  if (body instanceof URLSearchParams) return { body: body.toString() };
  if (body instanceof FormData) return { bodyFormData: await Promise.all(Array.from(body, toFormPart)) };
  if (body instanceof Blob) return { bodyBase64: await blobToBase64(body) };
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body))
    return { bodyBase64: await blobToBase64(new Blob([body])) };
  return {};
}

async function readRequestBody(request: Request | undefined): Promise<PayloadBody> {
  if (!request || request.method === 'GET' || request.method === 'HEAD') return {};
  const bytes = await request.clone().blob();
  return bytes.size > 0 ? { bodyBase64: await blobToBase64(bytes) } : {};
}

async function toFormPart([name, value]: [string, FormDataEntryValue]): Promise<ApiFormPart> {
  if (typeof value === 'string') return { kind: 'field', name, value };
  return { kind: 'file', name, fileName: value.name, type: value.type, dataBase64: await blobToBase64(value) };
}

/** Whether the answer is streamed. Only the agent's chat is, unless its body has `stream: false`. */
export function shouldStreamApiRequest(address: string, body?: string): boolean {
  if (!address.includes('/agent/chat')) return false;
  return (parseJson(body) as { stream?: unknown } | null | undefined)?.stream !== false;
}

/** Makes a streamed request. The call returns status and headers; events bring the body, and may arrive earlier. */
async function desktopStreamFetch(
  bridge: VantoroDesktop,
  payload: ApiRequestPayload,
  signal?: AbortSignal | null,
): Promise<Response> {
  const requestId = crypto.randomUUID();
  const cancel = () => void bridge.abortApiStream(requestId).catch(() => undefined);
  let controller: ReadableStreamDefaultController<Uint8Array>;
  const body = new ReadableStream<Uint8Array>({
    start: (own) => void (controller = own),
    // Called when the reader stops early. Chunks that still arrive are dropped.
    cancel() {
      stopListening();
      cancel();
    },
  });
  let failure: Error | undefined;
  let isClosed = false;

  const stopListening = () => {
    isClosed = true;
    unsubscribe();
    signal?.removeEventListener('abort', onAbort);
  };
  const close = (error?: Error) => {
    if (isClosed) return;
    stopListening();
    failure = error;
    if (error) controller.error(error);
    else controller.close();
  };
  const onAbort = () => {
    cancel();
    close(abortError());
  };
  const unsubscribe = bridge.onApiStreamEvent((event: ApiStreamEvent) => {
    if (event.requestId !== requestId || isClosed) return;
    if (event.type === 'chunk') controller.enqueue(decodeBase64ToBytes(event.chunkBase64));
    else if (event.type === 'end') close();
    else close(streamError(event.message, signal));
  });

  if (signal?.aborted) {
    close(abortError());
    throw abortError();
  }
  signal?.addEventListener('abort', onAbort, { once: true });
  try {
    const { bodyText, ...head } = await bridge.apiRequestStream({ ...payload, requestId });
    if (signal?.aborted || head.status === 499) throw abortError();
    if (failure) throw failure;
    if (bodyText === undefined) return toResponse(body, head);
    close();
    return toResponse(bodyText, head);
  } catch (error) {
    close();
    throw error;
  }
}

const abortError = () => new DOMException('The operation was aborted.', 'AbortError');

function streamError(message: string, signal?: AbortSignal | null): Error {
  return signal?.aborted || message === '请求已取消' ? abortError() : new Error(message || '流式请求失败');
}

interface Head {
  status: number;
  statusText: string;
  headers: Record<string, string>;
}

/** Status codes without a body. `Response` throws if it gets even an empty text with one of them. */
const BODILESS = new Set([101, 204, 205, 304]);

function toResponse(body: BodyInit, { status, statusText, headers }: Head): Response {
  // If the backend didn't answer, the main process's message names ports and error codes. Users get a plain text.
  const isUnanswered = isOutage({ status }) && typeof body === 'string' && body.includes('"网络请求失败: ');
  const told = isUnanswered ? JSON.stringify({ success: false, message: outageText() }) : body;
  return new Response(BODILESS.has(status) ? null : told, { status, statusText, headers });
}
