import { useSyncExternalStore } from 'react';

export interface SignalStore<T> {
  get: () => T;
  /** Takes the next value, or a function from the current value to the next. Equal values notify nobody. */
  set: (next: T | ((current: T) => T)) => void;
  subscribe: (listener: () => void) => () => void;
}

/** Creates a store for one value that modules and views share without a common owner. */
export function createSignalStore<T>(
  initial: T,
  { equals = Object.is }: { equals?: (a: T, b: T) => boolean } = {},
): SignalStore<T> {
  let value = initial;
  const listeners = new Set<() => void>();

  return {
    get: () => value,
    set(next) {
      const nextValue = typeof next === 'function' ? (next as (current: T) => T)(value) : next;
      if (equals(value, nextValue)) return;
      value = nextValue;
      // The listeners are copied first, so that one added during this loop is called only from the next change on.
      [...listeners].forEach((listener) => listener());
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export function useSignalStore<T>(store: SignalStore<T>): T {
  return useSyncExternalStore(store.subscribe, store.get);
}
