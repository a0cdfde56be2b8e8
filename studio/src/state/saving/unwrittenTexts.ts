import type { TextFileDraft } from './TextFileDraft.ts';

/** Text files whose edits are not on the disk yet, by their paths. They lie outside the work and its journal. */
export const unwrittenTexts = new Map<string, TextFileDraft>();

/** Fails when one of them can't be written. */
export async function saveUnwrittenTexts(): Promise<void> {
  await Promise.all([...unwrittenTexts.values()].map((draft) => draft.flush()));
}
