import type { PloqSnapshot } from '#schema';

type Change = (state: PloqSnapshot) => PloqSnapshot | null;

/**
 * Changes that undo can't take back, such as a file's new name. When undo restores an earlier state, the changes made
 * since must be applied to it.
 */
export class LastingChanges {
  readonly #changes: { change: Change; key: string | undefined }[] = [];
  /** For each state, how many changes had been made when it was current. */
  readonly #followed = new WeakMap<PloqSnapshot, number>();

  /** Adds a change. An earlier one with the same key is dropped, since the new one does its work too. */
  add(change: Change, key?: string): void {
    const earlier = this.#changes.find((other) => key !== undefined && other.key === key);
    if (earlier) Object.assign(earlier, { change: () => null, key: undefined });
    this.#changes.push({ change, key });
  }

  noteCurrent(state: PloqSnapshot): void {
    this.#followed.set(state, this.#changes.length);
  }

  /** Applies the changes made since the state was current. A state that never was current is new and needs none. */
  upToDate(state: PloqSnapshot): PloqSnapshot {
    const since = this.#changes.slice(this.#followed.get(state) ?? this.#changes.length);
    return since.reduce((latest, { change }) => change(latest) ?? latest, state);
  }
}
