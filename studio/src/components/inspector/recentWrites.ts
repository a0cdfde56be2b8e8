/** Longer than an owner takes to draw its panels again. */
const SETTLE_MS = 1000;

/**
 * A record comes back a moment after it was written. Until then, further values inside the same field join the last ones:
 * leaving a text by a click on a switch writes twice at once.
 */
export class RecentWrites {
  readonly #writes = new Map<string, { given: unknown; written: unknown; at: number }>();

  /** What the field holds by now, if the owner still gives the value from before the write. */
  latest(key: string, given: unknown): unknown {
    const write = this.#writes.get(key);
    return write && Object.is(write.given, given) && performance.now() - write.at < SETTLE_MS ? write.written : given;
  }

  note(key: string, given: unknown, written: unknown): void {
    this.#writes.set(key, { given, written, at: performance.now() });
  }
}
