import { type ComponentProps, type ComponentType, lazy, Suspense, useEffect, useState } from 'react';
import { useDialog } from './components/dialog/dialogs.tsx';
import { Notices } from './components/notice.tsx';
import { ViewBoundary } from './components/ViewBoundary.tsx';
import { useMcpBridgeEffect } from './mcp/requests.ts';
import { isDesktopRuntime } from './platform/desktopBridge.ts';
import { setDialogPush } from './registries/dialogs.ts';
import { useUpdateNotice } from './settings/window/UpdateNoticeDialog.tsx';
import { useChangesElsewhere, useKeptFileNotices } from './shell/changedElsewhere.ts';
import { useCloseHandshake } from './shell/closeWindow.ts';
import { useDocumentEditShortcuts } from './shell/editHistoryHooks.ts';
import { useShownContext, useStudioContextMirrors, useStudioGlobalShortcuts } from './shell/lifecycle.ts';
import { useRequestedWorks } from './shell/requestedWorks.ts';
import { openProject, useProjectFolderTitle, useProjectFolderWatch, useRestoredDownloads } from './shell/switchWork.ts';
import { useOpeningQuestions } from './shell/unwrittenStory.ts';
import { openDocument, useOpenWork, useWork } from './state/document/openWork.ts';
import { usePloqProject } from './state/document/usePloqProject.ts';
import { useProjectAssetResolvers } from './state/document/useProjectAssetResolvers.ts';
import { keepSelectionInStep } from './state/edits/useChapterEditor.ts';
import { useSavesBesideTyping } from './state/saving/textInput.ts';
import { useWorkbenchNavigation } from './state/view/navigation.ts';
import { usePreviewAssetController } from './state/view/preview.ts';
import { WelcomeScreen } from './templates/start-page/WelcomeScreen.tsx';

type WorkbenchView = ComponentType<{ assetResolverVersion: number }>;

// The workbench's code loads while the start page is shown, so that the start page needn't wait for it.
let fetchedWorkbench: WorkbenchView | undefined;
const loadWorkbench = async () => ({ default: (fetchedWorkbench = (await import('./Workbench.tsx')).Workbench) });
const LateWorkbench = lazy(loadWorkbench);

/** Draws the workbench without `lazy` once its code is loaded: React would show an empty page for 300 ms. */
function Workbench(props: ComponentProps<WorkbenchView>) {
  const [View] = useState<WorkbenchView>(() => fetchedWorkbench ?? LateWorkbench);
  return <View {...props} />;
}

/** After this time extensions load even if the page is busy, as when the window opens a work at once. */
const EXTENSIONS_DUE_MS = 300;

/** Prepares the opening of a work while the start page is shown. Skipped if a work is open already. */
function prepareOpening(): void {
  if (openDocument.work.projectRoot || !isDesktopRuntime()) return;
  requestIdleCallback(
    () => void import('./state/saving/rehearsal.ts').then(({ rehearseReading }) => rehearseReading()),
  );
}

/** The start page until a work is open, then the workbench. A plain browser has no start page; its menu lists works. */
export function App() {
  const desktopMode = isDesktopRuntime();
  const { projectRoot } = useOpenWork();
  const { assetResolverVersion } = useProjectAssetResolvers(desktopMode, projectRoot);

  useEffect(() => {
    if (desktopMode) void globalThis.vantoroDesktop?.notifyAppReady();
    requestIdleCallback(() => void loadWorkbench().then(prepareOpening));
    if (desktopMode) requestIdleCallback(() => void import('./shell/extensions.ts'), { timeout: EXTENSIONS_DUE_MS });
  }, [desktopMode]);

  return (
    <>
      <WindowDuties desktopMode={desktopMode} projectRoot={projectRoot} />
      <Notices />
      <ViewBoundary key={projectRoot}>
        {desktopMode && !projectRoot ? (
          <WelcomeScreen onReady={openProject} />
        ) : (
          assetResolverVersion !== null && (
            <Suspense fallback={null}>
              <Workbench assetResolverVersion={assetResolverVersion} />
            </Suspense>
          )
        )}
      </ViewBoundary>
    </>
  );
}

/** Runs what every window needs. It is a component of its own, so that changes in it don't render the views again. */
function WindowDuties({ desktopMode, projectRoot }: { desktopMode: boolean; projectRoot: string | null }) {
  const { push } = useDialog();
  useEffect(() => setDialogPush(push), [push]);
  usePloqProject();
  useEffect(() => keepSelectionInStep(), []);
  useShownContext();
  useStudioContextMirrors(!desktopMode || projectRoot !== null);
  useWorkbenchNavigation();
  usePreviewAssetController();

  const title = useWork(({ main }) => main.meta.title);
  useProjectFolderWatch(desktopMode, projectRoot);
  useChangesElsewhere(desktopMode, projectRoot);
  useKeptFileNotices(desktopMode);
  useOpeningQuestions(desktopMode, projectRoot);
  useRestoredDownloads(desktopMode, projectRoot);
  useSavesBesideTyping();
  useCloseHandshake(desktopMode);
  useProjectFolderTitle(desktopMode, projectRoot, title);
  useRequestedWorks(desktopMode);
  useMcpBridgeEffect();

  useUpdateNotice(desktopMode);
  useDocumentEditShortcuts();
  useStudioGlobalShortcuts();
  return null;
}
