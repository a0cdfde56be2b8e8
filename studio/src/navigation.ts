/**
 * Views, tools and the agent ask the workbench to show something through window events. What follows from each, and what one
 * part of the workbench changes in another, is said here.
 */
import { useCallback, useEffect, useLayoutEffect, useState } from 'react';
import type { EndingType, PloqInteraction, PloqScene, PloqSnapshot } from '#schema';
import { REVEAL_STUDIO_LOCATION_EVENT } from './core-api/places.ts';
import { createSignalStore, triggerSimulatorReload } from './extensibility/signals/index.ts';
import type { StudioState } from './state/document/useStudioState.ts';
import type { StageTarget, ViewportTab } from './state/document/viewState.ts';

/** Detail of "open-stage-editor". */
export interface StageEditorRequest {
  targetType: StageTarget['targetType'];
  targetId: string;
  targetLabel?: string;
  endingVariant?: EndingType;
  /** The stage output to bring into view. */
  focusOutputId?: string;
}

/** Detail of "vts:reveal-studio-location". */
export interface StudioLocation {
  id: string;
  label: string;
  hint: string;
  leftPanelId?: string;
  paneTabId?: string;
  themesNodeType?: string;
  viewportTab?: ViewportTab;
  requiresSelectedNode?: boolean;
}

type View = Pick<
  StudioState,
  | 'snapshotRef'
  | 'selectedChapterIndex'
  | 'setSelectedChapterIndex'
  | 'selectedNode'
  | 'handleSelectNode'
  | 'viewportTab'
  | 'setViewportTab'
  | 'stageContext'
  | 'setStageContext'
  | 'setForceViewportTab'
  | 'setForceLeftTab'
  | 'setForcePaneTab'
  | 'setForceThemesNodeType'
  | 'setFocusMode'
  | 'consoleVisibleBeforeFocusRef'
>;

export type WorkbenchNavigation = ReturnType<typeof createNavigation>;

