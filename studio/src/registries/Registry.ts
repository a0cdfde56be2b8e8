import { useSyncExternalStore } from 'react';

/** Contributions of one kind by their id, in the order in which they were registered. */
export class Registry<Descriptor extends { id: string }> {
  readonly #entries = new Map<string, Descriptor>();
  readonly #listeners = new Set<() => void>();
  #version = 0;

  /** Refuses an id that is taken: to replace a contribution, unregister it first. */
  register(entry: Descriptor): void {
    if (this.#entries.has(entry.id)) throw new Error(`重复注册：${entry.id}`);
    this.#entries.set(entry.id, entry);
    this.#notify();
  }

  unregister(id: string): boolean {
    const removed = this.#entries.delete(id);
    if (removed) this.#notify();
    return removed;
  }

  get(id: string): Descriptor | undefined {
    return this.#entries.get(id);
  }

  has(id: string): boolean {
    return this.#entries.has(id);
  }

  getAll(): Descriptor[] {
    return [...this.#entries.values()];
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Rises with every change, so that views compare one number. */
  readonly getSnapshot = (): number => this.#version;

  #notify(): void {
    this.#version += 1;
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch (error) {
        // One broken listener must not keep the others from hearing of the change.
        console.error('[registry]', error);
      }
    }
  }
}

/** Renders the calling view again after every change of the registry. */
export function useRegistry<Kind extends Pick<Registry<{ id: string }>, 'subscribe' | 'getSnapshot'>>(
  registry: Kind,
): Kind {
  useSyncExternalStore(registry.subscribe, registry.getSnapshot);
  return registry;
}
