import { useCallback, useEffect, useState } from 'react';
import { isDesktopRuntime } from './auth/bundleFiles.ts';
import { useDialog } from './auth/dialogs.tsx';
import { useProjectRootState } from './auth/projectRoot.tsx';
import { Notices } from './components/notice.tsx';
import { setDialogPush } from './extensibility/registries/index.ts';
import { useProjectOperations } from './layout/TopBar/index.ts';
import { useShownContext, useStudioContextMirrors, useStudioGlobalShortcuts } from './lifecycle.ts';
import { useWorkbenchNavigation } from './navigation.ts';
import { useCloseHandshake, useNamedProject, useProjectFolderTitle, useProjectFolderWatch } from './openProject.ts';
import { usePreviewAssetController } from './preview.ts';
import { useProjectAssetResolvers } from './state/document/useProjectAssetResolvers.ts';
import { useStudioState } from './state/document/useStudioState.ts';
import { type OpenedProject, useProjectAutosave } from './state/saving/index.ts';
import { WelcomeScreen } from './templates/start-page/WelcomeScreen.tsx';
import { Workbench } from './Workbench.tsx';

/** The start page until a work is open, then the workbench. A plain browser has its one work and no start page. */
export function App() {
  const desktopMode = isDesktopRuntime();
  const { push } = useDialog();
  const [projectRoot, setProjectRoot] = useProjectRootState();
  const studio = useStudioState();
  const { snapshot, snapshotRef, updateSnapshot, selectedChapterIndex } = studio;

  useEffect(() => setDialogPush(push), [push]);
  useShownContext(studio);
  useStudioContextMirrors(studio);
  const navigation = useWorkbenchNavigation(studio);
  const chapterTitle = snapshot?.chapters[selectedChapterIndex]?.title ?? '';
  const preview = usePreviewAssetController({ ...studio, projectRoot, chapterTitle });

  useEffect(() => {
    if (desktopMode) void globalThis.vantoroDesktop?.notifyAppReady();
  }, [desktopMode]);
  useProjectAssetResolvers(desktopMode, projectRoot);
  useProjectFolderWatch(desktopMode, projectRoot);
  useProjectAutosave(desktopMode, projectRoot, snapshot);
  useCloseHandshake(desktopMode, projectRoot, snapshotRef);
  useProjectFolderTitle(desktopMode, projectRoot, snapshot?.main.meta.title);

  const openProject = useCallback(
    (project: OpenedProject) => {
      updateSnapshot(project.snapshot);
      setProjectRoot(project.projectRoot);
    },
    [updateSnapshot, setProjectRoot],
  );
  useNamedProject(desktopMode, projectRoot, snapshotRef, openProject);

  const operations = useProjectOperations({
    ...studio,
    desktopMode,
    projectRoot,
    setProjectRoot,
    onNavigateToPackagingConfig: () => {
      studio.setForceLeftTab('builtin.panel.outline');
      studio.setForcePaneTab('packaging');
    },
  });

  const focusRequest = useFocusRequest();
  useStudioGlobalShortcuts({ ...studio, ...operations, clearFocusRequest: focusRequest.clear });

  return (
    <>
      <Notices />
      {desktopMode && !projectRoot ? (
        <WelcomeScreen onReady={openProject} />
      ) : (
        <Workbench {...{ studio, projectRoot, operations, navigation, preview, focusRequest }} />
      )}
    </>
  );
}

export type FocusRequest = ReturnType<typeof useFocusRequest>;

/** Asks the canvas to bring a node into view; the number tells a repeated request from the last. */
function useFocusRequest() {
  const [{ nodeId, seq }, setRequest] = useState({ nodeId: null as string | null, seq: 0 });
  const ask = useCallback((id: string) => setRequest((last) => ({ nodeId: id, seq: last.seq + 1 })), []);
  const clear = useCallback(() => setRequest((last) => (last.nodeId === null ? last : { ...last, nodeId: null })), []);
  return { nodeId, seq, ask, clear };
}