/** `look` gives the workbench as it is at that moment. */
export function createNavigation(look: () => View) {
  // Kept for the life of one navigation, so its focus requests never share a number.
  let focusRequests = 0;

  // Closes the stage and selects the chapter of its target. `isRequested` is false when the
  // viewport itself reports the change, as in `handleViewportTabChange`; the tab then needn't be
  // forced as well.
  function handleExitStage(tab: ViewportTab = 'blueprint', isRequested = true): void {
    const view = look();
    // Must be read before the context is cleared, because a `view` with live fields, such as the
    // one in the tests, would already give null afterwards.
    const chapterIndex = view.stageContext?.chapterIndex ?? view.selectedChapterIndex;
    view.setStageContext(null);
    view.setViewportTab(tab);
    if (isRequested) view.setForceViewportTab(tab);
    // Index -1 marks a target outside the chapters, such as a default ending, and leaves the
    // selection alone.
    if (chapterIndex >= 0 && chapterIndex !== view.selectedChapterIndex) view.setSelectedChapterIndex(chapterIndex);
  }

  function handleViewportTabChange(tab: ViewportTab): void {
    const { viewportTab, selectedNode, setForceLeftTab, setViewportTab } = look();
    // Choosing "play" while it is open restarts the simulator, since the tab itself wouldn't
    // change.
    if (tab === 'play' && viewportTab === 'play') triggerSimulatorReload();
    // Leaving the stage returns here, before the sidebar rules below. Going from stage to play
    // therefore doesn't force the inspector.
    if (viewportTab === 'stage' && tab !== 'stage') return handleExitStage(tab, false);
    if (tab === 'play') setForceLeftTab('builtin.panel.inspector');
    else if (tab === 'blueprint' && viewportTab === 'play' && !selectedNode) setForceLeftTab('builtin.panel.outline');
    setViewportTab(tab);
  }

  // The outline belongs with the blueprint, so opening it brings that tab back. From the stage
  // this goes through `handleExitStage`, which also clears the context and selects the target's
  // chapter.
  function handleLeftActiveTabChange(panelId: string | null): void {
    const { viewportTab, setForceViewportTab } = look();
    if (panelId !== 'builtin.panel.outline' || viewportTab === 'blueprint') return;
    if (viewportTab === 'stage') handleExitStage();
    else setForceViewportTab('blueprint');
  }

  /** The chapter of the target is selected when the editor is left, not before. */
  function openStageEditor(request: StageEditorRequest): void {
    const { snapshotRef, selectedChapterIndex, setStageContext, setForceViewportTab } = look();
    const target = toStageTarget(request, snapshotRef.current, selectedChapterIndex);
    // A new number makes a repeated request differ from the last: asking for output "a" twice
    // gives 1, then 2. Start screen and default endings carry no output and so get no number.
    setStageContext(target.focusOutputId ? { ...target, focusRequestId: ++focusRequests } : target);
    setForceViewportTab('stage');
  }

  function leaveFocusMode(): void {
    const { consoleVisibleBeforeFocusRef, setFocusMode } = look();
    // Null drops the remembered console visibility along with focus mode.
    consoleVisibleBeforeFocusRef.current = null;
    setFocusMode(false);
  }

  function revealLocation(location: StudioLocation): void {
    const { selectedNode, ...view } = look();
    // This check comes before focus mode ends, so a request that can't be met changes nothing.
    if (location.requiresSelectedNode && !selectedNode) return;
    leaveFocusMode();
    // For the stage, the panel and pane fields are ignored and the selected node decides what
    // opens. Without a node, only focus mode ends.
    if (location.viewportTab === 'stage') {
      if (selectedNode) openStageEditor(stageOf(selectedNode));
      return;
    }
    if (location.leftPanelId) view.setForceLeftTab(location.leftPanelId);
    // A missing pane or node type is set to null, which replaces an earlier request. A missing
    // left panel or viewport tab leaves the current one as it is.
    view.setForcePaneTab(location.paneTabId ?? null);
    view.setForceThemesNodeType(location.themesNodeType ?? null);
    if (location.viewportTab) view.setForceViewportTab(location.viewportTab);
  }

  // Shows a node on the blueprint. An absent work, a wrong chapter index or an unknown id ends the
  // call before any state changes. Interactions are searched first, so one would win over a scene
  // with the same id.
  function selectNode({ nodeId, chapterIndex }: { nodeId: string; chapterIndex: number }): void {
    const { snapshotRef, setSelectedChapterIndex, handleSelectNode, setForceViewportTab } = look();
    const chapter = snapshotRef.current?.chapters[chapterIndex];
    const isWanted = ({ id }: { id: string }) => id === nodeId;
    const interaction = chapter?.interactions.find(isWanted);
    const node: PloqInteraction | PloqScene | undefined = interaction ?? chapter?.scenes.find(isWanted);
    if (!node) return;
    leaveFocusMode();
    setSelectedChapterIndex(chapterIndex);
    handleSelectNode({
      id: nodeId,
      kind: interaction ? 'interaction' : 'scene',
      position: node.canvasPosition ?? { x: 0, y: 0 },
      data: { ...node },
    });
    setForceViewportTab('blueprint');
  }

  function switchViewport({ tab }: { tab: ViewportTab }): void {
    leaveFocusMode();
    look().setForceViewportTab(tab);
  }

  return {
    handleViewportTabChange,
    handleExitStage,
    handleExitStarMap: () => look().setForceViewportTab('blueprint'),
    handleLeftActiveTabChange,
    openStageEditor,
    revealLocation,
    selectNode,
    switchViewport,
  };
}

