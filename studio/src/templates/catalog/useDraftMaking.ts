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
  /** The card whose action runs, and the one whose action has failed. */
  busyId?: string;
  failedId?: string;
  error?: unknown;
  /** The progress of a download. Opening a template online has none. */
  progress?: DraftProgress;
  /** The draft is open, and the start page about to go. */
  isReady?: boolean;
}

interface DraftRequest {
  item: { id: string; title: string };
  showsProgress: boolean;
  /** Has the main process make the draft; undefined when it is no longer wanted. */
  make: (requestId: string) => Promise<TemplateDraft | undefined>;
  onOpening?: () => void;
}

/** A window makes one draft at a time. It goes on, and stays in view, while the author searches, pages or leaves the list. */
const making = createSignalStore<DraftState>({});

const isBusy = ({ busyId, isReady }: DraftState): boolean => busyId !== undefined || isReady === true;

/** Makes a draft from a card and opens it. When the list has moved on meanwhile, the draft is only announced. */
export function useDraftMaking(isCurrent: IsCurrent, onReady: (project: OpenedProject) => void) {
  const state = useSignalStore(making);
  // How the last one ended is told until the list moves on.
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

    // A fast line reports thousands of times a second.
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
