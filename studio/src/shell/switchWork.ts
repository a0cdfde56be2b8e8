/** Opens a work in this window once the one before is saved or given up, watches its folder and stores its title. */
import { useEffect } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { saveUnwrittenPresets } from '#studio/layout/stage/session/presetWrites.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { ask } from '#studio/registries/ask.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { normalizeRootKey } from '#studio/state/files/assetResolvers.ts';
import { forgetEntryBaseline } from '#studio/state/saving/entryBaseline.ts';
import { finishLastWrites, mayLeave } from '#studio/state/saving/lastWrites.ts';
import {
  type OpenedProject,
  openProjectFolderAtPath,
  renameOpenedProject,
} from '#studio/state/saving/projectFolder.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { saveUnwrittenTexts } from '#studio/state/saving/TextFileDraft.ts';
import { openOrGiveUp, orWayOut } from '#studio/state/saving/wayOut.ts';
import { getView, selectChapter } from '#studio/state/view/viewState.ts';
import { keepUnwrittenStory, makeWayForNewerStory } from './unwrittenStory.ts';

const TITLE_DELAY_MS = 400;

/** Opens a work without writing. What the loader has added or updated is saved with the first edit. */
export function openProject({ snapshot, projectRoot }: OpenedProject): void {
  openDocument.open(snapshot, projectRoot);
}

/** Opens the work in a folder. If it is open already, reloads it from the disk, with changes by others. */
export const switchToFolder = (projectRoot: string, title: string): Promise<void> =>
  switchTo(() => openOrGiveUp(projectRoot, openProjectFolderAtPath(projectRoot, title)), projectRoot);

/** Replaces the open work with the one that `read` gives. Pass `folder` if both may be the same work. */
export async function switchTo(read: () => Promise<OpenedProject | null>, folder?: string): Promise<void> {
  if (!(await mayLeave())) return;
  const isOpen = () => folder && normalizeRootKey(folder) === normalizeRootKey(openDocument.work.projectRoot ?? '');
  const staying = new AbortController();
  const outcome = await saveOrGiveUp(isOpen() ? makeWayForNewerStory(staying.signal) : undefined);
  if (outcome === 'stay') return staying.abort();
  const isOpenOne = isOpen();
  const shownChapter = isOpenOne ? openDocument.current?.chapters[getView().selectedChapterIndex]?.unitId : undefined;
  // Close the old state before reading the new one, or its edits would be saved over the new one.
  if (isOpenOne) {
    replaceWork(null);
    // Go on if a file can't be written: its text is kept, and written later.
    await finishLastWrites().catch((error: unknown) => notify('error', errorText(error)));
  }
  const next = await read();
  // Meanwhile the start page is shown, where the author may have opened another work.
  if (!next || (isOpenOne && openDocument.current)) return;
  // The author may have gone on editing meanwhile.
  if (outcome === 'saved' && (await saveOrGiveUp()) === 'stay') return;
  replaceWork(next);
  const chapterIndex = next.snapshot.chapters.findIndex(({ unitId }) => unitId === shownChapter);
  if (chapterIndex >= 0) selectChapter(chapterIndex);
}

export async function closeOpenWork(): Promise<void> {
  if ((await mayLeave()) && (await saveOrGiveUp()) !== 'stay') replaceWork(null);
}

/** Saves the open work after `before`. If that fails, as on a missing drive, asks whether to leave without saving. */
async function saveOrGiveUp(before?: Promise<void>): Promise<'saved' | 'given-up' | 'stay'> {
  try {
    const saving = Promise.resolve(before)
      .then(saveOpenWork)
      .then(() => 'saved' as const);
    return await orWayOut(saving, (signal) => askToLeave(folderIsSilent(), signal));
  } catch (error) {
    return askToLeave(errorText(error));
  }
}

function replaceWork(next: OpenedProject | null): void {
  const { projectRoot } = openDocument.work;
  if (next) openProject(next);
  else openDocument.close();
  if (!projectRoot) return;
  projectSaveController.giveUp(projectRoot);
  // Free the memory that the closed work's story texts take.
  forgetEntryBaseline(projectRoot);
}

export async function saveOpenWork(): Promise<void> {
  const { projectRoot, current } = openDocument.work;
  // Unsaved text files. If one can't be written, its viewer shows the error.
  await saveUnwrittenTexts().catch(() => undefined);
  // Save the open work first: an earlier work whose folder is gone would make the calls below fail.
  if (projectRoot) await projectSaveController.flush(projectRoot);
  await saveUnwrittenPresets();
  await projectSaveController.flush();
  if (!projectRoot || !current) return;
  await storeFolderTitle(projectRoot, current.main.meta.title);
  // The author may have gone on editing meanwhile.
  await projectSaveController.flush(projectRoot);
}

export const folderIsSilent = (): string =>
  translate('save.waiting.saving', '还在等待作品文件夹写入修改：{folder}', {
    folder: openDocument.work.projectRoot ?? '',
  });

export async function askToLeave(reason: string, signal?: AbortSignal): Promise<'given-up' | 'stay'> {
  // Keep the edits before asking, since the window may be ended while the question is open.
  const isKept = await keepUnwrittenStory();
  const question = {
    title: translate('save.unsaved', '修改尚未保存'),
    message: reason,
    detail: isKept
      ? translate('save.leaving_keeps', '如果现在离开，修改会保存在这台电脑上，下次打开这部作品时可以恢复。')
      : translate('save.leaving_discards', '离开作品将丢弃这些修改。'),
    confirmLabel: isKept ? translate('save.leave', '离开作品') : translate('save.discard', '丢弃修改并离开'),
    cancelLabel: translate('save.stay', '留在作品中'),
    danger: !isKept,
  };
  return (await ask(question, signal)) ? 'given-up' : 'stay';
}

export function useProjectFolderWatch(desktopMode: boolean, projectRoot: string | null): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot) return undefined;
    const bridge = getProjectBridge();
    const warn = (error: unknown) => console.warn('[project] 目录监听失败:', error);
    bridge.watchDir(projectRoot).catch(warn);
    return () => void bridge.unwatchDir().catch(warn);
  }, [desktopMode, projectRoot]);
}

/** Restores the work's download list. Unfinished cloud downloads start again. */
export function useRestoredDownloads(desktopMode: boolean, projectRoot: string | null): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot) return;
    import('#studio/state/downloads/queueFile.ts')
      .then(({ restoreDownloads }) => restoreDownloads(projectRoot))
      .catch((error: unknown) => console.warn('[downloads] 下载列表无法读取:', error));
  }, [desktopMode, projectRoot]);
}

/** Keeps the title in the start page's list the same as the work's own title. */
export function useProjectFolderTitle(desktopMode: boolean, projectRoot: string | null, title?: string): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot || title === undefined) return undefined;
    const timer = setTimeout(() => void storeFolderTitle(projectRoot, title), TITLE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [desktopMode, projectRoot, title]);
}

let stored: { projectRoot: string; title: string; done: Promise<void> } | null = null;

/** Stores the work's title for the start page's list, or waits for the earlier call that stores it. */
function storeFolderTitle(projectRoot: string, workTitle: string): Promise<void> {
  const title = workTitle.trim() || translate('topbar.untitled_project', '未命名作品');
  if (stored?.projectRoot === projectRoot && stored.title === title) return stored.done;
  const done: Promise<void> = renameOpenedProject(projectRoot, title).then(
    () => undefined,
    () => {
      // Ignores the error: no title is lost, and closing the work tries again.
      if (stored?.done === done) stored = null;
    },
  );
  stored = { projectRoot, title, done };
  return done;
}
