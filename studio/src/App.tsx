import { lazy, Suspense, useCallback, useEffect } from 'react';
import { isDesktopRuntime } from './auth/bundleFiles.ts';
import { useDialog } from './auth/dialogs.tsx';
import { useProjectRootState } from './auth/projectRoot.tsx';
import { useUpdateNotice } from './auth/UpdateNoticeDialog.tsx';
import { Notices } from './components/notice.tsx';
import { ViewBoundary } from './components/ViewBoundary.tsx';
import { UiExecutionProvider } from './core-api/uiExecutionContext.tsx';
import { setDialogPush } from './extensibility/registries/index.ts';
import { useProjectOperations } from './layout/TopBar/projectOperations.ts';
import { useShownContext, useStudioContextMirrors, useStudioGlobalShortcuts } from './lifecycle.ts';
import { useFocusRequest, useWorkbenchNavigation } from './navigation.ts';
import { useCloseHandshake, useNamedProject, useProjectFolderTitle, useProjectFolderWatch } from './openProject.ts';
import { usePreviewAssetController } from './preview.ts';
import { useProjectAssetResolvers } from './state/document/useProjectAssetResolvers.ts';
import { useStudioState } from './state/document/useStudioState.ts';
import { type OpenedProject, useProjectAutosave } from './state/saving/index.ts';
import { WelcomeScreen } from './templates/start-page/WelcomeScreen.tsx';

// Fetched while the author looks at the start page, which shouldn't wait for it.
const loadWorkbench = () => import('./Workbench.tsx');
const Workbench = lazy(async () => ({ default: (await loadWorkbench()).Workbench }));

/** The start page until a work is open, then the workbench. A plain browser has its one work and no start page. */
export function App() {
  const desktopMode = isDesktopRuntime();
  const { push } = useDialog();
  const [projectRoot, setProjectRoot] = useProjectRootState();
  const studio = useStudioState();
  const { snapshot, snapshotRef, updateSnapshot, selectedChapterIndex } = studio;

  useEffect(() => setDialogPush(push), [push]);
  useShownContext(studio);
  useStudioContextMirrors(studio, !desktopMode || projectRoot !== null);
  const navigation = useWorkbenchNavigation(studio);
  const chapterTitle = snapshot?.chapters[selectedChapterIndex]?.title ?? '';
  const preview = usePreviewAssetController({ ...studio, projectRoot, chapterTitle });

  useEffect(() => {
    if (desktopMode) void globalThis.vantoroDesktop?.notifyAppReady();
    requestIdleCallback(() => void loadWorkbench());
  }, [desktopMode]);
  const { assetResolverVersion } = useProjectAssetResolvers(desktopMode, projectRoot);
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

  useUpdateNotice(desktopMode);

  const focusRequest = useFocusRequest();
  useStudioGlobalShortcuts({ ...studio, ...operations, clearFocusRequest: focusRequest.clear });

  return (
    <>
      <Notices />
      <ViewBoundary key={projectRoot}>
        {desktopMode && !projectRoot ? (
          <WelcomeScreen onReady={openProject} />
        ) : (
          <Suspense fallback={null}>
            <UiExecutionProvider
              hasWork={snapshot !== null}
              snapshotRef={snapshotRef}
              onCommit={studio.handleCommercialPatch}
            >
              <Workbench
                {...{ studio, projectRoot, assetResolverVersion, operations, navigation, preview, focusRequest }}
              />
            </UiExecutionProvider>
          </Suspense>
        )}
      </ViewBoundary>
    </>
  );
}
