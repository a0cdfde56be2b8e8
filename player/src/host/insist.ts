import { say } from '../shell/texts.ts';

const RETRY_DELAYS_MS = [300, 1500];
const OUTAGE_CHECK_MS = 2000;
/** So long without a single byte, and a try has failed. */
const SILENCE_MS = 8000;
/** So long without an answer, and the server counts as out of reach. */
const ANSWER_MS = 5000;
/** So many a browser opens to one server. */
const MAX_CONNECTIONS = 6;

/** How often each file was given up. */
const lost = new Map<string, number>();

/** From now on the file goes by another address: for the same one, browsers hand out the same dead connection. */
export const giveUp = (address: string): unknown => lost.set(address, (lost.get(address) ?? 0) + 1);

/** Where to ask for a file now. Whoever serves the addresses of others may refuse what it doesn't know in them. */
export function addressNow(address: string): string {
  const times = lost.get(address);
  return times ? `${address}${address.startsWith('./') ? '?' : '#'}again=${times}` : address;
}

let arrivedAt = -Infinity;
/** To be called when more of a file has come. */
export const tellArrival = (): unknown => (arrivedAt = performance.now());
/** For how long nothing more has come of any file that is waited for. */
export const silenceMs = (): number => performance.now() - arrivedAt;

/** One try to get something. */
export interface Attempt {
  /** Where to ask for the file this time. */
  source: string;
  /** Whatever still waits when the try is over has to let go of its connection: browsers have six for a server. */
  signal: AbortSignal;
  /** To be called at the beginning and with every byte. A script can't tell, so its try has no limit. */
  hear: () => void;
}

/**
 * A bad line loses single files, or falls silent. Most of them come when they are asked for again. While the server itself
 * is out of reach, they are asked for without end: whoever waits for long is told in one place.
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
      giveUp(address);
      const isOutage = await isCutOff();
      if (!isOutage && retries === RETRY_DELAYS_MS.length) throw error;
      await pause(isOutage ? OUTAGE_CHECK_MS : RETRY_DELAYS_MS[retries++]!);
    } finally {
      clearTimeout(silence);
    }
  }
}

/** The whole of a file. That it doesn't exist is an answer too; a server's own failure is none. */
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

/** Without the end of all that the page still waits for, six dead connections would keep the browser from asking for it. */
export function reloadPage(): void {
  window.stop();
  location.reload();
}

const askServer = () =>
  fetch(location.href, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(ANSWER_MS) });

/**
 * Whether the server that this page came from is out of reach. Any answer of it will do. A break of the line leaves dead
 * connections, which browsers use for the next requests; so these questions take all of them at once.
 */
export const isCutOff = (): Promise<boolean> =>
  Promise.any(Array.from({ length: MAX_CONNECTIONS }, askServer)).then(
    () => false,
    () => true,
  );

/** Over at once when the browser finds its line again. */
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
