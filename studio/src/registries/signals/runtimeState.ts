import { useSyncExternalStore } from 'react';
import type { VariableValue } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';

/** The values of the work's variables and props in the simulator. */
export interface RuntimeState {
  variables: Readonly<Record<string, VariableValue>>;
  /** Whether the simulator has loaded the story, even if it isn't playing. */
  active: boolean;
}

const EMPTY_STATE: RuntimeState = { variables: {}, active: false };

const store = createSignalStore(EMPTY_STATE, {
  equals: (a, b) => a.active === b.active && a.variables === b.variables,
});

export const setRuntimeState = (state: RuntimeState): void => store.set(state);
export const clearRuntimeState = (): void => store.set(EMPTY_STATE);
export const useRuntimeState = (): RuntimeState => useSyncExternalStore(subscribeEachFrame, store.get);

/** Calls the listener at most once a frame, since variables may change many times in between. */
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
