/** An account can be signed in on one device only. A sign-in elsewhere ends the session; the next response says so. */
export const SESSION_REPLACED_EVENT = 'vts:session-replaced';
export const SESSION_REPLACED_REASON = '账号已在其他设备登录，当前设备已下线，请重新登录';

let isWatching = false;

/** Wraps `fetch` to notice a replaced session. Install it after the desktop proxy, to see the backend's answers. */
export function installSessionReplacedWatcher(): void {
  if (isWatching || typeof globalThis.fetch !== 'function') return;
  isWatching = true;
  const fetchAnswer = globalThis.fetch;
  globalThis.fetch = async (...request) => {
    const response = await fetchAnswer(...request);
    if (response.status === 401) void notifyIfSessionReplaced(response.clone());
    return response;
  };
}

async function notifyIfSessionReplaced(response: Response): Promise<void> {
  const answer = (await response.json().catch(() => null)) as { code?: unknown } | null;
  if (answer?.code === 'SESSION_REPLACED') window.dispatchEvent(new CustomEvent(SESSION_REPLACED_EVENT));
}
