/** Requests that the main process makes to an asset service on a page's behalf. */
import type { AssetServiceAnswer, AssetServiceRequest } from '../bridge/records.ts';
import { connectionFailed } from './httpGet.ts';
import type { AssetServiceKeys } from './keys.ts';

/** The time limit of a request, and of any silence during a download. */
export const REQUEST_TIMEOUT_MS = 30_000;

/** Whether a path can be appended to the service's address and stays below it. */
export const isServicePath = (path: unknown): path is string =>
  typeof path === 'string' && path.startsWith('/') && !path.includes('..');

/** Runs tasks that can be stopped by their ids. A newer task with the same id stops the older one. */
export class InFlight {
  readonly #running = new Map<string, AbortController>();

  async run<T>(
    requestId: string,
    timeoutMs: number | null,
    work: (control: AbortController) => Promise<T>,
  ): Promise<T> {
    this.abort(requestId);
    const control = new AbortController();
    const timer = timeoutMs === null ? undefined : setTimeout(() => control.abort(timedOut()), timeoutMs);
    this.#running.set(requestId, control);
    try {
      return await work(control);
    } catch (error) {
      throw control.signal.aborted ? control.signal.reason : explain(error);
    } finally {
      clearTimeout(timer);
      if (this.#running.get(requestId) === control) this.#running.delete(requestId);
    }
  }

  abort(requestId: string): void {
    this.#running.get(requestId)?.abort(new Error('已取消'));
    this.#running.delete(requestId);
  }
}

export const timedOut = (): Error => new Error('素材服务响应超时，请稍后重试');

/** Replaces the errors of `fetch`, which explain little and may quote the secret from a header. */
const explain = (error: unknown): unknown => (error instanceof TypeError ? connectionFailed() : error);

let requestCount = 0;

/** Makes a unique id. With the time alone, a request would stop another one of the same millisecond. */
export const newRequestId = (kind: string): string => `${kind}-${Date.now().toString(36)}-${++requestCount}`;

export async function requestWithCanvasAssetKey(
  keys: AssetServiceKeys,
  inFlight: InFlight,
  { id = '', path, method = 'GET', body, requestId }: Partial<AssetServiceRequest>,
): Promise<AssetServiceAnswer> {
  return inFlight.run(requestId || newRequestId('req'), REQUEST_TIMEOUT_MS, async ({ signal }) => {
    const { baseUrl, secret } = await keys.resolveCanvasAssetKeyAuth(id);
    if (!isServicePath(path)) throw new Error('请求路径不合法');
    const hasBody = body !== undefined && body !== null;
    const response = await fetch(baseUrl + path, {
      method,
      signal,
      headers: { authorization: `Bearer ${secret}`, ...(hasBody && { 'content-type': 'application/json' }) },
      ...(hasBody && { body: JSON.stringify(body) }),
    });
    keys.markUsed(id).catch((error: unknown) => console.warn('[canvasAssetKeys] 使用时间未保存:', String(error)));
    return { status: response.status, bodyText: await response.text() };
  });
}
