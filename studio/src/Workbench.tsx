import { lazy, Suspense, useCallback, useState } from 'react';
import { resolveActiveTheme } from '#schema';
import { useLanguage } from './auth/language.tsx';
import { Canvas } from './Canvas/index.ts';
import { CanvasEmptyState } from './components/CanvasEmptyState.tsx';
import { ViewportLoading } from './components/ViewportLoading.tsx';
import { registerBuiltinHostInspectors } from './extensibility/hostInspector/index.ts';
import { panelRegistry } from './extensibility/registries/index.ts';
import { ConsolePanel } from './layout/ConsolePanel.tsx';
import { registerBuiltinPanels } from './layout/sidebar/builtinPanels.tsx';
import { AgentSidebar, LeftSidebar } from './layout/sidebar/index.ts';
import { StatusBar } from './layout/StatusBar.tsx';
import { type ProjectOperations, TopBar } from './layout/TopBar/index.ts';
import { ViewportTabs } from './layout/ViewportTabs.tsx';
import { openNewWindow } from './lifecycle.ts';
import type { FocusRequest, WorkbenchNavigation } from './navigation.ts';
import type { PreviewController } from './preview.ts';
import type { StudioState } from './state/document/useStudioState.ts';

const Sandbox = lazy(async () => ({ default: (await import('./layout/simulator/Sandbox.tsx')).Sandbox }));

// Before any view looks for them.
registerBuiltinHostInspectors();
registerBuiltinPanels(panelRegistry);

export interface WorkbenchProps {
  studio: StudioState;
  projectRoot: string | null;
  /** Changes when the work's media have other addresses. */
  assetResolverVersion: number;
  operations: ProjectOperations;
  navigation: WorkbenchNavigation;
  preview: PreviewController;
  focusRequest: FocusRequest;
}

/** The frame in which authors edit the open work. */
export function Workbench(props: WorkbenchProps) {
  const { studio, projectRoot } = props;
  const { t } = useLanguage();
  // Another work starts with its own panel and tab.
  const projectKey = projectRoot ?? studio.snapshot?.main.meta.bundleId ?? null;
  const { selectedChapterIndex: index } = studio;
  const chapter = studio.snapshot?.chapters[index];
  /** Also a click on the node that is selected already opens its inspector. */
  const [nodeClickToken, setNodeClickToken] = useState(0);
  const countNodeClick = useCallback(() => setNodeClickToken((clicks) => clicks + 1), []);
  return (
    <div className="flex h-full flex-col">
      <WorkbenchTopBar {...props} />
      <div className="flex min-h-0 flex-1">
        <WorkPanels key={`left-${projectKey}`} {...props} nodeClickToken={nodeClickToken} />
        <Viewport key={`tabs-${projectKey}`} {...props} onNodeClick={countNodeClick} />
        <AgentSidebar
          forcedCollapse={studio.focusMode}
          onExitFocus={() => exitFocus(studio)}
          snapshot={studio.snapshot}
          onUpdateSnapshot={studio.updateSnapshot}
          selectedChapterIndex={index}
          isStageMode={studio.viewportTab === 'stage'}
          projectRoot={projectRoot}
        />
      </div>
      <StatusBar
        projectName={studio.projectName}
        nodeCount={studio.nodeCount}
        edgeCount={studio.edgeCount}
        formattedTotalDuration={studio.formattedTotalDuration}
        formattedMaxPathDuration={studio.formattedMaxPathDuration}
        currentChapterLabel={
          chapter && (chapter.title || chapter.label || t('statusbar.chapter_n', '第 {n} 章', { n: index + 1 }))
        }
        chapters={studio.snapshot?.chapters}
        selectedChapterIndex={index}
        onSelectChapter={studio.setSelectedChapterIndex}
      />
    </div>
  );
}

