const RETRY_DELAYS_MS = [300, 1500];
const OUTAGE_CHECK_MS = 2000;
/** So long without an answer, and the server counts as out of reach. */
const SILENCE_MS = 5000;

/**
 * A bad line loses single files. Most of them come when they are asked for again. While the server itself is out of reach,
 * they are asked for until `outageMs` are over.
 */
export async function insist<Answer>(ask: () => Promise<Answer>, outageMs = 0): Promise<Answer> {
  const end = performance.now() + outageMs;
  for (let retries = 0; ;) {
    try {
      return await ask();
    } catch (error) {
      const isOutage = outageMs > 0 && (await isCutOff());
      if (isOutage ? performance.now() >= end : retries === RETRY_DELAYS_MS.length) throw error;
      await pause(isOutage ? OUTAGE_CHECK_MS : RETRY_DELAYS_MS[retries++]!);
    }
  }
}

/** Whether the server that this page came from is out of reach. Any answer of it will do. */
export const isCutOff = (): Promise<boolean> =>
  fetch(location.href, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(SILENCE_MS) }).then(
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
