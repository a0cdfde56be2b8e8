/**
 * A record comes back a moment after it was written. Until then, further values inside the same field join the last ones:
 * leaving a text by a click on a switch writes twice at once.
 */
export class RecentWrites {
  readonly #writes = new Map<string, { nodeId: string; given: unknown; written: unknown }>();

  /** Forgets what has come back, and the records that are no longer shown: an undo may bring their old values again. */
  settle(nodeId: string, data: Record<string, unknown>): void {
    for (const [field, write] of this.#writes)
      if (write.nodeId !== nodeId || !Object.is(write.given, data[field])) this.#writes.delete(field);
  }

  /** What the field holds by now, if its owner still gives the value from before the write. */
  latest(nodeId: string, field: string, given: unknown): unknown {
    const write = this.#writes.get(field);
    return write?.nodeId === nodeId && Object.is(write.given, given) ? write.written : given;
  }

  note(nodeId: string, field: string, given: unknown, written: unknown): void {
    this.#writes.set(field, { nodeId, given, written });
  }
}
