/*
 * Connects the top bar's menu commands to what they do: the hook merges handlers for the work, the
 * settings window and the language into one set and registers it. The work handlers mostly pass on
 * callbacks from the input, with login checks or confirmation dialogs in front of some. The
 * settings handlers open dialogs through the registry, each under its own id so that a second call
 * finds the first window. A separate effect closes the settings window whenever the project root
 * changes.
 */
import { type RefObject, useEffect } from 'react';
import { getCurrentAuthUser } from '#studio/auth/session/account.ts';
import { useAuth } from '#studio/auth/session/context.ts';
import { useDialog } from '#studio/components/dialog/dialogs.tsx';
import { notify } from '#studio/components/notice.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { setTopBarCommandHandlers, type TopBarCommandHandlers } from '#studio/registries/handlers.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { changeDraftsLocation } from '#studio/settings/draftsLocation.ts';
import { resetOnboardingState } from '#studio/settings/onboarding/state.ts';
import { SETTINGS_SECTIONS, settingsStore } from '#studio/settings/window/sections.ts';
import type { RecycleBinEntry } from '#studio/state/edits/recycleBin.ts';

/**
 * Serves both as the dialog's type and as the id of its single open instance, so the close calls
 * in useTopBarCommands reach the window that openSettings opened.
 */
const SETTINGS_DIALOG = 'builtin.dialog.settings';

export interface TopBarCommandsInput {
  /**
   * Null makes revealProjectFolder do nothing, and a change of this value closes the settings
   * window.
   */
  projectRoot: string | null;
  /** Whether a work is open. */
  hasProject: boolean;
  /** The visible chapter, whose deleted nodes the recycle bin shows. */
  currentChapterUnitId: string | null;
  currentChapterLabel: string;
  /** The hidden file input for bundles. */
  fileInputRef: RefObject<HTMLInputElement | null>;
  onCloseProject: () => void;
  onOpenProjectFolder: () => void;
  onNewWindow: () => void;
  onRestoreRecycleBinEntry: (entry: RecycleBinEntry) => boolean;
  onDownloadPloq: () => void;
  onExportBuildDist: () => void;
  onPackageAndroid: () => void;
  onClearProject: () => void;
}

/** Registers the handlers of the top bar's menu commands while the bar is shown. */
export function useTopBarCommands(input: TopBarCommandsInput): void {
  const { t, setLang } = useLanguage();
  const { requireLogin } = useAuth();
  // There is no dependency list on purpose of freshness: the effect runs after every render, so
  // the handlers see the current input and translations. What setTopBarCommandHandlers returns
  // becomes the cleanup, which runs before the next registration and on unmount.
  useEffect(() =>
    setTopBarCommandHandlers({
      ...workHandlers(input, t, requireLogin),
      ...settingsHandlers(input),
      setLangZh: () => setLang('zh'),
      setLangEn: () => setLang('en'),
      changeDraftsLocation: () => void changeDraftsLocation(t),
    }),
  );

  // The settings window shows the recycle bin of the open work, so it closes when another work opens.
  const { close } = useDialog();
  const { projectRoot } = input;
  // An open settings window keeps the props it was opened with, so after a switch it would still
  // hold the old projectRoot and onRestore. The cleanup also closes it when the top bar unmounts.
  useEffect(() => {
    close(SETTINGS_DIALOG);
    return () => close(SETTINGS_DIALOG);
  }, [close, projectRoot]);
}

