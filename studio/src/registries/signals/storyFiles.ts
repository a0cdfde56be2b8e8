import { createSignalStore } from '#studio/platform/signalStore.ts';

const looks = createSignalStore(0);

/** Has the window look now for what somebody else has made of the open story's files. */
export const lookForChangedStory = (): void => looks.set((count) => count + 1);
export const followStoryLooks = looks.subscribe;
