/** What the window's root view keeps in step with the view outside it, and the keys of the whole workbench. */
import { useEffect } from 'react';
import { syncStudioRevealContext } from './core-api/places.ts';
import { updateCrashContext } from './diagnostics/index.ts';
import { getTopBarCommandHandlers } from './extensibility/handlers.ts';
import { useShortcut, useShortcutReadOnly } from './settings/shortcuts/ShortcutProvider.tsx';
import { SETTINGS_SECTIONS } from './settings/window/sections.ts';
import type { ProjectOperations } from './layout/TopBar/index.ts';
import type { StudioState } from './state/document/useStudioState.ts';
import type { ViewportTab } from './state/document/viewState.ts';
import { projectSaveController } from './state/saving/index.ts';

let viewportTabMirror: ViewportTab | null = null;

export const setViewportTabMirror = (tab: ViewportTab): void => void (viewportTabMirror = tab);
/** The tab that is really visible, for tools that ask for another and must know that it came. */
export const getViewportTabMirror = (): ViewportTab | null => viewportTabMirror;

export function useStudioContextMirrors(
  { viewportTab, selectedNode }: Pick<StudioState, 'viewportTab' | 'selectedNode'>,
  workbenchReady: boolean,
): void {
  useEffect(() => setViewportTabMirror(viewportTab), [viewportTab]);
  const hasSelectedNode = selectedNode !== null;
  useEffect(() => syncStudioRevealContext({ workbenchReady, hasSelectedNode }), [workbenchReady, hasSelectedNode]);
}

declare global {
  /** Set by whoever measures the studio. */
  var __vantoroPerf: { setContext?: (context: Record<string, unknown>) => void } | undefined;
}

/** Says where the author is, to crash reports and to whoever measures the page. */
export function useShownContext(studio: StudioState): void {
  const { viewportTab: viewport, forceLeftTab, selectedChapterIndex: chapter, selectedNode, snapshot } = studio;
  const panel = forceLeftTab ?? 'default';
  const chapterTitle = snapshot?.chapters[chapter]?.title ?? '';
  const node = selectedNode?.id ?? '';
  const nodeKind = selectedNode?.kind ?? '';
  useEffect(() => {
    globalThis.__vantoroPerf?.setContext?.({ viewport, panel, chapter, chapterTitle, node, nodeKind });
    updateCrashContext({ viewport, panel, chapter, nodeKind });
  }, [viewport, panel, chapter, chapterTitle, node, nodeKind]);
}

interface GlobalShortcuts
  extends
    Pick<
      StudioState,
      | 'snapshot'
      | 'handleToggleFocus'
      | 'setConsoleVisible'
      | 'setForceViewportTab'
      | 'setSelectedChapterIndex'
      | 'setSelectedNode'
      | 'setSelectedNodeIds'
    >,
    Pick<ProjectOperations, 'handleOpenProjectFolder' | 'handleCloseProject' | 'handleExportPloq'> {
  clearFocusRequest: () => void;
}

export function useStudioGlobalShortcuts(studio: GlobalShortcuts): void {
  const { snapshot, handleToggleFocus, setConsoleVisible, setForceViewportTab } = studio;
  const hasWork = snapshot !== null;
  useShortcutReadOnly(!hasWork);

  useShortcut('view.toggleFocus', handleToggleFocus);
  useShortcut('view.toggleConsole', () => setConsoleVisible((isVisible) => !isVisible));
  useShortcut('view.tabBlueprint', () => setForceViewportTab('blueprint'));
  useShortcut('view.tabPlay', () => setForceViewportTab('play'));
  useShortcut('view.tabPreview', () => setForceViewportTab('preview'));

  useShortcut('workspace.openFolder', studio.handleOpenProjectFolder);
  useShortcut('workspace.closeProject', studio.handleCloseProject, { enabled: hasWork });
  useShortcut('workspace.newWindow', openNewWindow);
  useShortcut('app.settings', () => getTopBarCommandHandlers().openSettings?.());
  useShortcut('app.shortcutHelp', () => getTopBarCommandHandlers().openSettings?.('shortcuts'), {
    enabled: SETTINGS_SECTIONS.some(({ id }) => id === 'shortcuts'),
  });
  useShortcut('project.exportPloq', studio.handleExportPloq, { enabled: hasWork });
  // The save status tells how it went.
  useShortcut('project.saveNow', () => void projectSaveController.flush().catch(() => undefined), { enabled: hasWork });

  const chapterCount = snapshot?.chapters.length ?? 0;
  const stepChapter = (step: number) => {
    studio.setSelectedChapterIndex((index) => Math.min(chapterCount - 1, Math.max(0, index + step)));
    studio.setSelectedNode(null);
    studio.setSelectedNodeIds([]);
    studio.clearFocusRequest();
  };
  useShortcut('view.prevChapter', () => stepChapter(-1), { enabled: chapterCount > 0 });
  useShortcut('view.nextChapter', () => stepChapter(1), { enabled: chapterCount > 0 });
}

export const openNewWindow = (): void => void globalThis.vantoroDesktop?.openNewWindow();
