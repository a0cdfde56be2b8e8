/*
 * Draws the frame around the open work, and fills the panel registry as soon as the module loads.
 * The frame itself follows only which work is open. The top bar and the status bar read the shown
 * snapshot, the selected chapter and the view state on their own, and pass them as plain props to
 * the components that draw them. Actions go the other way, as callbacks into the project
 * operations and the view state.
 */
import { lazy, Suspense } from 'react';
import { registerBuiltinAgentPanel } from './agent/panel/register.tsx';
import { registerBuiltinHostInspectors } from './layout/inspector/host-controls/builtin.tsx';
import { collectPreviewDiagnostics } from './core-api/preview/diagnostics.ts';
import { useLanguage } from './i18n/language.tsx';
import './i18n/workbenchTexts.ts';
import { AgentSidebar } from './layout/frame/sidebar/AgentSidebar.tsx';
import { LeftSidebar } from './layout/frame/sidebar/LeftSidebar.tsx';
import { StatusBar } from './layout/frame/StatusBar.tsx';
import { TopBar } from './layout/frame/top-bar/TopBar.tsx';
import { useSignalStore } from './platform/signalStore.ts';
import { panelRegistry } from './registries/registries.ts';
import { registerBuiltinPanels } from './shell/builtinPanels.tsx';
import { openNewWindow } from './shell/lifecycle.ts';
import { useDiskSpelling, useInterruptedMoves } from './shell/movedFiles.ts';
import * as operations from './shell/projectOperations.ts';
import { Viewport } from './shell/Viewport.tsx';
import { useDerivedData } from './state/document/derived.ts';
import { useDocumentView, useOpenWork, useShownWork, useWork } from './state/document/openWork.ts';
import { browserWorks } from './state/document/usePloqProject.ts';
import { restoreRecycleBinEntry } from './state/edits/useChapterEditor.ts';
import { usePaidTaskAutoRecovery } from './state/images/ai/usePaidTaskAutoRecovery.ts';
import { selectChapter, toggleConsole, useView } from './state/view/viewState.ts';
import { TemplateSubmissionEntry } from './templates/submission/SubmissionEntry.tsx';

/**
 * `lazy` needs a module with a default export, so the named one is wrapped. Until it has loaded,
 * the `Suspense` around it shows nothing and the rest of the frame stays usable.
 */
const OnboardingHost = lazy(async () => ({
  default: (await import('./settings/onboarding/OnboardingHost.tsx')).OnboardingHost,
}));

// Panels and inspectors are registered before any view looks for them.
registerBuiltinHostInspectors();
registerBuiltinPanels(panelRegistry);
registerBuiltinAgentPanel(panelRegistry);
// Runs once when the module loads, not once per mount of the workbench.
collectPreviewDiagnostics();
// Panels can't be registered twice, so in `npm run dev` a change that reaches this file reloads the page.
import.meta.hot?.dispose(() => location.reload());

/** The frame in which authors edit the open work. `assetResolverVersion` changes with the addresses of its media. */
export function Workbench({ assetResolverVersion }: { assetResolverVersion: number }) {
  const work = useOpenWork();
  usePaidTaskAutoRecovery(work.projectRoot);
  useInterruptedMoves(work);
  useDiskSpelling(work);
  // The key of the sidebar and the tabs, so that another work starts with its own panel and tab.
  const bundleId = useWork(({ main }) => main.meta.bundleId);
  // A work without a folder, as in a plain browser, is told apart by its bundle id. With the
  // folder alone, two such works would share the key "left-null", and the second would keep the
  // sidebar state of the first.
  const projectKey = work.projectRoot ?? bundleId;
  return (
    <div className="flex h-full flex-col">
      <WorkbenchTopBar />
      <div className="flex min-h-0 flex-1">
        <LeftSidebar key={`left-${projectKey}`} />
        <Viewport key={`tabs-${projectKey}`} assetResolverVersion={assetResolverVersion} />
        <AgentSidebar />
      </div>
      <WorkbenchStatusBar />
      <TemplateSubmissionEntry />
      <Suspense>
        <OnboardingHost />
      </Suspense>
    </div>
  );
}

/**
 * Subscribes to the view state here and not in `Workbench`, so that selecting a chapter or
 * toggling the console doesn't by itself render the sidebars and tabs again.
 */
function WorkbenchTopBar() {
  const work = useOpenWork();
  const snapshot = useShownWork();
  const index = useView((view) => view.selectedChapterIndex);
  // An index past the end falls back to the first chapter: with three chapters and index 5, the
  // bar names chapter 0. Without a snapshot or chapters, the id becomes null and the label empty.
  const chapter = snapshot?.chapters[index] ?? snapshot?.chapters[0];
  return (
    <TopBar
      projectName={snapshot?.main.meta.title ?? ''}
      snapshot={snapshot}
      projectRoot={work.projectRoot}
      hasProject={snapshot !== null}
      hasResult={useDocumentView(({ vtsResult }) => vtsResult !== null)}
      loading={useSignalStore(browserWorks.state).loading}
      currentChapterUnitId={chapter?.unitId ?? null}
      currentChapterLabel={chapter?.title || chapter?.label || ''}
      consoleVisible={useView((view) => view.consoleVisible)}
      onToggleConsole={toggleConsole}
      onRenameProject={operations.handleRenameProject}
      onOpenProjectFolder={operations.handleOpenProjectFolder}
      onCloseProject={operations.handleCloseProject}
      onNewWindow={openNewWindow}
      onPickPloq={operations.handleImportPloq}
      onOpenStoredWork={operations.openStoredWork}
      onDownloadPloq={operations.handleExportPloq}
      onExportBuildDist={operations.handleExportBuildDist}
      onPackageAndroid={operations.handlePackageAndroid}
      onClearProject={browserWorks.clearProject}
      onRestoreRecycleBinEntry={(entry) => restoreRecycleBinEntry(work, entry)}
    />
  );
}

function WorkbenchStatusBar() {
  const { t, lang } = useLanguage();
  const snapshot = useShownWork();
  const index = useView((view) => view.selectedChapterIndex);
  // The language is an input too, so a change of it reaches the figures.
  const figures = useDerivedData(snapshot, index, lang);
  // Unlike the top bar, this has no fallback to the first chapter: an index without a chapter
  // leaves the label undefined. A chapter with neither title nor label is numbered from one, so
  // index 2 shows "第 3 章".
  const chapter = snapshot?.chapters[index];
  return (
    <StatusBar
      {...figures}
      currentChapterLabel={
        chapter && (chapter.title || chapter.label || t('statusbar.chapter_n', '第 {n} 章', { n: index + 1 }))
      }
      chapters={snapshot?.chapters}
      selectedChapterIndex={index}
      onSelectChapter={selectChapter}
    />
  );
}
