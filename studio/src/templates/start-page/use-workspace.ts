/** The start page's state and actions: creating, opening and importing works, the recent works and the trash. */
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { isWindowsOverlay as hasWindowsOverlay, useWindowControlsWidth } from '#studio/components/windowControls.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { RecentProject, TrashedProject } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { useUpdateStatus } from '#studio/platform/useUpdateStatus.ts';
import { ask } from '#studio/registries/ask.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { changeDraftsLocation } from '#studio/settings/draftsLocation.ts';
import {
  createNewProjectFolder,
  draftsDirectory,
  openExistingProjectFolder,
  type OpenedProject,
  openProjectFolderAtPath,
  parsePloqIntoNewProjectFolder,
  resolveDraftsDirectory,
} from '#studio/state/saving/projectFolder.ts';
import { openOrGiveUp } from '#studio/state/saving/wayOut.ts';
import { useRecentProjects, useTrashedProjects, useWelcomeRecentRefresh } from './project-lists.ts';

/** The running action: creating a work, opening one from a folder or from its card, or importing one. */
export type BusyAction = 'new' | 'open' | 'card' | 'parse';

/**
 * Seven days, 604,800,000 ms, the same period that the trash confirmation text names. Only
 * `trashedNow` uses it, for an entry built on this side.
 */
const TRASH_RETENTION_MS = 7 * 24 * 3600 * 1000;

/**
 * Merges the hooks below into one flat object for the page. `refreshRecent` goes to both
 * `useOpening` and `useTrash`, because dropping a vanished work, trashing one and restoring one
 * all change the recent list.
 */
export function useWelcomeWorkspace(onReady: (project: OpenedProject) => void) {
  const { t } = useLanguage();
  const { entries: recent, loading: recentLoad, refresh: refreshRecent } = useRecentProjects();
  const { entries: trashed, loading: trashedLoad, refresh: refreshTrashed } = useTrashedProjects();
  // Kept from the first render, so `useWindowControlsWidth` gets the same value for as long as the
  // page is mounted.
  const [isWindowsOverlay] = useState(hasWindowsOverlay);
  const opening = useOpening(onReady, refreshRecent, t);
  const trash = useTrash(trashed, refreshRecent, refreshTrashed, t);
  useWelcomeRecentRefresh(refreshRecent);
  useEffect(() => {
    // Both lists load on mount without waiting for each other. The effect runs again only if a
    // refresh function changes identity, so those functions must be stable between renders.
    void refreshRecent();
    void refreshTrashed();
  }, [refreshRecent, refreshTrashed]);

  // The two loading flags differ: `recentLoading` is true only during the 'first' load, while
  // `trashedLoading` is true in any state other than null.
  return {
    recent,
    refreshRecent,
    recentLoading: recentLoad === 'first',
    trashed,
    trashedLoading: trashedLoad !== null,
    ...opening,
    ...trash,
    ...useDraftsDirectory(t),
    updateStatus: useUpdateStatus(),
    windowControlsWidth: useWindowControlsWidth(isWindowsOverlay),
    isWindowsOverlay,
  };
}

/** Creates, opens and imports works, one at a time. */
function useOpening(onReady: (project: OpenedProject) => void, refreshRecent: () => Promise<void>, t: TranslateFn) {
  const [busy, setBusy] = useState<BusyAction | null>(null);
  // Keeps its last value after the action ends. It is handed out only while `busy` is 'card', so
  // an old path never marks a card.
  const [openingPath, setOpeningPath] = useState('');
  const [error, setError] = useState('');
  const isShown = useIsShown();
  const titles: Record<BusyAction, string> = {
    new: t('welcome.hero.create_title', '开始创作'),
    open: t('welcome.hero.open_title', '打开工程'),
    card: t('welcome.hero.open_title', '打开工程'),
    parse: t('welcome.hero.import_title', '导入作品包'),
  };

  // Wraps each of the four actions. A project goes to `onReady`, a thrown error becomes the page's
  // error or a notice, and null does neither. The error is cleared before `work` runs, so a
  // message that `work` sets itself survives.
  async function open(action: BusyAction, work: () => Promise<OpenedProject | null>): Promise<void> {
    setError('');
    setBusy(action);
    try {
      const project = await work();
      // If the author has opened another work in the meantime, this one only appears among the recent works.
      if (project && isShown()) onReady(project);
    } catch (failure) {
      const value = errorText(failure);
      if (isShown()) setError(value);
      // Another work is open now. The title shows that the error is not about that work.
      else notify('error', t('common.labelled', '{label}：{value}', { label: titles[action], value }));
    } finally {
      // Runs after success, null and failure alike, so a failed action doesn't leave the page
      // busy.
      setBusy(null);
    }
  }

  // Reads the metadata first, and opens the folder only if there is some. The title in the
  // metadata wins over the one on the card, which may be older.
  async function openRecent({ path, title }: RecentProject): Promise<OpenedProject | null> {
    const project = globalThis.vantoroDesktop?.project;
    if (!project) throw new Error('桌面端本地文件系统桥不可用');
    const meta = await project.readMeta(path);
    if (meta) return openProjectFolderAtPath(path, meta.title ?? title);
    // The message is set here and null returned, instead of throwing, because the entry must still
    // be removed and the list refreshed afterwards.
    setError(t('welcome.recent_gone', '「{title}」所在文件夹已不存在或不再合法，已从最近列表移除', { title }));
    await project.removeRecent(path);
    // Must wait for the removal, or the list could be read with the vanished work still in it.
    await refreshRecent();
    return null;
  }

  return {
    busy,
    /** The folder of the work whose card was clicked. */
    openingPath: busy === 'card' ? openingPath : null,
    error,
    setError,
    // The folder is created inside the callback, so it starts only after `open` has set `busy`,
    // and an error thrown there is caught by `open`.
    handleNewProject: () =>
      open('new', () =>
        openOrGiveUp(draftsDirectory.get(), createNewProjectFolder(t('welcome.untitled', '未命名作品'))),
      ),
    handleOpenFolder: () => open('open', openExistingProjectFolder),
    handleParsePloqFile: (file: File) => open('parse', () => parsePloqIntoNewProjectFolder(file)),
    handleOpenRecent: (entry: RecentProject) => {
      // `open` sets `busy` in the same synchronous stretch, so the first render with 'card'
      // already has the path of the clicked card.
      setOpeningPath(entry.path);
      return open('card', () => openOrGiveUp(entry.path, openRecent(entry)));
    },
  };
}

