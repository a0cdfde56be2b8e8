/** What the author is writing. It outlasts the panel, and takes mentions before the panel has opened. */
import { createSignalStore } from '#studio/platform/signalStore.ts';

export const composerDraft = createSignalStore('');

/** Where the caret is to go once the field shows the draft; null when it is there. */
export const wantedCaret = createSignalStore<number | null>(null);

export function appendToDraft(addition: string): void {
  if (!addition.trim()) return;
  const text = `${composerDraft.get().trim()} ${addition.trim()} `.trimStart();
  composerDraft.set(text);
  wantedCaret.set(text.length);
}
