/** What is done with the open work as a whole: opened, closed, renamed, imported, exported. */
import type { PloqMeta } from '#schema';
import { type TranslateFn, useLanguage } from '#studio/auth/language.tsx';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { errorText } from '#studio/errorText.ts';
import { dialogRegistry } from '#studio/extensibility/registries/index.ts';
import { saveOpenWork } from '#studio/openProject.ts';
import type { StudioState } from '#studio/state/document/useStudioState.ts';
import {
  type OpenedProject,
  openExistingProjectFolder,
  parsePloqIntoNewProjectFolder,
} from '#studio/state/saving/index.ts';

export interface ProjectOperationsInput extends Pick<
  StudioState,
  'snapshotRef' | 'updateSnapshot' | 'downloadPloq' | 'handleUpdateMeta' | 'loadBundleFromBrowser'
> {
  desktopMode: boolean;
  projectRoot: string | null;
  setProjectRoot: (projectRoot: string | null) => void;
  onNavigateToPackagingConfig: () => void;
}

export type ProjectOperations = ReturnType<typeof createProjectOperations>;

/**
 * Builds the handlers anew in each render, so they hold the folder of that render.
 */
export function useProjectOperations(input: ProjectOperationsInput): ProjectOperations {
  const { t } = useLanguage();
  return createProjectOperations(input, t);
}

/**
 * Kept apart from the hook and given `t` as an argument, so it can be called outside React, as the
 * tests do.
 */
export function createProjectOperations(input: ProjectOperationsInput, t: TranslateFn) {
  const { desktopMode, projectRoot, setProjectRoot, snapshotRef, updateSnapshot } = input;
  // Reads the snapshot through the ref, so a later call also saves edits made since the handlers
  // were built.
  const save = () => saveOpenWork(projectRoot, snapshotRef);

  /** The open work stays as it is until the next one has been read. */
  async function switchTo(read: () => Promise<OpenedProject | null>): Promise<void> {
    try {
      // Comes before `read`, so a failed save ends here and no folder is asked for.
      await save();
      const next = await read();
      // Null means that nothing was chosen. If the same folder was chosen, the open snapshot stays
      // and the one just read is dropped.
      if (!next || next.projectRoot === projectRoot) return;
      // Somebody may have gone on editing meanwhile.
      await save();
      // Reached only after the read and both saves have succeeded, so an error on the way leaves
      // the open work in place.
      updateSnapshot(next.snapshot);
      setProjectRoot(next.projectRoot);
    } catch (error) {
      // The error ends here, so the promise still resolves and callers needn't catch anything.
      notify('error', errorText(error));
    }
  }

  async function close(): Promise<void> {
    try {
      await save();
    } catch (error) {
      notify('error', errorText(error));
      // Without this return, a work that couldn't be saved would be closed and its latest edits
      // lost.
      return;
    }
    updateSnapshot(null);
    setProjectRoot(null);
  }

  async function importBundle(file: File): Promise<void> {
    // Has no time limit, so it must be dismissed by hand. That also happens after a failed import,
    // since `switchTo` reports errors instead of throwing them.
    const notice = notify('loading', t('topbar.file.parsing', '导入中'), { duration: Infinity });
    await switchTo(() => parsePloqIntoNewProjectFolder(file));
    dismissNotice(notice);
  }

  /** The dialogs that write a work somewhere else need its folder. */
  function openForWork(dialog: string, props: Record<string, unknown>): void {
    const snapshot = snapshotRef.current;
    // Does nothing, without a notice, if the folder, the work or the dialog itself isn't there.
    if (!desktopMode || !projectRoot || !snapshot || !dialogRegistry.has(dialog)) return;
    // Folder and snapshot come last, so `props` can't replace them.
    dialogRegistry.open(dialog, { ...props, projectRoot, snapshot });
  }

  return {
    handleOpenProjectFolder: () => void switchTo(openExistingProjectFolder),
    handleCloseProject: (): void => {
      if (desktopMode) void close();
    },
    handleRenameProject: (typed: string): void => {
      const meta = snapshotRef.current?.main.meta;
      const title = meta && newTitle(meta, typed, t('topbar.untitled_project', '未命名作品'));
      // An unchanged title sends no update. The spread keeps the other fields of `meta`.
      if (title) input.handleUpdateMeta({ ...meta, title });
    },
    handleImportPloq: (file: File) => void (desktopMode ? importBundle(file) : input.loadBundleFromBrowser(file)),
    handleExportPloq: (): void => {
      // With a folder open on the desktop, a dialog does the export; otherwise the work is
      // downloaded.
      if (desktopMode && projectRoot) openForWork('builtin.dialog.exportProgress', { mode: 'ploq_bundle' });
      else void input.downloadPloq().catch((error: unknown) => notify('error', errorText(error)));
    },
    handleExportBuildDist: () => openForWork('builtin.dialog.exportProgress', { mode: 'build_dist' }),
    handlePackageAndroid: () =>
      openForWork('builtin.dialog.androidPackage', { onNavigateToConfig: input.onNavigateToPackagingConfig }),
  };
}

/** Null when the work is called that already. A work without a title reads as untitled. */
function newTitle(meta: PloqMeta, typed: string, untitled: string): string | null {
  const title = typed.trim() || untitled;
  // Both sides get the same fallback. A blank name typed for an untitled work gives null, so the
  // placeholder isn't stored as its title, while a blank name typed over `雨` does store the
  // placeholder.
  return title === (meta.title.trim() || untitled) ? null : title;
}
