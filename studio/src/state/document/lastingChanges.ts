import type { PloqSnapshot } from '#schema';

type Change = (state: PloqSnapshot) => PloqSnapshot | null;

/**
 * Changes that undo can't take back, such as the new name of a file. Every earlier state of the work that comes back, by undo
 * or with a reverted task, has to follow those that were made since.
 */
export class LastingChanges {
  readonly #changes: { madeAt: number; change: Change }[] = [];
  /** How many changes there were when the state was current. */
  readonly #followed = new WeakMap<PloqSnapshot, number>();

  add(change: Change): void {
    this.#changes.push({ madeAt: Date.now(), change });
  }

  noteCurrent(state: PloqSnapshot): void {
    this.#followed.set(state, this.#changes.length);
  }

  /** A state that was read from a file needs the time at which it was current. */
  upToDate(state: PloqSnapshot, currentAt = Infinity): PloqSnapshot {
    const followed = this.#followed.get(state) ?? this.#changes.filter(({ madeAt }) => madeAt < currentAt).length;
    return this.#changes.slice(followed).reduce((latest, { change }) => change(latest) ?? latest, state);
  }
}
