/*
 * Builds the start page around `useWelcomeWorkspace`, which supplies the lists, the busy state and
 * the handlers, while the component keeps the chosen tab, the search text and the hint data. The
 * sidebar sets the tab, `section` picks its content, and that content calls the workspace or, for
 * templates, `onReady` directly. The error banner, the undo notice and the hidden file input stand
 * outside the tab content, so changing the tab does not remove them.
 */
import clsx from 'clsx';
import { type ChangeEvent, type CSSProperties, lazy, Suspense, useMemo, useRef, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { useTemplateReviewEligibilityState } from '#studio/auth/template-service/eligibility.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useSettingsHintContext } from '#studio/registries/signals/trackers.ts';
import type { OpenedProject } from '#studio/state/saving/projectFolder.ts';
import type { TemplatesHintData } from '../catalog/TemplatesSection.tsx';
import { WelcomeCorvellinaSection } from './CorvellinaSection.tsx';
import { RecentWorks } from './DraftsSection.tsx';
import { WelcomeHeroCta } from './HeroCta.tsx';
import { WelcomeSidebar, type WelcomeTab } from './Sidebar.tsx';
import { WelcomeTrashSection } from './TrashSection.tsx';
import { WelcomeUndoToast } from './UndoToast.tsx';
import { useWelcomeWorkspace } from './use-workspace.ts';

/**
 * `lazy` expects a module with a default export, so each import wraps its named component in one.
 * The code is fetched at the first render, and the `Suspense` around it, having no fallback, shows
 * nothing until then.
 */
const WelcomeTemplatesSection = lazy(async () => ({
  default: (await import('../catalog/TemplatesSection.tsx')).WelcomeTemplatesSection,
}));
const WelcomeTemplateReviewSection = lazy(async () => ({
  default: (await import('../review/ReviewSection.tsx')).WelcomeTemplateReviewSection,
}));
const WelcomeOnboardingAnchor = lazy(async () => ({
  default: (await import('#studio/settings/onboarding/WelcomeOnboardingAnchor.tsx')).WelcomeOnboardingAnchor,
}));

const nothing = () => undefined;
/**
 * Defined outside the component, so the sidebar gets the same functions at each render.
 */
const openAbout = () => void dialogRegistry.open('builtin.dialog.about', { onCancel: nothing });
const openSettings = () =>
  void dialogRegistry.open('builtin.dialog.settings', { onCancel: nothing }, { id: 'builtin.dialog.settings' });

export interface WelcomeScreenProps {
  /** Called with a work that was created, opened or imported here. */
  onReady: (project: OpenedProject) => void;
}

/** The start page, which is shown while no work is open. */
export function WelcomeScreen({ onReady }: WelcomeScreenProps) {
  const { user } = useAuth();
  const review = useTemplateReviewEligibilityState();
  const settingsWindowOpened = useSettingsHintContext();
  const workspace = useWelcomeWorkspace(onReady);
  const [chosenTab, setChosenTab] = useState<WelcomeTab>('drafts');
  // Kept here and not in `RecentWorks`, which is unmounted on other tabs: the search text is still
  // there when the user comes back to the drafts.
  const [searchQuery, setSearchQuery] = useState('');
  const [templatesHintData, setTemplatesHintData] = useState<TemplatesHintData | null>(null);
  const bundleInput = useRef<HTMLInputElement>(null);

  // Losing the review permission switches to the drafts tab, which stays selected if the permission returns.
  const activeTab = chosenTab === 'review' && !review.canNavigate ? 'drafts' : chosenTab;
  // Setting state while rendering makes React drop this result and render again before it shows
  // anything. In the second pass both values are 'drafts', so the condition is false and there is
  // no loop.
  if (activeTab !== chosenTab) setChosenTab(activeTab);
  // Template lists get the full height and width of the scroll area. The other tabs grow with
  // their content and stop at 1600px.
  const isTemplateList = activeTab === 'templates' || activeTab === 'review';

  // Each choice of the drafts tab reads the recent works again, even if the tab is already open.
  // The automatic switch above does not pass through here.
  const selectTab = (tab: WelcomeTab) => {
    setChosenTab(tab);
    if (tab === 'drafts') void workspace.refreshRecent();
  };

  const importBundle = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Take the file before the value is cleared, because clearing also empties `files`. The `File`
    // object itself stays usable.
    const file = target.files?.[0];
    // Clear the input, so that the same file can be chosen again.
    target.value = '';
    if (file) void workspace.handleParsePloqFile(file);
  };

  // Spreading null adds nothing, so before the first report from the templates section the object
  // holds just `settingsWindowOpened`. The memo keeps the same object until one of the two values
  // changes.
  const hintData = useMemo(
    () => ({ ...templatesHintData, settingsWindowOpened }),
    [templatesHintData, settingsWindowOpened],
  );

  // Called as a function, not rendered as `<Section />`: a component defined in here would be a
  // new type at each render, and React would remount the content and lose its state and focus.
  const section = () => {
    switch (activeTab) {
      case 'review':
        return <WelcomeTemplateReviewSection onReady={onReady} />;
      case 'templates':
        return <WelcomeTemplatesSection onReady={onReady} onHintContextChange={setTemplatesHintData} />;
      case 'corvellina':
        return <WelcomeCorvellinaSection />;
      case 'trash':
        return (
          <WelcomeTrashSection
            trashed={workspace.trashed}
            loading={workspace.trashedLoading}
            onRestore={workspace.handleRestoreFromTrash}
            onHardDelete={workspace.handleHardDeleteTrashed}
            onClearAll={workspace.handleClearAllTrash}
          />
        );
      case 'drafts':
        // The import button clicks the hidden file input through its ref, and `importBundle`
        // continues from there. Any `busy` value other than null disables the cards, so no second
        // work is opened meanwhile.
        return (
          <>
            <WelcomeHeroCta
              busy={workspace.busy}
              draftsDir={workspace.draftsDir}
              onNewProject={workspace.handleNewProject}
              onOpenFolder={workspace.handleOpenFolder}
              onImportPackage={() => bundleInput.current?.click()}
              onChangeDraftsLocation={workspace.handleChangeDraftsLocation}
            />
            <RecentWorks
              recent={workspace.recent}
              loading={workspace.recentLoading}
              disabled={workspace.busy !== null}
              openingPath={workspace.openingPath}
              query={searchQuery}
              onQueryChange={setSearchQuery}
              onOpen={workspace.handleOpenRecent}
              onRemove={workspace.handleRequestTrashProject}
            />
          </>
        );
    }
  };

  return (
    <div className="flex h-screen bg-app">
      <input ref={bundleInput} type="file" accept=".ploq" hidden onChange={importBundle} />
      <WelcomeSidebar
        activeTab={activeTab}
        onSelectTab={selectTab}
        recentCount={workspace.recent.length}
        trashedCount={workspace.trashed.length}
        reviewEligible={review.canNavigate}
        reviewPending={review.status === 'pending'}
        updateStatus={workspace.updateStatus}
        onOpenAbout={openAbout}
        onOpenSettings={openSettings}
      />
      <main className="flex min-w-0 flex-1 flex-col">
        <TitleBar isOverlay={workspace.isWindowsOverlay} controlsWidth={workspace.windowControlsWidth} />
        <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
          <div
            className={clsx(
              'mx-auto flex flex-col gap-8 px-8 pt-2',
              isTemplateList ? 'h-full pb-4' : 'max-w-[1600px] pb-8',
            )}
          >
            {workspace.error && <Banner tone="err" text={workspace.error} onClose={() => workspace.setError('')} />}
            <Suspense>{section()}</Suspense>
          </div>
        </div>
      </main>
      <WelcomeUndoToast
        item={workspace.undoToastItem}
        onUndo={workspace.handleUndoTrash}
        onDismiss={workspace.onDismissUndoToast}
      />
      <Suspense>
        <WelcomeOnboardingAnchor customData={hintData} userId={user?.userId} />
      </Suspense>
    </div>
  );
}

/** The area that drags the window. It leaves room for the system's window buttons where they cover the page. */
function TitleBar({ isOverlay, controlsWidth }: { isOverlay: boolean; controlsWidth?: number }) {
  // Without a width the property stays unset and the spacer falls back to 0px, while 138 gives
  // '138px'. The cast is needed because `CSSProperties` does not know custom properties.
  const style = controlsWidth === undefined ? undefined : { '--window-controls-width': `${controlsWidth}px` };
  return (
    <div className={clsx('flex flex-none', isOverlay ? 'h-8' : 'h-4')} style={style as CSSProperties}>
      <div className="flex-1 [-webkit-app-region:drag]" />
      <div className="w-(--window-controls-width,0px)" />
    </div>
  );
}
