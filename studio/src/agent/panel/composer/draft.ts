/** What the author is writing. It outlasts the panel, and takes mentions before the panel has opened. */
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { openDocument } from '#studio/state/document/openWork.ts';

export const composerDraft = createSignalStore('');

// A draft names nodes and files of its work, so it waits there while another work is open.
const waitingDrafts = new Map<string | null, string>();
let draftRoot = openDocument.work.projectRoot;
openDocument.subscribe(() => {
  const { projectRoot } = openDocument.work;
  if (projectRoot === draftRoot) return;
  waitingDrafts.set(draftRoot, composerDraft.get());
  draftRoot = projectRoot;
  composerDraft.set(waitingDrafts.get(projectRoot) ?? '');
});

/** Where the caret is to go once the field shows the draft; null when it is there. */
export const wantedCaret = createSignalStore<number | null>(null);

export function appendToDraft(addition: string): void {
  if (!addition.trim()) return;
  const text = `${composerDraft.get().trim()} ${addition.trim()} `.trimStart();
  composerDraft.set(text);
  wantedCaret.set(text.length);
}
