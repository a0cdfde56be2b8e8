/** Reports errors of the layer separation to the backend, and repeated errors less and less often. */
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { trimLru } from '#studio/platform/lru.ts';

const INITIAL_INTERVAL = 60_000;
/**
 * The interval doubles with each report sent: 1, 2, 4, 8 and 16 minutes, then 30 instead of 32.
 */
const MAX_INTERVAL = 30 * 60_000;
const CACHE_LIMIT = 500;
const EVICTED = 100;

/**
 * Matching messages are dropped before the cache is touched, so they are neither sent nor counted.
 */
const NOISE =
  /signal is aborted|aborted without reason|The user aborted a request|(?:operation|Request) was aborted|AbortError|未能提取出有效的剧本圣经实体|未能拆分出有效分镜/i;
const BROWSER_EXTENSION = /(?:chrome|moz|safari)-extension:\/\//i;

/**
 * One entry for each source and message, with `suppressed` counting the repeats since the last
 * report.
 */
const dedupCache = new Map<string, { sentAt: number; interval: number; suppressed: number }>();

export function reportClientErrorFromCatch(error: unknown, source: string): void {
  // Anything can be thrown, so a value that is not an Error is turned into text and has no stack.
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
  if (NOISE.test(message) || BROWSER_EXTENSION.test(`${message} ${stack}`)) return;

  // Messages that differ only after their first 200 characters share one entry.
  const key = `${source}::${message.slice(0, 200)}`;
  const last = dedupCache.get(key);
  if (last && Date.now() - last.sentAt < last.interval) {
    last.suppressed++;
    return;
  }
  const interval = last ? Math.min(MAX_INTERVAL, last.interval * 2) : INITIAL_INTERVAL;
  // `last` still points to the replaced entry, so its count can be read for the detail below.
  dedupCache.set(key, { sentAt: Date.now(), interval, suppressed: 0 });
  if (dedupCache.size > CACHE_LIMIT) trimLru(dedupCache, dedupCache.size - EVICTED);

  const detail = last?.suppressed ? `近期被压缩 ${last.suppressed} 次相同错误` : undefined;
  // A failed report is only logged. Reporting it in turn would call the same backend again.
  fetch(`${API_BASE}/api/tools/report-error`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ source, message, level: 'error', stack, detail }),
  }).catch((failure: unknown) => console.debug('[imageEditor] 错误未能上报:', failure));
}
