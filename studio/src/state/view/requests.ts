/** What tool operations ask the workbench to show. `navigation.ts` and the views serve it. */
import type { ModuleProgress } from '#core';
import { openDocument } from '../document/openWork.ts';
import { STAGE_CAPTURE_PREPARE_EVENT } from './openStageEditor.ts';
import { getView, type ViewportTab } from './viewState.ts';

function request(name: string, detail?: object): void {
  globalThis.window?.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Like a click on the tab: asking for the simulator while it shows reloads it. */
export const dispatchViewSwitchViewport = (tab: ViewportTab): void => request('vts:view-switch-viewport', { tab });

export const dispatchViewSelectNode = (node: { nodeId: string; chapterIndex: number }): void =>
  request('vts:view-select-node', node);

export const requestOpenInspectTarget = (target: string, progress?: ModuleProgress): void =>
  request('vts:open-inspect-target', { target, progress });

/** The stage editor leaves its trial mode and shows the whole stage. */
export const dispatchStageCapturePrepare = (): void => request(STAGE_CAPTURE_PREPARE_EVENT);

/** The tab in the middle of the workbench; null on the start page. */
export const getViewportTabMirror = (): ViewportTab | null => (openDocument.current ? getView().viewportTab : null);
