const LIMIT = 30;
const BURST_MS = 250;

/** Undo and redo over records that are never changed in place. Changes in quick succession are one step. */
export class BurstHistory<Snapshot> {
  #past: Snapshot[] = [];
  #future: Snapshot[] = [];
  #changedAt = -Infinity;

  get canUndo(): boolean {
    return this.#past.length > 0;
  }

  get canRedo(): boolean {
    return this.#future.length > 0;
  }

  /** Called with each change's previous state. */
  record(before: Snapshot): void {
    const now = performance.now();
    if (now - this.#changedAt >= BURST_MS) this.#past = [...this.#past, before].slice(-LIMIT);
    this.#changedAt = now;
    this.#future = [];
  }

  rewrite(change: (snapshot: Snapshot) => Snapshot): void {
    this.#past = this.#past.map(change);
    this.#future = this.#future.map(change);
  }

  undo(current: Snapshot): Snapshot {
    return this.#step(this.#past, this.#future, current);
  }

  redo(current: Snapshot): Snapshot {
    return this.#step(this.#future, this.#past, current);
  }

  #step(from: Snapshot[], to: Snapshot[], current: Snapshot): Snapshot {
    this.#changedAt = -Infinity;
    if (from.length === 0) return current;
    to.push(current);
    return from.pop()!;
  }
}
