import { useSyncExternalStore } from 'react';
import type { VariableValue } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';

/** What the work's variables and props hold while it is played in the simulator. */
export interface RuntimeState {
  variables: Readonly<Record<string, VariableValue>>;
  /** A play-through is running. */
  active: boolean;
}

const EMPTY_STATE: RuntimeState = { variables: {}, active: false };

const store = createSignalStore(EMPTY_STATE, {
  equals: (a, b) => a.active === b.active && a.variables === b.variables,
});

export const setRuntimeState = (state: RuntimeState): void => store.set(state);
export const clearRuntimeState = (): void => store.set(EMPTY_STATE);
export const useRuntimeState = (): RuntimeState => useSyncExternalStore(subscribeEachFrame, store.get);

/** Variables may change many times between two frames. */
function subscribeEachFrame(listener: () => void): () => void {
  let frame = 0;
  const unsubscribe = store.subscribe(() => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      listener();
    });
  });
  return () => {
    unsubscribe();
    cancelAnimationFrame(frame);
  };
}