/** Moves works to the trash, restores and deletes them. Notices show errors. */
function useTrash(
  trashed: readonly TrashedProject[],
  refreshRecent: () => Promise<void>,
  refreshTrashed: () => Promise<void>,
  t: TranslateFn,
) {
  // The work that the undo toast offers to bring back, or null when there is no toast.
  const [undoToastItem, setUndoToastItem] = useState<TrashedProject | null>(null);
  // Clears the toast only if it belongs to this path: restoring work A leaves a toast for work B
  // alone. The updater form compares with the latest state, not the one from the render that
  // started the action.
  const hideUndoToastOf = (path: string) => setUndoToastItem((item) => (item?.path === path ? null : item));
  // Trashing and restoring move a work from one list to the other, so both are read again, in
  // parallel.
  const refreshBoth = () => Promise.all([refreshRecent(), refreshTrashed()]);

  const handleExecuteTrashProject = (entry: RecentProject) =>
    tellFailure(async () => {
      const item = await projectBridge().trashProject(entry.path);
      await refreshBoth();
      // Set last, so the toast appears only once the work has been moved and the lists refreshed.
      // If the bridge returns no entry, one is built from the recent work, so undo still has a
      // path to restore.
      setUndoToastItem(item ?? trashedNow(entry));
    });

  // Paths being restored now. A ref changes at once, while state would still hold the old value
  // for a second click before the next render. Different works can be restored side by side.
  const restoring = useRef(new Set<string>());
  const handleRestoreFromTrash = async (entry: TrashedProject) => {
    // A double click would restore twice, and the second attempt would find nothing.
    if (restoring.current.has(entry.path)) return;
    restoring.current.add(entry.path);
    await restore(entry);
    // Needs no `finally`, because `restore` runs in `tellFailure`, which turns a failure into a
    // notice. The path is therefore freed for another attempt.
    restoring.current.delete(entry.path);
  };

  const restore = ({ path, title }: TrashedProject) =>
    tellFailure(async () => {
      // The result is checked only after the toast is hidden and the lists are refreshed, so a
      // work that is gone also disappears from the page before the error is shown.
      const restored = await projectBridge().restoreTrashedProject(path);
      hideUndoToastOf(path);
      await refreshBoth();
      if (!restored) throw new Error(t('welcome.trash.gone', '「{title}」已不在回收站中，无法恢复', { title }));
      notify('success', t('welcome.trash.restored_toast', '已恢复作品「{title}」', { title }));
    });

  const hardDelete = ({ path, title }: TrashedProject) =>
    tellFailure(async () => {
      // The first attempt leaves out the second argument. Only when it reports failure is the
      // author asked, and only a yes leads to the call with `true`, which deletes for good.
      if (!(await projectBridge().hardDeleteTrashedProject(path))) {
        const question = {
          title: t('welcome.trash.hard_delete_title', '彻底删除作品'),
          message: t(
            'welcome.trash.bin_refused',
            '系统废纸篓没有收下「{title}」，可能是文件正在使用、作品太大，或磁盘没有废纸篓。作品仍在原处。要永久删除它吗？此后无法找回。',
            { title },
          ),
          detail: path,
          confirmLabel: t('welcome.trash.for_good_btn', '永久删除'),
          danger: true,
        };
        // Declining leaves the toast and the list as they were, and shows no success notice.
        if (!(await ask(question))) return;
        await projectBridge().hardDeleteTrashedProject(path, true);
      }
      hideUndoToastOf(path);
      await refreshTrashed();
      notify('success', t('welcome.trash.hard_deleted_toast', '已彻底删除作品「{title}」', { title }));
    });

  // Sends the paths from the render in which the dialog was opened. The count in the question
  // comes from the same list, so a work trashed later is neither counted nor sent.
  const clearAll = () =>
    tellFailure(async () => {
      await projectBridge()
        .clearAllTrashedProjects(trashed.map(({ path }) => path))
        // Even after an error, some works may have been deleted.
        .finally(refreshTrashed);
      // Reached only if clearing and refreshing both succeeded. `finally` passes an error on to
      // `tellFailure`, which skips the toast reset and the success notice.
      setUndoToastItem(null);
      notify('success', t('welcome.trash.cleared_toast', '回收站已清空'));
    });

  return {
    undoToastItem,
    onDismissUndoToast: () => setUndoToastItem(null),
    handleRequestTrashProject: (event: MouseEvent, entry: RecentProject) => {
      // Keeps the click from also reaching handlers on the elements around the button.
      event.stopPropagation();
      confirmDanger(t, () => handleExecuteTrashProject(entry), {
        title: t('welcome.trash.confirm_title', '移至回收站'),
        message: t('welcome.trash.confirm_msg', '确定要将作品「{title}」移至回收站吗？', { title: entry.title }),
        detail: `${entry.path}\n${t(
          'welcome.trash.confirm_detail',
          '作品将在回收站中保留 7 天，在此期间您可以随时撤销恢复；7 天后将自动彻底清理。',
        )}`,
        confirmLabel: t('welcome.trash.confirm_btn', '移至回收站'),
      });
    },
    handleUndoTrash: handleRestoreFromTrash,
    handleRestoreFromTrash,
    handleHardDeleteTrashed: (entry: TrashedProject) =>
      confirmDanger(t, () => hardDelete(entry), {
        title: t('welcome.trash.hard_delete_title', '彻底删除作品'),
        message: t('welcome.trash.hard_delete_msg', '确定要彻底删除作品「{title}」吗？', { title: entry.title }),
        // Copies of a work can have the same title, so the path is shown too.
        detail: `${entry.path}\n${t('welcome.trash.hard_delete_detail', '该操作无法撤销，作品文件夹将被移入系统废纸篓。')}`,
        confirmLabel: t('welcome.trash.hard_delete_btn', '彻底删除'),
      }),
    handleClearAllTrash: () =>
      confirmDanger(t, clearAll, {
        title: t('welcome.trash.clear_all_title', '清空回收站'),
        message: t('welcome.trash.clear_all_msg', '确定要彻底删除回收站中的 {count} 部作品吗？', {
          count: trashed.length,
        }),
        detail: t('welcome.trash.clear_all_detail', '清空后所有已删除作品将无法恢复，文件将被移入系统废纸篓。'),
        confirmLabel: t('welcome.trash.clear_all_btn', '清空回收站'),
      }),
  };
}

