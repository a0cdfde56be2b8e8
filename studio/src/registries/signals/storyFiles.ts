import { createSignalStore } from '#studio/platform/signalStore.ts';

const looks = createSignalStore(0);

/** Makes the window check now whether the open story's files were changed from outside. */
export const lookForChangedStory = (): void => looks.set((count) => count + 1);
export const followStoryLooks = looks.subscribe;
