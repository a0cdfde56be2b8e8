/** Waits for the views that an operation has asked to change. */

export const delay = (milliseconds: number): Promise<void> => new Promise((done) => setTimeout(done, milliseconds));

interface Patience {
  timeoutMs: number;
  everyMs: number;
  signal?: AbortSignal | undefined;
}

/** Waits until `holds` is true; false when the time is up. Throws when the task is cancelled. */
export async function waitUntil(holds: () => boolean, { timeoutMs, everyMs, signal }: Patience): Promise<boolean> {
  for (const deadline = Date.now() + timeoutMs; ; await delay(everyMs)) {
    signal?.throwIfAborted();
    if (holds()) return true;
    if (Date.now() >= deadline) return false;
  }
}
