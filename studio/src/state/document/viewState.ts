import { useCallback, useEffect, useState } from 'react';
import type { StageEditingContext } from '#core';
import type { EndingType } from '#schema';
import { consoleVisibilityTracker } from '#studio/settings/onboarding/trackers.ts';
import { useWorkState } from './useWorkState.ts';

export type ViewportTab = 'blueprint' | 'stage' | 'play' | 'preview' | 'starmap' | 'media-edit';

const createViewport = () => ({
  viewportTab: 'blueprint' as ViewportTab,
  consoleVisible: false,
  focusMode: false,
  /** Whether the console was open when focus mode began. */
  consoleVisibleBeforeFocusRef: { current: null as boolean | null },
});

/** The middle of the workbench: its tab, the console below it, and focus mode, which leaves it alone on the screen. */
export function useViewportState(projectKey: string | null) {
  const [canvasView, setCanvasView] = useState('2d');
  const [viewport, set] = useWorkState(projectKey, createViewport);
  const { consoleVisible, focusMode, consoleVisibleBeforeFocusRef } = viewport;

  useEffect(() => {
    if (consoleVisible) consoleVisibilityTracker.markOpened();
  }, [consoleVisible]);

  const handleToggleFocus = useCallback(() => {
    if (focusMode) {
      set.consoleVisible((isVisible) => consoleVisibleBeforeFocusRef.current ?? isVisible);
    } else {
      consoleVisibleBeforeFocusRef.current = consoleVisible;
      set.consoleVisible(false);
    }
    set.focusMode(!focusMode);
  }, [focusMode, consoleVisible, consoleVisibleBeforeFocusRef, set]);

  return {
    canvasView,
    setCanvasView,
    ...viewport,
    setViewportTab: set.viewportTab,
    setConsoleVisible: set.consoleVisible,
    setFocusMode: set.focusMode,
    handleToggleFocus,
  };
}

/** The stage that is open in the stage tab. */
export interface StageTarget extends StageEditingContext {
  targetType: 'interaction' | 'ending' | 'ending-default' | 'loading' | 'preset';
  targetLabel: string;
  chapterTitle: string;
  endingVariant?: EndingType | undefined;
  /** Presets are files of their own, with one stage or one for each ending. */
  presetFilePath?: string | undefined;
  presetKind?: 'interaction' | 'ending' | undefined;
  /** Brings the sticker of this output into view; a higher number asks again. */
  focusOutputId?: string | undefined;
  focusRequestId?: number | undefined;
}

const createWorkbenchView = () => ({
  stageContext: null as StageTarget | null,
  // Requests: whoever serves one sets it back to null.
  forceLeftTab: null as string | null,
  forceThemesNodeType: null as string | null,
  forcePaneTab: null as string | null,
  forceViewportTab: null as ViewportTab | null,
  /** Project-relative path of the file that is open in the media editor. */
  mediaEditAsset: null as string | null,
});

/** What one part of the workbench asks of another. */
export function useWorkbenchViewState(projectKey: string | null) {
  const [view, set] = useWorkState(projectKey, createWorkbenchView);
  return {
    ...view,
    setStageContext: set.stageContext,
    setForceLeftTab: set.forceLeftTab,
    setForceThemesNodeType: set.forceThemesNodeType,
    setForcePaneTab: set.forcePaneTab,
    setForceViewportTab: set.forceViewportTab,
    setMediaEditAsset: set.mediaEditAsset,
  };
}
