import { createSignalStore } from '#studio/platform/signalStore.ts';

/** How many agent tasks are running in this page. The workbench draws less often while there are any. */
export const agentTaskActiveStore = createSignalStore(0);
