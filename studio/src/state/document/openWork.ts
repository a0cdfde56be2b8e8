/** The open work of this window, and the hooks by which views read it. */
import { useSyncExternalStore } from 'react';
import type { PloqSnapshot } from '#schema';
import { agentTaskActiveStore } from '../history/taskActivity.ts';
import { type DocumentView, OpenDocument, type OpenWork } from './OpenDocument.ts';

export type { OpenWork, WorkChange } from './OpenDocument.ts';

export const openDocument = new OpenDocument();
agentTaskActiveStore.subscribe(() => openDocument.setAgentActive(agentTaskActiveStore.get() > 0));

/** Renders again only when the selected part changes, so `select` must not make a new object. */
export function useDocumentView<Part>(select: (view: DocumentView) => Part): Part {
  return useSyncExternalStore(openDocument.subscribe, () => select(openDocument.getView()));
}

/** Returns a part of the work, for drawing only: it may be outdated. Undefined while no work is open. */
export function useWork<Part>(select: (snapshot: PloqSnapshot) => Part): Part | undefined {
  return useDocumentView(({ snapshot }) => (snapshot ? select(snapshot) : undefined));
}

/** Returns the whole work, for drawing only. Renders again after any edit, so prefer `useWork`. */
export const useShownWork = (): PloqSnapshot | null => useDocumentView(({ snapshot }) => snapshot);

/** Returns the object through which the work is edited. It stays the same while the work is open. */
export const useOpenWork = (): OpenWork => useDocumentView(({ work }) => work);
