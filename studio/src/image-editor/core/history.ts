const LIMIT = 30;
const BURST_MS = 250;

/** The undo history of immutable records. Changes in quick succession are one step. */
export class BurstHistory<Snapshot> {
  #past: Snapshot[] = [];
  #future: Snapshot[] = [];
  #changedAt = -Infinity;
  /** All changes of a drag are one step. */
  #drag: 'none' | 'begun' | 'changed' = 'none';

  get canUndo(): boolean {
    return this.#past.length > 0;
  }

  get canRedo(): boolean {
    return this.#future.length > 0 && this.#drag !== 'changed';
  }

  /** Called before each change, with the state that it replaces. */
  record(before: Snapshot): void {
    const now = performance.now();
    const isOneStep = this.#drag === 'changed' || (this.#drag === 'none' && now - this.#changedAt < BURST_MS);
    if (!isOneStep) this.#past = [...this.#past, before].slice(-LIMIT);
    this.#changedAt = now;
    // During a drag the redo steps are kept, since the drag may be cancelled.
    if (this.isDragging) this.#drag = 'changed';
    else this.#future = [];
  }

  get isDragging(): boolean {
    return this.#drag !== 'none';
  }

  beginDrag(): void {
    this.#drag = 'begun';
  }

  endDrag(): void {
    if (this.#drag === 'changed') this.#future = [];
    this.#drag = 'none';
  }

  /** Ends the drag and returns the state from before it. */
  takeBackDrag(current: Snapshot): Snapshot {
    const before = this.#drag === 'changed' ? this.#past.pop() : undefined;
    this.#changedAt = -Infinity;
    this.#drag = 'none';
    return before ?? current;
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
