/**
 * Window events by which tool operations ask the workbench to show something. `navigation.ts` and views handle them.
 */
import type { ModuleProgress } from '#core';
import { openDocument } from '../document/openWork.ts';
import { STAGE_CAPTURE_PREPARE_EVENT } from './openStageEditor.ts';
import { getView, type ViewportTab } from './viewState.ts';

function request(name: string, detail?: object): void {
  globalThis.window?.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Works like a click on the tab: if the simulator is already shown, it is reloaded. */
export const dispatchViewSwitchViewport = (tab: ViewportTab): void => request('vts:view-switch-viewport', { tab });

export const dispatchViewSelectNode = (node: { nodeId: string; chapterIndex: number }): void =>
  request('vts:view-select-node', node);

export const requestOpenInspectTarget = (target: string, progress?: ModuleProgress): void =>
  request('vts:open-inspect-target', { target, progress });

/** Asks the stage editor to leave its trial mode and show the whole stage. */
export const dispatchStageCapturePrepare = (): void => request(STAGE_CAPTURE_PREPARE_EVENT);

/** Returns the active tab of the workbench; null on the start page. */
export const getViewportTabMirror = (): ViewportTab | null => (openDocument.current ? getView().viewportTab : null);