function workHandlers(input: TopBarCommandsInput, t: TranslateFn, requireLogin: () => boolean) {
  const { projectRoot, hasProject, fileInputRef } = input;
  // Does nothing while the input is not mounted, because the ref is then null.
  const chooseBundle = () => fileInputRef.current?.click();
  return {
    openFolder: input.onOpenProjectFolder,
    closeProject: input.onCloseProject,
    revealProjectFolder: () => void (projectRoot && showFolder(projectRoot)),
    newWindow: input.onNewWindow,
    // The login check comes first, so nobody confirms a switch that would then be refused. Without
    // an open work there is nothing to switch away from, and the file chooser opens at once.
    openPloq() {
      // A plain browser stores works by user, so opening one needs a signed-in user.
      if (!isDesktopRuntime() && !requireLogin()) return;
      if (!hasProject) return chooseBundle();
      dialogRegistry.open('builtin.dialog.confirm', {
        title: t('topbar.confirm.overwrite.title', '切换当前作品'),
        message: t('topbar.confirm.overwrite.message', '当前已有打开的作品，导入新作品包将切换到新作品。'),
        detail: t('topbar.confirm.overwrite.detail', '确认后会打开文件选择器，选择要导入的作品包。'),
        confirmLabel: t('topbar.confirm.overwrite.confirm', '继续选择文件'),
        cancelLabel: t('topbar.confirm.overwrite.cancel', '取消'),
        danger: true,
        // Waits until the dialog has closed.
        onConfirm: () => void setTimeout(chooseBundle),
      });
    },
    downloadPloq: input.onDownloadPloq,
    exportBuildDist: input.onExportBuildDist,
    packageAndroid: input.onPackageAndroid,
    clearProject: () =>
      void dialogRegistry.open('builtin.dialog.confirm', {
        title: t('topbar.run.clear_project', '清空项目数据'),
        message: t('topbar.confirm.clear.message', '即将删除保存在浏览器中的当前作品，并新建一部空白作品。'),
        detail: t('topbar.confirm.clear.detail', '此操作不可撤销。其他作品和本地文件夹里的文件不会被删除。'),
        confirmLabel: t('topbar.confirm.clear.confirm', '确认清空'),
        cancelLabel: t('topbar.confirm.clear.cancel', '取消'),
        danger: true,
        onConfirm: input.onClearProject,
      }),
    // Reads the user at the moment of the click, not from the render. With nobody signed in, the
    // reset gets undefined as its user id.
    resetOnboarding() {
      resetOnboardingState(getCurrentAuthUser()?.userId);
      notify('success', t('onboarding.reset_toast', '已重置新手引导与提示，可重新体验完整操作指引'));
    },
    // Without the desktop bridge the optional chain stops before then, so nothing happens.
    openLogFolder: () => void globalThis.vantoroDesktop?.getLogDir().then(showFolder),
  } satisfies Partial<TopBarCommandHandlers>;
}

function settingsHandlers({
  projectRoot,
  currentChapterUnitId: chapterUnitId,
  currentChapterLabel: chapterLabel,
  onRestoreRecycleBinEntry: onRestore,
}: TopBarCommandsInput) {
  /** Opens a dialog, or brings it to the front if it is open already. Its props then stay as they were. */
  const openOnce = (id: string, props: Record<string, unknown> = {}) => void dialogRegistry.open(id, props, { id });
  // Sets the section in the store before opening, as the section is not among the dialog's props.
  // A missing or unknown section leaves the store as it is, and the window opens all the same.
  const openSettings = (section?: string) => {
    if (SETTINGS_SECTIONS.some(({ id }) => id === section)) settingsStore.set(section!);
    openOnce(SETTINGS_DIALOG, { projectRoot, chapterUnitId, chapterLabel, onRestore });
  };
  return {
    openSettings,
    // The names passed here and below must match ids in SETTINGS_SECTIONS, or the window opens
    // without a change of section.
    recycleBin: () => openSettings('data'),
    shortcuts: () => openSettings('shortcuts'),
    mcpConfig: () => openSettings('mcp'),
    canvasAssetKeys: () => openSettings('keys'),
    performance: () => openSettings('performance'),
    about: () => openSettings('about'),
    // If the account center is open already, a new initialSection does not reach it, since its
    // props stay as they were.
    openAccountCenter: (initialSection?: string) => openOnce('builtin.dialog.accountCenter', { initialSection }),
    extensionDocs: () => openOnce('builtin.dialog.helpExtensionDocs'),
    extensionApiReference: () => openOnce('builtin.dialog.extensionApiReference'),
    uiComponentsGallery: () => openOnce('builtin.dialog.helpUiComponents'),
  } satisfies Partial<TopBarCommandHandlers>;
}
