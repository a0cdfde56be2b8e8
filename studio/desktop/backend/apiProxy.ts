import type { ApiFormPart, ApiProxyResponse, ApiRequestPayload } from '../bridge/records.ts';
import { clearOutage, describeNetworkFailure, logOutageOnce, VTS_API_BASE } from './reachability.ts';

/** Gives the signed-in user's bearer token, or an empty text. */
export type TokenSource = () => Promise<string>;

const AGENT_TIMEOUT_MS = 180_000;
const VIDEO_ANALYSIS_TIMEOUT_MS = 300_000;
const TIMEOUT_MS = 30_000;

/** The origins that pages may send backend calls to. A base that is no valid address is left out. */
export function buildAllowedApiOrigins(...bases: string[]): ReadonlySet<string> {
  const origins = ['http://localhost:3010', 'http://127.0.0.1:3010', 'http://127.0.0.1:9003'];
  return new Set([...origins, ...bases.filter((base) => URL.canParse(base)).map((base) => new URL(base).origin)]);
}

/** Turns a page's path into the full address. Fails for origins that aren't allowed. */
export function resolveApiAddress(
  payload: unknown,
  allowed: ReadonlySet<string>,
  channel: 'api-request' | 'api-stream' = 'api-request',
  base = VTS_API_BASE,
): ApiRequestPayload {
  const { url } = (payload ?? {}) as Partial<ApiRequestPayload>;
  if (typeof url !== 'string') throw new Error(`${channel}: payload.url required`);
  const address = /^https?:\/\//.test(url) ? url : `${base}${url.startsWith('/') ? '' : '/'}${url}`;
  if (!URL.canParse(address)) throw new Error(`${channel}: invalid url: ${address}`);
  const { origin } = new URL(address);
  if (!allowed.has(origin)) throw new Error(`Origin not allowed: ${origin}`);
  return { ...(payload as ApiRequestPayload), url: address };
}

/** Forwards a page's call to the backend. A network failure becomes a 504 response with a message for the user. */
export async function handleApiRequest(payload: ApiRequestPayload, token: TokenSource): Promise<ApiProxyResponse> {
  const { headers, body, timeoutMs } = prepareAuthorizedFetch(payload, await token(), 'application/json');
  try {
    const answer = await fetch(payload.url, {
      method: resolveRequestMethod(payload.method, body),
      headers,
      body,
      redirect: 'manual',
      signal: AbortSignal.timeout(timeoutMs),
    });
    const bodyText = await answer.text();
    clearOutage(outageKey(payload.url));
    const { status, statusText } = answer;
    return { status, statusText, headers: collectResponseHeaders(answer), bodyText };
  } catch (error) {
    const cause = describeNetworkFailure(error);
    logOutageOnce(outageKey(payload.url), () => console.warn('[apiProxy] 转发请求失败:', payload.url, cause));
    return gatewayTimeout(cause);
  }
}

export function gatewayTimeout(message: string): ApiProxyResponse {
  return failure(504, 'Gateway Timeout', `网络请求失败: ${message}`);
}

export function failure(status: number, statusText: string, message: string): ApiProxyResponse {
  const headers = { 'content-type': 'application/json' };
  return { status, statusText, headers, bodyText: JSON.stringify({ success: false, message }) };
}

/** Builds the headers and body of a request. The desktop token replaces the page's own authorization. */
export function prepareAuthorizedFetch(payload: ApiRequestPayload, token: string, accept: string) {
  const own = Object.entries(payload.headers ?? {}).filter(([name]) => !/^(authorization|accept)$/i.test(name));
  const headers: Record<string, string> = { ...Object.fromEntries(own), Accept: accept };
  if (token) headers.Authorization = `Bearer ${token}`;
  return { headers, body: buildRequestBody(payload, headers), timeoutMs: timeoutFor(payload.url) };
}

export const isSignOut = ({ url, method }: ApiRequestPayload): boolean =>
  method === 'POST' && new URL(url).pathname === '/api/auth/logout';

const isAgentApiUrl = (address: string): boolean => address.includes('/agent/');

function timeoutFor(address: string): number {
  if (address.includes('/analyze-video')) return VIDEO_ANALYSIS_TIMEOUT_MS;
  return isAgentApiUrl(address) ? AGENT_TIMEOUT_MS : TIMEOUT_MS;
}

/** Builds the body from the first body field that is set. Texts and forms also get a content type in `headers`. */
function buildRequestBody(
  payload: ApiRequestPayload,
  headers: Record<string, string>,
): string | Uint8Array<ArrayBuffer> | undefined {
  if (payload.body) {
    const hasType = Object.keys(headers).some((name) => name.toLowerCase() === 'content-type');
    if (!hasType) headers['Content-Type'] = 'application/json;charset=utf-8';
    return payload.body;
  }
  if (payload.bodyBase64) return new Uint8Array(Buffer.from(payload.bodyBase64, 'base64'));
  if (!payload.bodyFormData?.length) return undefined;
  const boundary = `vantoro-studio-${Date.now()}-${Math.random().toString(16).slice(2)}`;
  for (const name of Object.keys(headers)) if (name.toLowerCase() === 'content-type') delete headers[name];
  headers['Content-Type'] = `multipart/form-data; boundary=${boundary}`;
  return buildMultipartBody(payload.bodyFormData, boundary);
}

function buildMultipartBody(parts: ApiFormPart[], boundary: string): Uint8Array<ArrayBuffer> {
  const chunks = parts.flatMap((part) => {
    const name = `--${boundary}\r\nContent-Disposition: form-data; name="${escapeMultipartValue(part.name)}"`;
    if (part.kind === 'field') return [Buffer.from(`${name}\r\n\r\n${part.value}\r\n`)];
    const file = `; filename="${escapeMultipartValue(part.fileName)}"\r\nContent-Type: ${escapeMultipartValue(part.type)}\r\n\r\n`;
    return [Buffer.from(name + file), Buffer.from(part.dataBase64, 'base64'), Buffer.from('\r\n')];
  });
  return new Uint8Array(Buffer.concat([...chunks, Buffer.from(`--${boundary}--\r\n`)]));
}

function escapeMultipartValue(text: string): string {
  return text.replace(/[\r\n]/g, ' ').replaceAll('"', '%22');
}

export function resolveRequestMethod(method: string | undefined, body: unknown): string {
  return method || (body === undefined ? 'GET' : 'POST');
}

export function collectResponseHeaders(answer: Response): Record<string, string> {
  return Object.fromEntries(answer.headers);
}

function outageKey(address: string): string {
  return `apiProxy:${URL.canParse(address) ? new URL(address).origin : address}`;
}
