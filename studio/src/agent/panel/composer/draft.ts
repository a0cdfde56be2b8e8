/** The author's unsent message. It is kept outside the panel, so mentions can be added before the panel has opened. */
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { workKeyAt } from '#studio/state/document/workKeys.ts';
import { openDocument } from '#studio/state/document/openWork.ts';

export const composerDraft = createSignalStore('');

// Keeps a draft for each work, since drafts mention nodes and files of their work.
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

/** The position at which the field is to place its caret; null once that is done. */
export const wantedCaret = createSignalStore<number | null>(null);

export function appendToDraft(addition: string): void {
  if (!addition.trim()) return;
  const text = `${composerDraft.get().trim()} ${addition.trim()} `.trimStart();
  composerDraft.set(text);
  wantedCaret.set(text.length);
}
