import { useEffect } from 'react';
import type { TemplateDownloadProgress, TemplateDraft } from '#studio/platform/desktopBridge.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { announceTemplateDraft } from '#studio/state/downloads/cloudDrafts.ts';
import { type OpenedProject, openProjectFolderAtPath } from '#studio/state/saving/projectFolder.ts';
import type { IsCurrent } from './useTemplateList.ts';

export interface DraftProgress {
  phase: Exclude<TemplateDownloadProgress['phase'], 'done'> | 'opening' | 'ready';
  completedBytes: number;
  totalBytes: number;
}

export interface DraftState {
  /** The template whose action is running, and the template whose action has failed. */
  busyId?: string;
  failedId?: string;
  error?: unknown;
  /** The progress of a download. Opening a template online has none. */
  progress?: DraftProgress;
  /** The draft is open, and the start page is about to close. */
  isReady?: boolean;
}

interface DraftRequest {
  item: { id: string; title: string };
  showsProgress: boolean;
  /** Has the main process make the draft. Returns undefined if the draft is no longer wanted. */
  make: (requestId: string) => Promise<TemplateDraft | undefined>;
  onOpening?: () => void;
}

/**
 * The state of the one draft that a window can make at a time. It is kept outside the list, so that its progress
 * isn't lost when the author searches, pages or leaves the list.
 */
const making = createSignalStore<DraftState>({});

const isBusy = ({ busyId, isReady }: DraftState): boolean => busyId !== undefined || isReady === true;

/**
 * Makes a draft from a card and opens it. If the list has changed since, the draft is only added to the recent works.
 */
export function useDraftMaking(isCurrent: IsCurrent, onReady: (project: OpenedProject) => void) {
  const state = useSignalStore(making);
  // The result of the last draft is shown until the list changes.
  useEffect(
    () => () => {
      if (making.get().busyId === undefined) making.set({});
    },
    [isCurrent],
  );

  async function start({ item, showsProgress, make, onOpening }: DraftRequest): Promise<void> {
    if (isBusy(making.get()) || !isCurrent()) return;
    const requestId = crypto.randomUUID();
    let progress: DraftProgress = { phase: 'manifest', completedBytes: 0, totalBytes: 0 };
    const show = (next: DraftState, phase = progress.phase) => {
      progress = { ...progress, phase };
      making.set({ ...next, ...(showsProgress && { progress }) });
    };
    const busy = { busyId: item.id };
    show(busy);

    // A fast connection reports progress very often, so it is drawn once per frame.
    let frame: number | undefined;
    const unsubscribe = globalThis.vantoroDesktop?.templates.onDownloadProgress((event) => {
      if (event.requestId !== requestId) return;
      const { phase, completedBytes, totalBytes } = event;
      progress = { phase: phase === 'done' ? 'opening' : phase, completedBytes, totalBytes };
      frame ??= requestAnimationFrame(() => {
        frame = undefined;
        show(busy);
      });
    });

    try {
      const draft = await make(requestId).finally(() => {
        unsubscribe?.();
        cancelAnimationFrame(frame ?? 0);
      });
      if (draft) announceTemplateDraft();
      if (!draft) return making.set({});
      if (!isCurrent()) return show({}, 'ready');
      show(busy, 'opening');
      onOpening?.();
      const project = await openProjectFolderAtPath(draft.projectRoot, item.title);
      if (!isCurrent()) return show({}, 'ready');
      show({ isReady: true }, 'ready');
      onReady(project);
    } catch (error) {
      show({ failedId: item.id, error });
    }
  }

  return { ...state, isBusy: isBusy(state), start };
}
