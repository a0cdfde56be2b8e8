import type { PloqSnapshot } from '#schema';

type Change = (state: PloqSnapshot) => PloqSnapshot | null;

/**
 * Changes that undo can't take back, such as the new name of a file. An earlier state of the work that comes back has to follow
 * those that were made since it was current.
 */
export class LastingChanges {
  readonly #changes: { change: Change; key: string | undefined }[] = [];
  /** For each state, the number of changes that had been made when it was current. */
  readonly #followed = new WeakMap<PloqSnapshot, number>();

  /** Of the changes with one key, the newest does all that the others did. */
  add(change: Change, key?: string): void {
    const earlier = this.#changes.find((other) => key !== undefined && other.key === key);
    if (earlier) Object.assign(earlier, { change: () => null, key: undefined });
    this.#changes.push({ change, key });
  }

  noteCurrent(state: PloqSnapshot): void {
    this.#followed.set(state, this.#changes.length);
  }

  /** Makes the changes that are newer than the state. One that was never current counts as new, and needs none. */
  upToDate(state: PloqSnapshot): PloqSnapshot {
    const since = this.#changes.slice(this.#followed.get(state) ?? this.#changes.length);
    return since.reduce((latest, { change }) => change(latest) ?? latest, state);
  }
}
