/*
 * Supplies the tab frame with its views and ties it to the view state. State flows down as flags
 * and elements; tab changes, the focus mode and the console come back through callbacks. The
 * canvas shows one chapter, while the simulator gets the whole shown work. Requests such as
 * forcing a tab or focusing a node are fields of the view state that the receiver clears through a
 * callback once it has used them.
 */
import { lazy, Suspense } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { Canvas } from '#studio/canvas-nodes/canvas/Canvas.tsx';
import { CanvasEmptyState } from '#studio/components/CanvasEmptyState.tsx';
import { ViewportLoading } from '#studio/components/ViewportLoading.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ConsolePanel } from '#studio/layout/frame/ConsolePanel.tsx';
import { ViewportTabs } from '#studio/layout/frame/ViewportTabs.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { useChapterSnapshot } from '#studio/state/document/derived.ts';
import { useDocumentView, useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { browserWorks } from '#studio/state/document/usePloqProject.ts';
import { useChapterEditor } from '#studio/state/edits/useChapterEditor.ts';
import { handleViewportTabChange } from '#studio/state/view/navigation.ts';
import { getView, setView, toggleConsole, toggleFocusMode, useView } from '#studio/state/view/viewState.ts';

/**
 * Unlike the canvas, which is imported statically, these views are fetched when they are first
 * rendered. Each therefore needs a Suspense boundary where it is used.
 */
const Sandbox = lazy(async () => ({ default: (await import('#studio/layout/simulator/Sandbox.tsx')).Sandbox }));
const SkinPreview = lazy(async () => ({
  default: (await import('#studio/layout/skin-preview/StarChartEditorView.tsx')).StarChartEditorView,
}));
const StageViewEditor = lazy(async () => ({
  default: (await import('#studio/layout/stage/StageViewEditor.tsx')).StageViewEditor,
}));
const ResourcePreviewPanel = lazy(async () => ({
  default: (await import('#studio/viewers/ResourcePreviewPanel.tsx')).ResourcePreviewPanel,
}));
const MediaEditWorkbench = lazy(async () => ({
  default: (await import('#studio/image-editor/MediaEditWorkbench.tsx')).MediaEditWorkbench,
}));

/** Puts the views of the work into the tabs in the middle of the workbench. */
export function Viewport({ assetResolverVersion }: { assetResolverVersion: number }) {
  // The hooks inside this JSX run on each render in a fixed order, so none of them may be moved
  // into a condition. The flags say only whether something is there: going from one stage to
  // another leaves hasStageContext true. Setting forceViewportTab back to null ends the request,
  // so that the same tab can be forced again later.
  return (
    <ViewportTabs
      canvasNode={<ChapterCanvas assetResolverVersion={assetResolverVersion} />}
      sandboxNode={<Simulator />}
      starmapNode={
        <Suspense>
          <SkinPreview />
        </Suspense>
      }
      stageNode={
        <Suspense fallback={<ViewportLoading target="stage" />}>
          <StageViewEditor />
        </Suspense>
      }
      hasStageContext={useView((view) => view.stageContext !== null)}
      previewNode={
        <Suspense fallback={<ViewportLoading target="preview" />}>
          <ResourcePreviewPanel />
        </Suspense>
      }
      hasPreviewAsset={useView((view) => view.previewAsset !== null)}
      mediaEditNode={
        <Suspense fallback={<ViewportLoading target="media-edit" />}>
          <MediaEditWorkbench />
        </Suspense>
      }
      hasMediaEditAsset={useView((view) => view.mediaEditAsset !== null)}
      consoleNode={<ConsolePanel transpileError={useDocumentView((view) => view.transpileError)} />}
      forceTab={useView((view) => view.forceViewportTab)}
      onForceTabConsumed={() => setView({ forceViewportTab: null })}
      onTabChange={handleViewportTabChange}
      focusMode={useView((view) => view.focusMode)}
      onToggleFocus={toggleFocusMode}
      consoleVisible={useView((view) => view.consoleVisible)}
      onToggleConsole={toggleConsole}
    />
  );
}

/**
 * The work is read here and not in Viewport, so that a change of it renders the simulator without
 * rendering the whole frame of tabs for its sake.
 */
function Simulator() {
  return (
    <Suspense fallback={<ViewportLoading target="simulator" />}>
      <Sandbox snapshot={useShownWork()} projectRoot={useOpenWork().projectRoot} />
    </Suspense>
  );
}

// Define these functions outside the component: with new ones on each render, the canvas would render again too.
const countNodeClick = () => setView({ nodeClickToken: getView().nodeClickToken + 1 });
/**
 * Resets only the id of the requested node; focusNodeSeq keeps its value.
 */
const clearFocusRequest = () => setView({ focusNodeId: null });

/**
 * The browser's canvas when there is no chapter to show. The hint depends on whether somebody is
 * signed in: a user is told to open or import a work, anybody else to log in.
 */
function EmptyBrowserCanvas() {
  const { t } = useLanguage();
  const { user, loading: isLookingForUser } = useAuth();
  const { loading, loadError } = useSignalStore(browserWorks.state);
  const hint = user
    ? t('canvas.empty_browser_hint', '在「菜单」中打开已有作品，或导入作品包')
    : t('auth.login_to_begin', '登录后开始创作');
  // While the user is still being looked up, the hint is already the one for logging in, because
  // user is empty. Loading must therefore cover that time as well as the loading of the works, so
  // that the view can tell a wait from a missing login.
  return <CanvasEmptyState loading={loading || isLookingForUser} loadError={loadError} hint={hint} />;
}

/**
 * Brings together the shown work, the selected chapter and the requests from the view state for
 * the canvas. Two snapshots are passed on: the derived one with the chapter to draw, and the whole
 * work, from which connections beyond this chapter can be seen.
 */
function ChapterCanvas({ assetResolverVersion }: { assetResolverVersion: number }) {
  const { projectRoot } = useOpenWork();
  const snapshot = useShownWork();
  const editor = useChapterEditor();
  const chapterIndex = useView((view) => view.selectedChapterIndex);
  // The tab of the canvas is called "blueprint" in the view state.
  const isActive = useView((view) => view.viewportTab === 'blueprint');
  const focusNodeId = useView((view) => view.focusNodeId);
  const focusNodeSeq = useView((view) => view.focusNodeSeq);
  const chapterSnapshot = useChapterSnapshot(snapshot, chapterIndex);
  // This return must stay below the hooks, since a chapter can appear or vanish between renders.
  // The desktop gets a plain empty canvas; in the browser the login and the list of works decide
  // what is shown.
  if (!chapterSnapshot) return isDesktopRuntime() ? <CanvasEmptyState loading={false} /> : <EmptyBrowserCanvas />;
  // The chapter's unitId as the key gives each chapter a fresh canvas, so state inside it doesn't
  // carry over to another chapter, while edits within a chapter keep the instance. The two indexes
  // differ: with chapterIndex 2, the key still comes from entry 0, because the derived snapshot is
  // made for the selected chapter, whereas chapterIndex counts in the whole work.
  return (
    <Canvas
      key={chapterSnapshot.chapters[0]?.unitId}
      snapshot={chapterSnapshot}
      connectivitySnapshot={snapshot}
      {...{ chapterIndex, editor, isActive, projectRoot, assetResolverVersion, focusNodeId, focusNodeSeq }}
      onNodeClick={countNodeClick}
      onFocusNodeConsumed={clearFocusRequest}
    />
  );
}