/** The console stays as it is now, whatever it was before focus mode. */
function exitFocus({ consoleVisibleBeforeFocusRef, setFocusMode }: StudioState): void {
  consoleVisibleBeforeFocusRef.current = null;
  setFocusMode(false);
}

function WorkbenchTopBar({ studio, projectRoot, operations }: WorkbenchProps) {
  const chapter = studio.chapterSnapshot?.chapters[0];
  return (
    <TopBar
      projectName={studio.projectName}
      snapshot={studio.snapshot}
      projectRoot={projectRoot}
      hasProject={studio.snapshot !== null}
      hasResult={studio.vtsResult !== null}
      loading={studio.loading}
      currentChapterUnitId={chapter?.unitId ?? null}
      currentChapterLabel={chapter?.label ?? ''}
      consoleVisible={studio.consoleVisible}
      onToggleConsole={() => studio.setConsoleVisible((isVisible) => !isVisible)}
      onRenameProject={operations.handleRenameProject}
      onOpenProjectFolder={operations.handleOpenProjectFolder}
      onCloseProject={operations.handleCloseProject}
      onNewWindow={openNewWindow}
      onPickPloq={operations.handleImportPloq}
      onDownloadPloq={operations.handleExportPloq}
      onExportBuildDist={operations.handleExportBuildDist}
      onPackageAndroid={operations.handlePackageAndroid}
      onClearProject={studio.clearProject}
      onRestoreRecycleBinEntry={studio.handleRestoreRecycleBinEntry}
    />
  );
}

/** The panels to the left edit everything about the work that isn't drawn on the canvas. */
function WorkPanels({
  studio,
  projectRoot,
  navigation,
  preview,
  focusRequest,
  nodeClickToken,
}: WorkbenchProps & { nodeClickToken: number }) {
  const { snapshot } = studio;
  const themes = snapshot?.main.themes;

  const selectChapter = (index: number) => {
    studio.setSelectedChapterIndex(index);
    studio.setSelectedNode(null);
    studio.setSelectedNodeIds([]);
    focusRequest.clear();
    studio.setForceViewportTab('blueprint');
  };
  const focusChapterNode = (nodeId: string) => {
    studio.setForceViewportTab('blueprint');
    focusRequest.ask(nodeId);
  };
  const jumpToThemes = (nodeType?: string) => {
    studio.setForceLeftTab('builtin.panel.outline');
    studio.setForcePaneTab('themes');
    if (nodeType) studio.setForceThemesNodeType(nodeType);
  };

  return (
    <LeftSidebar
      projectRoot={projectRoot}
      snapshot={snapshot}
      forcedCollapse={studio.focusMode}
      onExitFocus={() => exitFocus(studio)}
      viewportTab={studio.viewportTab}
      onActiveTabChange={navigation.handleLeftActiveTabChange}
      forceActiveTab={studio.forceLeftTab}
      onForceActiveTabConsumed={() => studio.setForceLeftTab(null)}
      forcePaneTab={studio.forcePaneTab}
      onForcePaneTabConsumed={() => studio.setForcePaneTab(null)}
      forceThemesNodeType={studio.forceThemesNodeType}
      onForceThemesNodeTypeConsumed={() => studio.setForceThemesNodeType(null)}
      selectedNode={studio.selectedNode}
      selectedNodeIds={studio.selectedNodeIds}
      nodeClickToken={nodeClickToken}
      onSelectNode={studio.handleSelectNode}
      onClearSelection={() => studio.setSelectedNodeIds([])}
      selectedChapterIndex={studio.selectedChapterIndex}
      onSelectChapter={selectChapter}
      onFocusChapterNode={focusChapterNode}
      onJumpToThemes={jumpToThemes}
      variablesRows={studio.rows.variablesRows}
      itemsRows={studio.rows.itemsRows}
      defaultScreenOrientation={snapshot?.main.meta.screenOrientation}
      baseTheme={resolveActiveTheme(themes, 'interaction')}
      baseEndingTheme={resolveActiveTheme(themes, 'ending')?.ending}
      previewAsset={preview.previewAsset}
      previewUrl={preview.previewUrl}
      onPreviewFile={preview.handlePreviewFile}
      onPreviewRemote={preview.handlePreviewRemote}
      onResetPreview={preview.resetPreview}
      onUpdateSnapshot={studio.updateSnapshot}
      onUpdateMeta={studio.handleUpdateMeta}
      onUpdateMain={studio.handleUpdateMain}
      onUpdateVariables={studio.handleUpdateVariables}
      onUpdateMarkdown={studio.handleUpdateMarkdown}
      onUpdateResources={studio.handleUpdateResources}
      onDeleteVariableCascade={studio.handleDeleteVariableCascade}
      onDeletePropCascade={studio.handleDeletePropCascade}
      onAddChapter={studio.handleAddChapter}
      onDeleteChapter={studio.handleDeleteChapter}
      onUpdateChapter={studio.handleUpdateChapterData}
      onReorderChapter={studio.handleReorderChapters}
      onUpdateNode={studio.handleUpdateNodeData}
      onDeleteNode={studio.handleDeleteNode}
    />
  );
}

