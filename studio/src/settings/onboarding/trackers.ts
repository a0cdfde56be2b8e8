/** What the author has done since the page was loaded; each finishes an onboarding hint. */
import { createSignalStore } from '#studio/extensibility/signals/signalStore.ts';

const consoleOpened = createSignalStore(false);

export const consoleVisibilityTracker = {
  subscribe: consoleOpened.subscribe,
  get hasOpened() {
    return consoleOpened.get();
  },
  markOpened: () => consoleOpened.set(true),
};
