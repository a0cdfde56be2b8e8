/** How views and tools reach the work that is open in this window. */
import { useSyncExternalStore } from 'react';
import type { PloqSnapshot } from '#schema';
import { agentTaskActiveStore } from '../history/taskActivity.ts';
import { type DocumentView, OpenDocument, type OpenWork } from './OpenDocument.ts';

export type { OpenWork, WorkChange } from './OpenDocument.ts';

export const openDocument = new OpenDocument();
agentTaskActiveStore.subscribe(() => openDocument.setAgentActive(agentTaskActiveStore.get() > 0));

/** Draws again only when the selected part changes. `select` must not make a new object. */
export function useDocumentView<Part>(select: (view: DocumentView) => Part): Part {
  return useSyncExternalStore(openDocument.subscribe, () => select(openDocument.getView()));
}

/** A part of the work, for drawing only: it trails the document. Undefined while no work is open. */
export function useWork<Part>(select: (snapshot: PloqSnapshot) => Part): Part | undefined {
  return useDocumentView(({ snapshot }) => (snapshot ? select(snapshot) : undefined));
}

/** The whole work, for drawing only. Draws again on every edit: prefer `useWork`. */
export const useShownWork = (): PloqSnapshot | null => useDocumentView(({ snapshot }) => snapshot);

/** What edits go through. It stays the same object for as long as the work is open. */
export const useOpenWork = (): OpenWork => useDocumentView(({ work }) => work);
