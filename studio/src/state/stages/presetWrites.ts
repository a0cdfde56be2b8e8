import { createQueues } from '#studio/platform/queue.ts';

/** Preset files lie outside the work and its journal. Work on one takes its turn by its path, and a window waits for it to close. */
export const presetWrites = createQueues();
