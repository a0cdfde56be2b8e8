import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import type { StageEditorRequest } from './navigation.ts';

export const OPEN_STAGE_EDITOR_EVENT = 'open-stage-editor';

/** Asks the workbench to show the stage of a node. */
export function openStageEditor(request: StageEditorRequest): void {
  globalThis.window?.dispatchEvent(new CustomEvent(OPEN_STAGE_EDITOR_EVENT, { detail: request }));
}

/** The stage editor says so when it is there. */
export const hasStageEditor = createSignalStore(false);

/** Nothing offers to open a stage while there is no editor for it. */
export function useStageEditor(): typeof openStageEditor | undefined {
  return useSignalStore(hasStageEditor) ? openStageEditor : undefined;
}
