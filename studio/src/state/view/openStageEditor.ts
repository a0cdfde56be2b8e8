import type { StageEditorRequest } from './navigation.ts';

const OPEN_STAGE_EDITOR_EVENT = 'open-stage-editor';

/** Asks the workbench to show a stage, of a node or of the whole work. */
export function openStageEditor(request: StageEditorRequest): void {
  globalThis.window?.dispatchEvent(new CustomEvent(OPEN_STAGE_EDITOR_EVENT, { detail: request }));
}

/** Asks the stage editor to leave its trial mode and show the whole stage, so that a picture of it can be taken. */
export const STAGE_CAPTURE_PREPARE_EVENT = 'vts:stage-capture-prepare';
