/** Operations that ask a view for something wait until it shows. */

export const delay = (milliseconds: number): Promise<void> => new Promise((done) => setTimeout(done, milliseconds));

interface Patience {
  timeoutMs: number;
  everyMs: number;
  signal?: AbortSignal | undefined;
}

/** False when the time is up. A cancelled task ends the wait with its reason. */
export async function waitUntil(holds: () => boolean, { timeoutMs, everyMs, signal }: Patience): Promise<boolean> {
  for (const deadline = Date.now() + timeoutMs; ; await delay(everyMs)) {
    signal?.throwIfAborted();
    if (holds()) return true;
    if (Date.now() >= deadline) return false;
  }
}
