import { createQueues } from '#studio/platform/queue.ts';
import { lastWrites } from '#studio/state/saving/lastWrites.ts';
import { onSaved } from '#studio/state/saving/saveStatus.ts';
import type { PresetFile } from './presetFile.ts';

/** Preset files aren't part of the work and its journal. Reads and writes of one file take turns. */
export const presetWrites = createQueues();
lastWrites.add(() => presetWrites.idle());

/** Presets with edits that their files lack, as after a write that a full disk has refused. */
export const unwrittenPresets = new Set<PresetFile>();

export const saveUnwrittenPresets = (): Promise<unknown> =>
  Promise.all([...unwrittenPresets].map((preset) => preset.saveEdits()));

// A failure is ignored here, since the author was told of it at the edit.
onSaved(() => void saveUnwrittenPresets().catch(() => undefined));
