import { createQueues } from '#studio/platform/queue.ts';
import { lastWrites } from '#studio/state/saving/lastWrites.ts';
import { onSaved } from '#studio/state/saving/saveStatus.ts';
import type { PresetFile } from './presetFile.ts';

/** Queues the reads and writes of each preset file. The work's journal doesn't cover them. */
export const presetWrites = createQueues();
lastWrites.add(() => presetWrites.idle());

/** Presets with edits that aren't in their files, since a write is pending or has failed. */
export const unwrittenPresets = new Set<PresetFile>();

export const saveUnwrittenPresets = (): Promise<unknown> =>
  Promise.all([...unwrittenPresets].map((preset) => preset.saveEdits()));

// A failure is ignored here, since the author was told of it at the edit.
onSaved(() => void saveUnwrittenPresets().catch(() => undefined));
