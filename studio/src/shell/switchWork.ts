/** Opens a work in this window once the one before is saved. Its folder is watched, and gets the title of the work. */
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

/** Opening writes nothing: what the loader has filled in or brought up to date goes to the disk with the first edit. */
export function openProject({ snapshot, projectRoot }: OpenedProject): void {
  openDocument.open(snapshot, projectRoot);
}

/** Also opens the open work once more, which then shows what somebody else has made of it. */
export const switchToFolder = (projectRoot: string, title: string): Promise<void> =>
  switchTo(() => openOrGiveUp(projectRoot, openProjectFolderAtPath(projectRoot, title)), projectRoot);

/** The open work stays as it is until the next one has been read, unless both lie in the same folder, named beforehand. */
export async function switchTo(read: () => Promise<OpenedProject | null>, folder?: string): Promise<void> {
  if (!(await mayLeave())) return;
  const isOpen = () => folder && normalizeRootKey(folder) === normalizeRootKey(openDocument.work.projectRoot ?? '');
  if (isOpen()) await makeWayForNewerStory();
  const outcome = await saveOrGiveUp();
  if (outcome === 'stay') return;
  const isOpenOne = isOpen();
  const shownChapter = isOpenOne ? openDocument.current?.chapters[getView().selectedChapterIndex]?.unitId : undefined;
  // Edits and notes of the old state would be saved over the new one, which counts as known here once it is read.
  if (isOpenOne) {
    replaceWork(null);
    // A file that can't be written keeps nobody from the work, and its text waits.
    await finishLastWrites().catch((error: unknown) => notify('error', errorText(error)));
  }
  const next = await read();
  // From the start page, which shows meanwhile, the author may have opened another.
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

/** Edits that cannot be saved, on a drive that is gone for example, would else hold the author in their work for good. */
async function saveOrGiveUp(): Promise<'saved' | 'given-up' | 'stay'> {
  try {
    const saving = saveOpenWork().then(() => 'saved' as const);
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
  // The texts of every work of the day would stay in memory.
  forgetEntryBaseline(projectRoot);
}

export async function saveOpenWork(): Promise<void> {
  const { projectRoot, current } = openDocument.work;
  // A closed work's files can't be read, to see whether somebody else has changed them. Their viewer tells of a failure.
  await saveUnwrittenTexts().catch(() => undefined);
  // First, for an earlier work whose folder has gone would end the rest.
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
  // Before the question, for the window may be ended while that stands.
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

/** Downloads that were under way when the work was last open go on. */
export function useRestoredDownloads(desktopMode: boolean, projectRoot: string | null): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot) return;
    import('#studio/state/downloads/queueFile.ts')
      .then(({ restoreDownloads }) => restoreDownloads(projectRoot))
      .catch((error: unknown) => console.warn('[downloads] 下载列表无法读取:', error));
  }, [desktopMode, projectRoot]);
}

/** The start page lists the folder by the title of its work. */
export function useProjectFolderTitle(desktopMode: boolean, projectRoot: string | null, title?: string): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot || title === undefined) return undefined;
    const timer = setTimeout(() => void storeFolderTitle(projectRoot, title), TITLE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [desktopMode, projectRoot, title]);
}

let stored: { projectRoot: string; title: string; done: Promise<void> } | null = null;

/**
 * Gives the project its work's title in the list of the start page. Settles when the list has it, even if that was
 * begun earlier.
 */
function storeFolderTitle(projectRoot: string, workTitle: string): Promise<void> {
  const title = workTitle.trim() || translate('topbar.untitled_project', '未命名作品');
  if (stored?.projectRoot === projectRoot && stored.title === title) return stored.done;
  const done: Promise<void> = renameOpenedProject(projectRoot, title).then(
    () => undefined,
    () => {
      // The story file has the title anyway, and the next save tries again.
      if (stored?.done === done) stored = null;
    },
  );
  stored = { projectRoot, title, done };
  return done;
}
