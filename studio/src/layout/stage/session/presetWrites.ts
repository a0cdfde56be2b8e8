import { createQueues } from '#studio/platform/queue.ts';
import { lastWrites } from '#studio/state/saving/lastWrites.ts';

/** Preset files lie outside the work and its journal. Work on one takes its turn by its path. */
export const presetWrites = createQueues();
lastWrites.add(() => presetWrites.idle());
