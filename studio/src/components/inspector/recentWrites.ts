/** Longer than a slow machine takes to draw a change. An owner that has refused a value never draws it. */
const DRAWN_MS = 10_000;

/**
 * Remembers writes until the changed record is drawn, so that a second write to the same field starts from the first.
 * Clicking a switch, for example, first commits a typed text.
 */
export class RecentWrites {
  readonly #writes = new Map<string, { nodeId: string; given: unknown; written: unknown; at: number }>();

  /** Forgets writes that the record shows by now. Otherwise they would count again after an undo. */
  settle(nodeId: string, data: Record<string, unknown>): void {
    for (const [field, write] of this.#writes)
      if (write.nodeId !== nodeId || !Object.is(write.given, data[field])) this.#writes.delete(field);
  }

  /** The last written value of a field, as long as the record still has the value from before the write. */
  latest(nodeId: string, field: string, given: unknown): unknown {
    const write = this.#writes.get(field);
    const isRecent = write?.nodeId === nodeId && performance.now() - write.at < DRAWN_MS;
    return isRecent && Object.is(write.given, given) ? write.written : given;
  }

  note(nodeId: string, field: string, given: unknown, written: unknown): void {
    this.#writes.set(field, { nodeId, given, written, at: performance.now() });
  }
}
