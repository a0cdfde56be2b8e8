/**
 * Handles the window events by which views, tools and the agent ask the workbench to show something. Also keeps tabs,
 * panels and selection consistent with each other.
 */
import { useEffect } from 'react';
import type { EndingType, PloqChapter, PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import { openDocument } from '../document/openWork.ts';
import { findStoryNode, isScene, type StoryNode } from '../edits/connections.ts';
import { findTargetChapter } from '../stages/endings.ts';
import { REVEAL_STUDIO_LOCATION_EVENT } from './places.ts';
import { type RenderTarget, requestRenderTarget } from './renderTarget.ts';
import { findSelectedNode } from './selectedNode.ts';
import {
  exitFocusMode,
  getView,
  selectChapter,
  selectNodes,
  setView,
  type StageTarget,
  type ViewportTab,
} from './viewState.ts';

/** Detail of the "open-stage-editor" event. */
export interface StageEditorRequest {
  targetType: StageTarget['targetType'];
  targetId: string;
  targetLabel?: string;
  endingVariant?: EndingType;
  isForPicture?: boolean;
  /** The stage output to bring into view. */
  focusOutputId?: string;
}

/** Detail of the "vts:reveal-studio-location" event. */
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

export function handleExitStage(tab: ViewportTab = 'blueprint', isRequested = true): void {
  const { stageContext } = getView();
  const work = openDocument.current;
  setView({
    stageContext: null,
    viewportTab: tab,
    ...(isRequested && { forceViewportTab: tab }),
  });
  // The chapter may have been moved or deleted since the stage was opened, so find it again.
  const chapterIndex = work && stageContext && !stageContext.isForPicture ? findTargetChapter(work, stageContext) : -1;
  if (chapterIndex >= 0) selectChapter(chapterIndex);
}

export function handleViewportTabChange(tab: ViewportTab): void {
  const { viewportTab } = getView();
  if (tab === 'play' && viewportTab === 'play') triggerSimulatorReload();
  if (viewportTab === 'stage' && tab !== 'stage') return handleExitStage(tab, false);
  if (tab === 'play') setView({ forceLeftTab: 'builtin.panel.inspector' });
  else if (tab === 'blueprint' && viewportTab === 'play' && !findSelectedNode())
    setView({ forceLeftTab: OUTLINE_PANEL });
  setView({ viewportTab: tab });
}

const OUTLINE_PANEL = 'builtin.panel.outline';

export function handleLeftActiveTabChange(panelId: string | null): void {
  const { viewportTab } = getView();
  if (panelId !== OUTLINE_PANEL || viewportTab === 'blueprint') return;
  if (viewportTab === 'stage') handleExitStage();
  else setView({ forceViewportTab: 'blueprint' });
}

/** Opens a tab of the outline panel, which is about the work as a whole. */
const showWorkPane = (forcePaneTab: string): void => setView({ forceLeftTab: OUTLINE_PANEL, forcePaneTab });

export function jumpToThemes(nodeType?: string): void {
  showWorkPane('themes');
  if (nodeType) setView({ forceThemesNodeType: nodeType });
}

let focusRequests = 0;

/** Opens the stage editor. The target's chapter is selected only when the editor is closed. */
export function showStage(request: StageEditorRequest): void {
  const target = toStageTarget(request, openDocument.current, getView().selectedChapterIndex);
  const focusRequestId = target.focusOutputId ? ++focusRequests : undefined;
  const { isForPicture } = request;
  setView({ stageContext: { ...target, focusRequestId, isForPicture }, forceViewportTab: 'stage' });
}

export function revealLocation(location: StudioLocation): void {
  const selectedNode = findSelectedNode();
  if (location.requiresSelectedNode && !selectedNode) return;
  exitFocusMode();
  if (location.viewportTab === 'stage') {
    if (selectedNode) showStage(stageOf(selectedNode));
    return;
  }
  setView({
    forcePaneTab: location.paneTabId ?? null,
    forceThemesNodeType: location.themesNodeType ?? null,
    ...(location.leftPanelId && { forceLeftTab: location.leftPanelId }),
    ...(location.viewportTab && { forceViewportTab: location.viewportTab }),
  });
}

/** Shows the canvas of the selected chapter. Drops the open stage, since closing it would select its chapter. */
const TO_CANVAS = { stageContext: null, forceViewportTab: 'blueprint' } as const;

export function showNode({ nodeId, chapterIndex }: { nodeId: string; chapterIndex: number }): void {
  const chapter = openDocument.current?.chapters[chapterIndex];
  if (!chapter || !findStoryNode(chapter, nodeId)) return;
  selectChapter(chapterIndex);
  selectNodes([nodeId]);
  setView(TO_CANVAS);
}

export function showChapter(index: number): void {
  selectChapter(index);
  selectNodes([]);
  setView(TO_CANVAS);
}

/** Makes a change that may affect any chapter, such as undo, and shows the chapter and node that it changed. */
export function followChange(change: () => void): void {
  const before = openDocument.current?.chapters ?? [];
  const { selectedChapterIndex, focusNodeSeq } = getView();
  const shown = before[selectedChapterIndex]?.unitId;
  change();
  const chapters = openDocument.current?.chapters ?? [];
  const changes = chapters.filter((chapter) => !before.includes(chapter));
  // Deleting or restoring a chapter also renumbers the others, so they don't count as changed then.
  const returned = changes.find(({ unitId }) => before.every((chapter) => chapter.unitId !== unitId));
  const staysHere = chapters.length < before.length || changes.some(({ unitId }) => unitId === shown);
  const changed = returned ?? (staysHere ? undefined : changes[0]);
  const target = chapters.findIndex(({ unitId }) => unitId === (changed?.unitId ?? shown));
  if (target >= 0) selectChapter(target);
  if (!changed) return;
  const earlier = before.find(({ unitId }) => unitId === changed.unitId);
  setView({ focusNodeId: findChangedNode(earlier, changed) ?? null, focusNodeSeq: focusNodeSeq + 1 });
}

/** Finds a node that was added or edited, or one whose connection was added or removed. */
function findChangedNode(before: PloqChapter | undefined, after: PloqChapter): string | undefined {
  const recordsOf = ({ scenes, interactions, connections }: PloqChapter) => [
    ...scenes,
    ...interactions,
    ...connections,
  ];
  const [old, current] = [new Set(before && recordsOf(before)), new Set(recordsOf(after))];
  const record = [...current].find((one) => !old.has(one)) ?? [...old].find((one) => !current.has(one));
  const nodeId = record && ('source' in record ? record.source : record.id);
  return nodeId && findStoryNode(after, nodeId)?.id;
}

/** Centres a node of the shown chapter. If the node was just created, this happens once it is drawn. */
export function focusChapterNode(nodeId: string): void {
  setView({ ...TO_CANVAS, focusNodeId: nodeId, focusNodeSeq: getView().focusNodeSeq + 1 });
}

function switchViewport({ tab }: { tab: ViewportTab }): void {
  exitFocusMode();
  setView({ forceViewportTab: tab });
}

function openInspectTarget({ target, progress }: Partial<RenderTarget>): void {
  if (!target) return;
  requestRenderTarget(target, progress);
  switchViewport({ tab: 'starmap' });
}

function toStageTarget(
  { targetType, targetId, targetLabel = '', endingVariant, focusOutputId }: StageEditorRequest,
  work: PloqSnapshot | null,
  selectedChapterIndex: number,
): StageTarget {
  const title = work?.main.meta.title ?? '';
  if (targetType === 'ending-default')
    return { targetType, targetId, targetLabel, endingVariant, chapterIndex: -1, chapterTitle: title };
  if (targetType === 'loading') {
    const place = { chapterIndex: selectedChapterIndex, chapterTitle: title || translate('canvas.work', '作品') };
    return { targetType, targetId: 'loading', targetLabel: translate('canvas.start_screen', '开始画面'), ...place };
  }
  const chapters = work?.chapters ?? [];
  const holder = chapters.findIndex(({ scenes, interactions }) =>
    [...scenes, ...interactions].some(({ id }) => id === targetId),
  );
  const chapterIndex = holder >= 0 ? holder : selectedChapterIndex;
  const chapterTitle = chapters[chapterIndex]?.title ?? '';
  const target = { targetType, targetId, targetLabel, chapterIndex, chapterTitle };
  return { ...target, endingVariant: endingVariant ?? 'failure', focusOutputId };
}

function stageOf(node: StoryNode): StageEditorRequest {
  const request = { targetId: node.id, targetLabel: node.label };
  if (!isScene(node)) return { ...request, targetType: 'interaction' };
  return { ...request, targetType: 'ending', endingVariant: node.endingType === 'victory' ? 'victory' : 'failure' };
}

/** Handles the window events that navigate in the workbench. Call it once in each window. */
export function useWorkbenchNavigation(): void {
  useWindowRequest('open-stage-editor', showStage);
  useWindowRequest(REVEAL_STUDIO_LOCATION_EVENT, revealLocation);
  useWindowRequest('vts:view-select-node', showNode);
  useWindowRequest('vts:view-switch-viewport', switchViewport);
  useWindowRequest('vts:open-inspect-target', openInspectTarget);
}

/** Handles a window event's detail; an event without one is ignored. */
export function useWindowRequest<Detail>(name: string, serve: (detail: Detail) => void): void {
  useEffect(() => {
    const listener = (event: Event) => {
      const { detail } = event as CustomEvent<Detail | null>;
      if (detail) serve(detail);
    };
    window.addEventListener(name, listener);
    return () => window.removeEventListener(name, listener);
  }, [name, serve]);
}