/** Returns the folder where new works are created. */
function useDraftsDirectory(t: TranslateFn) {
  const draftsDir = useSignalStore(draftsDirectory);
  useEffect(() => {
    // A failure is dropped, and the page goes on showing the value that the signal holds.
    const read = () => void resolveDraftsDirectory().catch(() => undefined);
    read();
    // The folder may have been changed in another window.
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, []);
  return { draftsDir, handleChangeDraftsLocation: () => changeDraftsLocation(t) };
}

/**
 * Tells asynchronous code whether the component is still mounted. The returned function reads the
 * ref when called, so it gives the current answer even after a long await. The effect, not the
 * initial value, sets true, so a repeated mount in React's strict mode sets it again.
 */
function useIsShown(): () => boolean {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  return () => isShown.current;
}

/**
 * Looks the bridge up on each call and throws if it is absent. Call it inside `tellFailure`, as
 * the actions above do, so that the author sees the message.
 */
function projectBridge() {
  const project = globalThis.vantoroDesktop?.project;
  if (!project) throw new Error('桌面端工程桥服务未就绪，请重启 Studio');
  return project;
}

/**
 * The returned promise fulfils even when the action fails, so callers can't tell the two apart.
 * Steps that depend on success belong inside `action`.
 */
async function tellFailure(action: () => Promise<void>): Promise<void> {
  try {
    await action();
  } catch (failure) {
    notify('error', errorText(failure));
  }
}

interface Question {
  title: string;
  message: string;
  detail: string;
  confirmLabel: string;
}

/**
 * Nothing happens until the author confirms. `onConfirm` should handle its own errors, as the
 * callers' actions do through `tellFailure`.
 */
function confirmDanger(t: TranslateFn, onConfirm: () => Promise<void>, question: Question): void {
  dialogRegistry.open('builtin.dialog.confirm', {
    ...question,
    cancelLabel: t('common.cancel', '取消'),
    danger: true,
    onConfirm,
    onCancel: () => undefined,
  });
}

/**
 * Reads the clock once, so the two times are exactly the retention period apart: deleted at
 * 1,000,000, it expires at 605,800,000.
 */
function trashedNow({ path, title, lastOpenedAt }: RecentProject): TrashedProject {
  const deletedAt = Date.now();
  return { path, title, lastOpenedAt, deletedAt, expireAt: deletedAt + TRASH_RETENTION_MS };
}
