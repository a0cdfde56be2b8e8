/** What the author is writing. It outlasts the panel, and takes mentions before the panel has opened. */
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { workKeyAt } from '#studio/state/document/openedWorks.ts';
import { openDocument } from '#studio/state/document/openWork.ts';

export const composerDraft = createSignalStore('');

// A draft names nodes and files of its work, so it waits there while another work is open.
const waitingDrafts = new Map<string | null, string>();
const keyOfOpenWork = () => openDocument.work.projectRoot && workKeyAt(openDocument.work.projectRoot);
let draftKey = keyOfOpenWork();
openDocument.subscribe(() => {
  const key = keyOfOpenWork();
  if (key === draftKey) return;
  waitingDrafts.set(draftKey, composerDraft.get());
  draftKey = key;
  composerDraft.set(waitingDrafts.get(key) ?? '');
});

/** Where the caret is to go once the field shows the draft; null when it is there. */
export const wantedCaret = createSignalStore<number | null>(null);

export function appendToDraft(addition: string): void {
  if (!addition.trim()) return;
  const text = `${composerDraft.get().trim()} ${addition.trim()} `.trimStart();
  composerDraft.set(text);
  wantedCaret.set(text.length);
}
