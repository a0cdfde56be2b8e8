import type { PloqSnapshot } from '#schema';

type Change = (state: PloqSnapshot) => PloqSnapshot | null;

/**
 * Changes that undo can't take back, such as the new name of a file. An earlier state of the work that comes back has to follow
 * those that were made since it was current.
 */
export class LastingChanges {
  readonly #changes: Change[] = [];
  /** For each state, the number of changes that had been made when it was current. */
  readonly #followed = new WeakMap<PloqSnapshot, number>();

  add(change: Change): void {
    this.#changes.push(change);
  }

  noteCurrent(state: PloqSnapshot): void {
    this.#followed.set(state, this.#changes.length);
  }

  /** Makes the changes that are newer than the state. One that was never current counts as new, and needs none. */
  upToDate(state: PloqSnapshot): PloqSnapshot {
    const since = this.#changes.slice(this.#followed.get(state) ?? this.#changes.length);
    return since.reduce((latest, change) => change(latest) ?? latest, state);
  }
}
