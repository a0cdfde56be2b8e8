import { say } from '../shell/texts.ts';

const RETRY_DELAYS_MS = [300, 1500];
const OUTAGE_CHECK_MS = 2000;
/** An attempt to load a file fails after this long without a single byte. */
const SILENCE_MS = 8000;
/** The server counts as out of reach after this long without an answer. */
const ANSWER_MS = 5000;
/** How many connections a browser opens to one server. */
const MAX_CONNECTIONS = 6;

/** How often each file got a new address. */
const renewals = new Map<string, number>();

/**
 * Gives the file a new address, which `addressNow` returns from now on. For the old one, browsers reuse the same dead
 * connection.
 */
export const renewAddress = (address: string): unknown => renewals.set(address, (renewals.get(address) ?? 0) + 1);

/** The address at which to ask for a file now. Other sites may refuse a query, so their files get a fragment. */
export function addressNow(address: string): string {
  const times = renewals.get(address);
  return times ? `${address}${address.startsWith('./') ? '?' : '#'}again=${times}` : address;
}

let arrivedAt = -Infinity;
/** Call this when more data of a file has arrived. */
export const tellArrival = (): unknown => (arrivedAt = performance.now());
/** How long ago `tellArrival` was last called. */
export const silenceMs = (): number => performance.now() - arrivedAt;

/** One attempt to load a file or a script. */
export interface Attempt {
  /** Where to ask for the file this time. */
  source: string;
  /**
   * Aborted when the attempt has failed. Its requests must end then, since browsers have only six connections to a
   * server.
   */
  signal: AbortSignal;
  /**
   * Restarts the timeout. Call this at the beginning and whenever data arrives: without a call, there is no timeout.
   */
  hear: () => void;
}

/**
 * Loads something, and tries again when the connection fails or falls silent. While the server is out of reach, it
 * tries without end.
 */
export async function insist<Answer>(ask: (attempt: Attempt) => Promise<Answer>, address = ''): Promise<Answer> {
  for (let retries = 0; ;) {
    const end = new AbortController();
    let silence: ReturnType<typeof setTimeout> | undefined;
    const hear = () => {
      if (silence !== undefined) tellArrival();
      clearTimeout(silence);
      silence = setTimeout(() => end.abort(new Error(say('boot.silent'))), SILENCE_MS);
    };
    try {
      return await ask({ source: addressNow(address), signal: end.signal, hear });
    } catch (error) {
      end.abort();
      renewAddress(address);
      const isOutage = await isCutOff();
      if (!isOutage && retries === RETRY_DELAYS_MS.length) throw error;
      await pause(isOutage ? OUTAGE_CHECK_MS : RETRY_DELAYS_MS[retries++]!);
    } finally {
      clearTimeout(silence);
    }
  }
}

/** Loads a whole file. A missing file (4xx) is an answer too; after a server error (5xx) the load is repeated. */
export const fetchWhole = (address: string, cache: RequestCache = 'default') =>
  insist(async ({ source, signal, hear }) => {
    hear();
    const { status, headers, body } = await fetch(source, { cache, signal });
    if (status >= 500) throw new Error(`HTTP ${status}`);
    const parts: Uint8Array<ArrayBuffer>[] = [];
    const reader = body?.getReader();
    for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
      hear();
      parts.push(part.value);
    }
    return { status, body: new Blob(parts, { type: headers.get('Content-Type') ?? '' }) };
  }, address);

/**
 * Reloads the page. All requests end first, since six dead connections would keep the browser from asking for the page.
 */
export function reloadPage(): void {
  window.stop();
  location.reload();
}

const askServer = () =>
  fetch(location.href, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(ANSWER_MS) });

/**
 * Whether this page's server is out of reach. After an interruption, browsers reuse dead connections. So this sends
 * as many requests as there are connections, and any answer will do.
 */
export const isCutOff = (): Promise<boolean> =>
  Promise.any(Array.from({ length: MAX_CONNECTIONS }, askServer)).then(
    () => false,
    () => true,
  );

/** Waits, but goes on at once when the browser is online again. */
function pause(ms: number): Promise<void> {
  return new Promise((resolve) => {
    const goOn = () => {
      clearTimeout(timer);
      window.removeEventListener('online', goOn);
      resolve();
    };
    const timer = setTimeout(goOn, ms);
    window.addEventListener('online', goOn);
  });
}
