/*
 * Shows one chapter's story as an editable graph of cards and lines. The snapshot is built into a
 * graph, which `useCanvasGraphSync` gets together with the live canvas, and React Flow draws its
 * lines from the live stores and its cards from the gesture hook. Moves, sizes and selection that
 * the library reports go back into those stores, while edits to the story go out through `editor`.
 * The hooks share one `canvas` object, and some pass their results on to later ones, so the order
 * of the calls matters.
 */
import { Controls, ReactFlow, SelectionMode } from '@xyflow/react';
import clsx from 'clsx';
import { memo, type MouseEvent, type PointerEvent, useCallback, useEffect, useMemo, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { setCanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { CanvasCullingScope } from '../culling/softCulling.tsx';
import { edgeTypes } from '../graph/CustomEdge.tsx';
import { buildGraph, getVisibleCanvasChapter } from '../graph/model.ts';
import { MapViewContext } from '../nodes/mapView.ts';
import { canvasNodeTypes } from '../nodes/StoryNode.tsx';
import { useCanvasAddBranch } from './addBranch.ts';
import { AssetDropHintOverlay, useCanvasAssetDrop } from './assetDrop.tsx';
import { useCanvasBatchDialogs } from './batchDialogs.tsx';
import { useCanvasConnections } from './connections.ts';
import { CanvasContextMenu, useCanvasContextMenu } from './contextMenu.tsx';
import { CanvasChapterEmptyState, useEmptyChapterCanvas } from './emptyChapter.tsx';
import { useCanvasFlowHandlers } from './flowHandlers.ts';
import {
  CANVAS_VIRTUALIZE_NODE_LIMIT,
  CLICK_TOLERANCE,
  FIT_VIEW,
  MAX_ZOOM,
  MIN_ZOOM,
  MULTI_SELECTION_KEYS,
  PAN_ON_DRAG,
  PRO_OPTIONS,
} from './flowOptions.ts';
import { useCanvasGestureFreeze } from './gestureFreeze.ts';
import { useCanvasGraphSync } from './graphSync.ts';
import { useCanvasKeyboardShortcuts } from './keyboardShortcuts.ts';
import { type LiveCanvas, useLiveCanvas } from './liveCanvas.ts';
import { addNodeInView, keepSelectedInView, showNewNodes } from './nodesInView.ts';
import { CanvasNodeUpdateContext } from './nodeUpdate.ts';
import { CanvasOnboarding, useCanvasOnboardingGate } from './onboarding.tsx';
import { findOpeningScene } from './openingScene.ts';
import type { CanvasProps } from './props.ts';
import { CanvasQuickFinder } from './quickFinder.tsx';
import { useCanvasRightDragPan } from './rightDragPan.ts';
import { type SelectionReport, useCanvasSelectionSync } from './selectionSync.ts';
import { SlidingPan } from './slidingPan.ts';
import { SnappingConnectionLine } from './snapping.tsx';
import { ZoomTitleVars } from './titleZoom.tsx';
import { CanvasToolbar } from './toolbar.tsx';
import { forgetEstimatedHandles } from './undrawnNodes.ts';
import { useCanvasConnectivity } from './useCanvasConnectivity.ts';
import { CanvasViewport } from './viewport.tsx';

/** The story graph of one chapter, where authors build their story. Use a new canvas (a new `key`) for each chapter. */
export const Canvas = memo(function Canvas(props: CanvasProps) {
  const { t } = useLanguage();
  // The graph is a component of its own, so its many hooks run only when there is a snapshot. If
  // the snapshot goes away, that component unmounts and its local state, such as an open finder,
  // is lost.
  if (props.snapshot) return <ChapterCanvas {...props} snapshot={props.snapshot} />;
  return (
    <div className="pillar canvas-pillar flex h-full flex-col items-center justify-center gap-2">
      <p className="text-xl">{t('canvas.placeholder_title', '剧情画布')}</p>
      <p className="text-muted">{t('canvas.placeholder_hint', '尚未加载项目数据。')}</p>
    </div>
  );
});

function ChapterCanvas(props: CanvasProps & { snapshot: PloqSnapshot }) {
  const { snapshot, editor, isActive, view } = props;
  // Handlers that are made once can still ask this object for the props and the stores at the
  // moment they run, so they need no rebuilding on each render.
  const canvas = useLiveCanvas(props);
  // `onInit` below puts the library's instance into this store. Reading it as a signal renders the
  // canvas again at that point, which is what lets the measuring further down begin.
  const flow = useSignalStore(canvas.flow);
  const [isReady, setIsReady] = useState(false);
  // `CanvasViewport` calls this through `onReady`. Until then the flow carries the class
  // `canvas-viewport-initializing`. The cards go through `forgetEstimatedHandles` first, so that
  // this is done by the time the class comes off.
  const showCanvas = useCallback(() => {
    canvas.nodes.set(forgetEstimatedHandles);
    setIsReady(true);
  }, [canvas]);
  const [isFinderOpen, setIsFinderOpen] = useState(false);
  // The updater form needs no current value, so one function serves the toolbar and the keyboard
  // shortcut for as long as the canvas is mounted.
  const toggleFinder = useCallback(() => setIsFinderOpen((isOpen) => !isOpen), []);
  const closeFinder = useCallback(() => setIsFinderOpen(false), []);

  // Has to come before the graph is built, because `buildGraph` takes `handleDeleteEdge`. The
  // remaining handlers are spread onto the flow as they are, so a new field in the hook's result
  // reaches the library as a prop unless it is taken out here.
  const { connectingHandleType, handleDeleteEdge, ...connecting } = useCanvasConnections(canvas);
  const built = useBuiltGraph(props, handleDeleteEdge);
  // A chapter with exactly as many cards as the limit still draws them all; with one more, the
  // library draws only those in view.
  const isLargeChapter = built.nodes.length > CANVAS_VIRTUALIZE_NODE_LIMIT;
  // `ZoomTitleVars` sets this from inside the flow. The context then carries it down to the cards,
  // whose connection handles leave out their plus buttons.
  const [isMapView, setIsMapView] = useState(false);
  // The library gets its cards from this hook and not straight from `canvas.nodes`. The same hook
  // hears when a move of the view starts and ends.
  const { renderableNodes, ...gestures } = useCanvasGestureFreeze(canvas);
  const selection = useCanvasSelectionSync(canvas);
  const { handleFormatLayout } = useCanvasGraphSync(canvas, built);
  const edges = useSignalStore(canvas.edges);
  const changes = useLiveChanges(canvas, selection);

  const menu = useCanvasContextMenu(canvas, isActive);
  const { consumeRightDrag } = useCanvasRightDragPan();
  const flowHandlers = useCanvasFlowHandlers({ canvas, menu, gestures, consumeRightDrag });
  // In an empty chapter panning, zooming, drag selection and the control buttons are all off, and
  // the empty state takes the place of the onboarding.
  const isEmpty = useEmptyChapterCanvas(snapshot, flow);
  useCanvasKeyboardShortcuts({ canvas, props, nodeCount: built.nodes.length, onOpenFind: toggleFinder });
  const { dragZone, dropZoneRef, dragHandlers } = useCanvasAssetDrop(canvas);
  const { dialogsElement, setZoneMusicTargets, setGroupNameTargets } = useCanvasBatchDialogs(props);
  const onAddBranch = useCanvasAddBranch(canvas);
  // Kept the same between renders, since the effect that registers the commands lists it and would
  // otherwise run again each time.
  const addNode = useMemo(() => addNodeInView(canvas), [canvas]);
  useEffect(() => keepSelectedInView(canvas), [canvas]);
  useEffect(() => {
    // What the registration returns goes to React as the cleanup, so it runs before newer handlers
    // are set and when the canvas unmounts.
    return setCanvasCommandHandlers({
      onAddNode: addNode,
      onShowNodes: (ids) => showNewNodes(canvas, ids),
      onDeleteNode: editor.deleteNode,
      onDeleteNodes: editor.deleteNodes,
      onAddBranch,
      onBatchZoneMusic: setZoneMusicTargets,
      onBatchGroupName: setGroupNameTargets,
    });
  }, [canvas, addNode, editor, onAddBranch, setZoneMusicTargets, setGroupNameTargets]);
  const onboarding = useCanvasOnboardingGate();
  const controlLabels = useControlLabels();
  const addScene = useCallback(() => addNode('scene'), [addNode]);
  const addInteraction = useCallback(() => addNode('interaction'), [addNode]);
  // Being the active tab is not enough: the measuring also waits for the library's instance, so a
  // canvas that is active from the start measures only after `onInit`.
  useMeasureOnActivation(isActive && flow !== null);

  return (
    <div className="pillar canvas-pillar flex h-full min-h-0 flex-col">
      <div
        ref={dropZoneRef}
        className={clsx(
          'canvas-wrap',
          view === '2.5d' && 'is-2-5d',
          connectingHandleType && `is-connecting is-connecting-${connectingHandleType}`,
        )}
        data-right-drag-pan-zone="true"
        onPointerDownCapture={letGoOfSelectedText}
        onMouseDown={keepFromSelectingText}
        onDoubleClick={menu.onPaneDoubleClick}
        {...dragHandlers}
      >
        <AssetDropHintOverlay zone={dragZone} />
        {isEmpty && <CanvasChapterEmptyState onAddScene={addScene} onAddInteraction={addInteraction} />}
        {!isEmpty && !onboarding.onboardingDismissed && (
          <CanvasOnboarding
            snapshot={snapshot}
            onAddScene={addScene}
            onDismiss={onboarding.dismissOnboarding}
            onComplete={onboarding.handleOnboardingComplete}
          />
        )}
        <CanvasToolbar onFormatLayout={handleFormatLayout} onToggleFinder={toggleFinder} />
        <CanvasQuickFinder canvas={canvas} open={isFinderOpen} onClose={closeFinder} />
        <CanvasCullingScope>
          <CanvasNodeUpdateContext value={editor.updateNodeData}>
            <MapViewContext value={isMapView}>
              <ReactFlow
                nodes={renderableNodes}
                edges={edges}
                className={isReady ? undefined : 'canvas-viewport-initializing'}
                data-map={isMapView || undefined}
                data-shows-selected
                nodeTypes={canvasNodeTypes}
                edgeTypes={edgeTypes}
                onlyRenderVisibleElements={isLargeChapter}
                connectionLineComponent={SnappingConnectionLine}
                connectionRadius={40}
                minZoom={MIN_ZOOM}
                maxZoom={MAX_ZOOM}
                elevateNodesOnSelect={false}
                selectionMode={SelectionMode.Partial}
                selectionOnDrag={!isEmpty}
                panOnDrag={!isEmpty && PAN_ON_DRAG}
                paneDragThreshold={CLICK_TOLERANCE}
                zoomOnScroll={!isEmpty}
                zoomOnPinch={!isEmpty}
                zoomOnDoubleClick={false}
                // Turns off most of the library's keys, since the studio has its own shortcuts.
                disableKeyboardA11y
                nodesFocusable={false}
                edgesFocusable={false}
                deleteKeyCode={null}
                selectionKeyCode={null}
                multiSelectionKeyCode={MULTI_SELECTION_KEYS}
                // The library catches this key in the whole window, so it is off while another tab hides the canvas.
                panActivationKeyCode={isEmpty || !isActive ? null : 'Space'}
                proOptions={PRO_OPTIONS}
                ariaLabelConfig={controlLabels}
                onInit={canvas.flow.set}
                onMoveStart={gestures.handleMoveStart}
                onMoveEnd={gestures.handleMoveEnd}
                onSelectionStart={selection.handleSelectionStart}
                onSelectionEnd={selection.handleSelectionEnd}
                {...connecting}
                {...changes}
                {...flowHandlers}
              >
                <CanvasViewport
                  isActive={isActive}
                  expectedNodeCount={built.nodes.length}
                  findFirstScene={() => findOpeningScene(getVisibleCanvasChapter(snapshot))}
                  focusNodeId={props.focusNodeId}
                  focusNodeSeq={props.focusNodeSeq}
                  onReady={showCanvas}
                  onFocusNodeConsumed={props.onFocusNodeConsumed}
                />
                <Controls
                  position="bottom-left"
                  showInteractive={false}
                  showZoom={!isEmpty}
                  showFitView={!isEmpty}
                  fitViewOptions={FIT_VIEW}
                />
                <SlidingPan isLargeChapter={isLargeChapter} />
                <ZoomTitleVars isLargeChapter={isLargeChapter} onMapView={setIsMapView} />
              </ReactFlow>
            </MapViewContext>
          </CanvasNodeUpdateContext>
        </CanvasCullingScope>
        <CanvasContextMenu canvas={canvas} />
        {dialogsElement}
      </div>
    </div>
  );
}

/** Clears the text selection, so that the next copy takes the nodes and not that text. */
function letGoOfSelectedText({ target }: PointerEvent): void {
  // Runs in the capture phase, so it works even where a card stops the event. Presses outside the
  // flow itself, such as in the finder or the toolbar, leave the selection alone.
  if ((target as Element).closest('.react-flow')) getSelection()?.removeAllRanges();
}

/** Stops a double click on the canvas from selecting text in the panel beside it. */
function keepFromSelectingText(event: MouseEvent): void {
  // `detail` counts the clicks: the first press has 1 and goes through as usual, the second has 2
  // and is stopped. Inputs are left out, so a double click there still selects a word.
  if (event.detail > 1 && !(event.target as Element).matches('input')) event.preventDefault();
}

/**
 * Builds the graph again only when one of its inputs changes. `handleDeleteEdge` is one of them,
 * so a handler that was new on each render would rebuild the whole graph each time.
 */
function useBuiltGraph(
  { snapshot, connectivitySnapshot, chapterIndex, assetResolverVersion }: CanvasProps,
  handleDeleteEdge: Parameters<typeof buildGraph>[2],
) {
  const { connectivitySource, connectivityColors } = useCanvasConnectivity(connectivitySnapshot, assetResolverVersion);
  // If `snapshot` is the whole work, draws the version from which its colours are computed.
  const shown = snapshot === connectivitySnapshot ? connectivitySource : snapshot;
  // `buildGraph` does not take `assetResolverVersion`. It is in the result and in the dependencies
  // so that a new version gives a new object even when nothing in the story has changed.
  return useMemo(
    () => ({ ...buildGraph(shown, null, handleDeleteEdge, connectivityColors, chapterIndex), assetResolverVersion }),
    [shown, handleDeleteEdge, connectivityColors, chapterIndex, assetResolverVersion],
  );
}

type Flow = typeof ReactFlow;
/**
 * Takes the handler types from the component's own props. They are optional there, and `Required`
 * removes the `undefined`, so the handlers below get their `changes` argument typed.
 */
type FlowChanges = Required<Pick<Parameters<Flow>[0], 'onNodesChange' | 'onEdgesChange'>>;

/** The handlers that apply what the library reports of cards and lines, such as moves, sizes and selection. */
function useLiveChanges({ nodes, edges }: LiveCanvas, { reportSelection, isSelecting }: SelectionReport) {
  // Made once and never replaced, so the library sees the same handlers on each render. They hold
  // the stores and selection functions of the first render, which therefore have to stay valid
  // while the canvas is mounted.
  const [handlers] = useState(() => ({
    onNodesChange: ((changes) => {
      // Works on the list that the store holds now and not on the one last drawn, so two reports
      // between renders add up instead of the second undoing the first.
      nodes.set((list) => changes.applyTo(list) as typeof list);
      // Comes after the store is updated, so whoever reads the cards in answer to the report finds
      // the new selection. A drag that only changes positions reports nothing.
      if (changes.getByType('select').length > 0) reportSelection();
    }) satisfies FlowChanges['onNodesChange'],
    // A marquee selects only nodes: their lines are moved and deleted with them anyway.
    onEdgesChange: ((changes) => {
      // While the marquee is being drawn, every change to the lines is dropped here, not only
      // those of their selection.
      if (!isSelecting()) edges.set((list) => changes.applyTo(list) as typeof list);
    }) satisfies FlowChanges['onEdgesChange'],
  }));
  return handlers;
}

function useControlLabels() {
  const { t } = useLanguage();
  // The labels use the translation keys of the matching shortcuts, so a button and its shortcut go
  // by the same name. The memo keeps the object the same until the language function changes.
  return useMemo(
    () => ({
      'controls.zoomIn.ariaLabel': t('shortcuts.action.canvas_zoom_in', '放大画布'),
      'controls.zoomOut.ariaLabel': t('shortcuts.action.canvas_zoom_out', '缩小画布'),
      'controls.fitView.ariaLabel': t('shortcuts.action.canvas_fit_view', '适应视图'),
    }),
    [t],
  );
}

/** Lets the canvas measure itself when its tab is shown, since a hidden tab has no size. */
function useMeasureOnActivation(isShown: boolean): void {
  useEffect(() => {
    if (!isShown) return undefined;
    // The event goes to the whole window, so other listeners for `resize` hear it too. The delay
    // gives the tab time to get its size.
    const timer = setTimeout(() => window.dispatchEvent(new Event('resize')), 60);
    // A tab that is shown and hidden again after 40 ms sends no event; showing it once more starts
    // a new wait of 60 ms.
    return () => clearTimeout(timer);
  }, [isShown]);
}