function toStageTarget(
  { targetType, targetId, targetLabel = '', endingVariant, focusOutputId }: StageEditorRequest,
  work: PloqSnapshot | null,
  selectedChapterIndex: number,
): StageTarget {
  const title = work?.main.meta.title ?? '';
  // Index -1 and the work's title stand in for a chapter, as a default ending applies to the whole
  // work.
  if (targetType === 'ending-default')
    return { targetType, targetId, targetLabel, endingVariant, chapterIndex: -1, chapterTitle: title };
  // Id and label are fixed here whatever the request says: "x" with the label "加载" still becomes
  // "loading" with "开始画面". The selected chapter is kept, so leaving the stage doesn't move the
  // selection.
  if (targetType === 'loading') {
    const place = { chapterIndex: selectedChapterIndex, chapterTitle: title || '作品' };
    return { targetType, targetId: 'loading', targetLabel: '开始画面', ...place };
  }
  const chapters = work?.chapters ?? [];
  // Looks through scenes and interactions of every chapter, because the request doesn't say which
  // one holds the target. If none does, the selected chapter is used.
  const holder = chapters.findIndex(({ scenes, interactions }) =>
    [...scenes, ...interactions].some(({ id }) => id === targetId),
  );
  const chapterIndex = holder >= 0 ? holder : selectedChapterIndex;
  const chapterTitle = chapters[chapterIndex]?.title ?? '';
  const target = { targetType, targetId, targetLabel, chapterIndex, chapterTitle };
  return { ...target, endingVariant: endingVariant ?? 'failure', focusOutputId };
}

/**
 * Any node that isn't an interaction is treated as an ending, and any `endingType` but "victory"
 * as a failure.
 */
function stageOf({ id, kind, data }: NonNullable<View['selectedNode']>): StageEditorRequest {
  const request = { targetId: id, targetLabel: typeof data.label === 'string' ? data.label : '' };
  if (kind === 'interaction') return { ...request, targetType: 'interaction' };
  return { ...request, targetType: 'ending', endingVariant: data.endingType === 'victory' ? 'victory' : 'failure' };
}

/**
 * Store and navigation are created once, so the returned functions stay the same between renders.
 * The layout effect has no dependency list and stores the new view after each commit; without it,
 * `look` would keep giving the view of the first render.
 */
export function useWorkbenchNavigation(view: View): WorkbenchNavigation {
  const [latest] = useState(() => createSignalStore(view));
  useLayoutEffect(() => latest.set(view));
  const [navigation] = useState(() => createNavigation(latest.get));

  useWindowRequest('open-stage-editor', navigation.openStageEditor);
  useWindowRequest(REVEAL_STUDIO_LOCATION_EVENT, navigation.revealLocation);
  useWindowRequest('vts:view-select-node', navigation.selectNode);
  useWindowRequest('vts:view-switch-viewport', navigation.switchViewport);
  return navigation;
}

/** Requests without a detail ask for nothing. */
export function useWindowRequest<Detail>(name: string, serve: (detail: Detail) => void): void {
  // A `serve` that is new on each render would remove and add the listener each time, so callers
  // should pass a stable function.
  useEffect(() => {
    const listener = (event: Event) => {
      const { detail } = event as CustomEvent<Detail | null>;
      if (detail) serve(detail);
    };
    window.addEventListener(name, listener);
    return () => window.removeEventListener(name, listener);
  }, [name, serve]);
}

export type FocusRequest = ReturnType<typeof useFocusRequest>;

/** Asks the canvas to bring a node into view; the number tells a repeated request from the last. */
export function useFocusRequest() {
  // `clear` keeps the number, so asking for "a", clearing and asking for "a" again gives 1, then
  // 2. Returning `last` unchanged when nothing is set spares a render.
  const [{ nodeId, seq }, setRequest] = useState({ nodeId: null as string | null, seq: 0 });
  const ask = useCallback((id: string) => setRequest((last) => ({ nodeId: id, seq: last.seq + 1 })), []);
  const clear = useCallback(() => setRequest((last) => (last.nodeId === null ? last : { ...last, nodeId: null })), []);
  return { nodeId, seq, ask, clear };
}
