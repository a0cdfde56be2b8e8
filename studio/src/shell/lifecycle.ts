/** Hooks of the window's root view: they report what is shown, and add the workbench's shortcuts. */
import { useEffect } from 'react';
import { updateCrashContext } from '#studio/diagnostics/crashReporting.ts';
import { getTopBarCommandHandlers } from '#studio/registries/handlers.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { isScene } from '#studio/state/edits/connections.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { useShortcut, useShortcutReadOnly } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { syncStudioRevealContext } from '#studio/state/view/places.ts';
import { useSelectedNode } from '#studio/state/view/selectedNode.ts';
import {
  getView,
  selectChapter,
  setView,
  toggleConsole,
  toggleFocusMode,
  useView,
} from '#studio/state/view/viewState.ts';
import { handleCloseProject, handleExportPloq, handleOpenProjectFolder } from './projectOperations.ts';

export function useStudioContextMirrors(workbenchReady: boolean): void {
  // The selector answers true for whichever node is selected; without a selection the hook yields
  // undefined, which becomes false.
  const hasSelectedNode = useSelectedNode(() => true) ?? false;
  useEffect(() => syncStudioRevealContext({ workbenchReady, hasSelectedNode }), [workbenchReady, hasSelectedNode]);
}

/**
 * `var` is required here: in a global declaration `let` or `const` would not add a property to the
 * type of `globalThis`. The object and both its functions are optional, so callers use `?.`.
 */
declare global {
  /** Set by a performance recorder. */
  var __vantoroPerf:
    | { setContext?: (context: Record<string, unknown>) => void; mark?: (name: string, detail: object) => void }
    | undefined;
}

/** Tells crash reports and the performance recorder which view is shown. */
export function useShownContext(): void {
  // The selectors below pick plain strings and numbers rather than objects, so the effect runs
  // again only when one of the reported values really differs.
  const viewport = useView((view) => view.viewportTab);
  const panel = useView((view) => view.forceLeftTab ?? 'default');
  const chapter = useView((view) => view.selectedChapterIndex);
  // The selected index may point past the last chapter, or there may be no work; both give an
  // empty title.
  const chapterTitle = useWork(({ chapters }) => chapters[chapter]?.title) ?? '';
  const node = useSelectedNode(({ id }) => id) ?? '';
  const nodeKind = useSelectedNode((selected) => (isScene(selected) ? 'scene' : 'interaction')) ?? '';
  useEffect(() => {
    globalThis.__vantoroPerf?.setContext?.({ viewport, panel, chapter, chapterTitle, node, nodeKind });
    // Crash reports get the chapter's index and the node's kind, but not the chapter title or node
    // id that the recorder gets above.
    updateCrashContext({ viewport, panel, chapter, nodeKind });
  }, [viewport, panel, chapter, chapterTitle, node, nodeKind]);
}

export function useStudioGlobalShortcuts(): void {
  // Undefined means that no work is open, while 0 is an open work without chapters. `hasWork`
  // therefore compares with undefined instead of testing for truth.
  const chapterCount = useWork(({ chapters }) => chapters.length);
  const hasWork = chapterCount !== undefined;
  useShortcutReadOnly(!hasWork);

  useShortcut('view.toggleFocus', toggleFocusMode);
  useShortcut('view.toggleConsole', toggleConsole);
  useShortcut('view.tabBlueprint', () => setView({ forceViewportTab: 'blueprint' }));
  useShortcut('view.tabPlay', () => setView({ forceViewportTab: 'play' }));
  useShortcut('view.tabPreview', () => setView({ forceViewportTab: 'preview' }));

  useShortcut('workspace.openFolder', handleOpenProjectFolder);
  useShortcut('workspace.closeProject', handleCloseProject, { enabled: hasWork });
  useShortcut('workspace.newWindow', openNewWindow);
  // The handlers are looked up at the key press, not when the shortcut is registered, so the
  // current ones are used. If there is no `openSettings`, the key does nothing.
  useShortcut('app.settings', () => getTopBarCommandHandlers().openSettings?.());
  useShortcut('app.shortcutHelp', () => getTopBarCommandHandlers().openSettings?.('shortcuts'));
  useShortcut('project.exportPloq', handleExportPloq, { enabled: hasWork });
  // The save status shows a failure.
  useShortcut('project.saveNow', () => void projectSaveController.flush().catch(() => undefined), { enabled: hasWork });

  // Stays within the chapters instead of wrapping round. With 3 chapters and index 2, a step of 1
  // gives min(2, 3) = 2; from index 0, a step of -1 gives max(0, -1) = 0. The index is read at the
  // key press, so quick repeated presses each start from the latest one.
  const stepChapter = (step: number) =>
    selectChapter(Math.max(0, Math.min((chapterCount ?? 0) - 1, getView().selectedChapterIndex + step)));
  // Stricter than `hasWork`: with 0 chapters the clamping would end at index 0, which doesn't
  // exist.
  useShortcut('view.prevChapter', () => stepChapter(-1), { enabled: Boolean(chapterCount) });
  useShortcut('view.nextChapter', () => stepChapter(1), { enabled: Boolean(chapterCount) });
}

/**
 * Does nothing where the desktop bridge is absent, as in a plain browser.
 */
export const openNewWindow = (): void => void globalThis.vantoroDesktop?.openNewWindow();
