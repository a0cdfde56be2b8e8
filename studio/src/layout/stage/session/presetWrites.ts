import { createQueues } from '#studio/platform/queue.ts';
import { lastWrites } from '#studio/state/saving/lastWrites.ts';
import { onSaved } from '#studio/state/saving/saveStatus.ts';
import type { PresetFile } from './presetFile.ts';

/** Preset files lie outside the work and its journal. Work on one takes its turn by its path. */
export const presetWrites = createQueues();
lastWrites.add(() => presetWrites.idle());

/** Presets with edits that their files lack, as after a write that a full disk has refused. */
export const unwrittenPresets = new Set<PresetFile>();

/** Fails while one of them can't be written. */
export const saveUnwrittenPresets = (): Promise<unknown> =>
  Promise.all([...unwrittenPresets].map((preset) => preset.saveEdits()));

// What has failed was told when the author made the edit.
onSaved(() => void saveUnwrittenPresets().catch(() => undefined));