function Viewport(props: WorkbenchProps & { onNodeClick: () => void }) {
  const { studio, navigation } = props;
  return (
    <ViewportTabs
      canvasNode={studio.chapterSnapshot ? <ChapterCanvas {...props} /> : <CanvasEmptyState {...studio} />}
      sandboxNode={
        <Suspense fallback={<ViewportLoading target="simulator" />}>
          <Sandbox snapshot={studio.snapshot} projectRoot={props.projectRoot} />
        </Suspense>
      }
      consoleNode={<ConsolePanel transpileError={studio.transpileError} />}
      forceTab={studio.forceViewportTab}
      onForceTabConsumed={() => studio.setForceViewportTab(null)}
      onTabChange={navigation.handleViewportTabChange}
      focusMode={studio.focusMode}
      onToggleFocus={studio.handleToggleFocus}
      consoleVisible={studio.consoleVisible}
      onToggleConsole={() => studio.setConsoleVisible((isVisible) => !isVisible)}
    />
  );
}

/** Draws itself anew only when one of these changes. */
function ChapterCanvas({
  studio,
  projectRoot,
  assetResolverVersion,
  focusRequest,
  onNodeClick,
}: WorkbenchProps & { onNodeClick: () => void }) {
  return (
    <Canvas
      key={studio.selectedChapterIndex}
      snapshot={studio.chapterSnapshot}
      connectivitySnapshot={studio.snapshot}
      chapterIndex={studio.selectedChapterIndex}
      view={studio.canvasView}
      isActive={studio.viewportTab === 'blueprint'}
      projectRoot={projectRoot}
      assetResolverVersion={assetResolverVersion}
      onSelectNode={studio.handleSelectNode}
      onSelectedNodeIdsChange={studio.setSelectedNodeIds}
      onNodeClick={onNodeClick}
      onAddNode={studio.handleAddNode}
      onUpdateNode={studio.handleUpdateNodeData}
      onDeleteNode={studio.handleDeleteNode}
      onDeleteNodes={studio.handleDeleteNodes}
      onUpdateConnections={studio.handleUpdateChapterConnections}
      onUpdateNodePositions={studio.handleUpdateNodePositions}
      onCopyNodes={studio.handleCopyNodes}
      onPasteNodes={studio.handlePasteNodes}
      onDuplicateNodes={studio.handleDuplicateNodes}
      onBatchUpdateZoneMusic={studio.handleBatchUpdateZoneMusic}
      onBatchUpdateGroupName={studio.handleBatchUpdateGroupName}
      focusNodeId={focusRequest.nodeId}
      focusNodeSeq={focusRequest.seq}
      onFocusNodeConsumed={focusRequest.clear}
    />
  );
}
