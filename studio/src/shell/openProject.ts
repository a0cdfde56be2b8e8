/** Keeps the open project's folder and its window in step: saved before it closes, watched, titled like the work. */
import { useEffect } from 'react';
import { isUnderDialog } from '#studio/components/dialog/layers.ts';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { askAuthor } from '#studio/core-api/askAuthor.ts';
import { translate } from '#studio/i18n/language.tsx';
import { saveUnwrittenPresets, unwrittenPresets } from '#studio/layout/stage/session/presetWrites.ts';
import { replyTo, reportOpenWork } from '#studio/mcp/requests.ts';
import { DISCARD_OFFER_MS, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createQueue } from '#studio/platform/queue.ts';
import { ask } from '#studio/registries/ask.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { normalizeRootKey } from '#studio/state/files/assetResolvers.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { agentTaskActiveStore } from '#studio/state/history/taskActivity.ts';
import { forgetEntryBaseline } from '#studio/state/saving/entryBaseline.ts';
import { finishLastWrites, mayLeave } from '#studio/state/saving/lastWrites.ts';
import {
  createNewProjectFolder,
  type OpenedProject,
  openProjectFolderAtPath,
  renameOpenedProject,
} from '#studio/state/saving/projectFolder.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { getSaveStatus, onSaved } from '#studio/state/saving/saveStatus.ts';
import { saveUnwrittenTexts, unwrittenTexts } from '#studio/state/saving/TextFileDraft.ts';
import { openOrGiveUp, orWayOut } from '#studio/state/saving/wayOut.ts';
import { getView, selectChapter } from '#studio/state/view/viewState.ts';
import { AUTHOR_ANSWER_MS } from '../../desktop/bridge/mcp.ts';
import { keepUnwrittenStory, makeWayForNewerStory } from './unwrittenStory.ts';

const TITLE_DELAY_MS = 400;
/** The main process gives up a page that it hasn't heard of for some seconds. */
const STILL_SAVING_MS = 500;

/** Opening writes nothing: what the loader has filled in or brought up to date goes to the disk with the first edit. */
export function openProject({ snapshot, projectRoot }: OpenedProject): void {
  openDocument.open(snapshot, projectRoot);
}

async function saveOpenWork(): Promise<void> {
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

/** Fields hand in what was typed when they are left. */
function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** A window closes once its page says that everything is written. */
export function useCloseHandshake(desktopMode: boolean): void {
  useEffect(() => {
    if (!desktopMode) return undefined;
    const bridge = getProjectBridge();
    let isImporting = false;
    const stopFollowing = bridge.onImportProgress(({ phase }) => (isImporting = phase === 'copying'));
    const stopFlushing = bridge.onFlushBeforeClose(async ({ id }) => {
      const stillSaving = setInterval(() => bridge.ackFlushBeforeClose(id, 'saving'), STILL_SAVING_MS);
      try {
        leaveField();
        const writing = Promise.all([saveOpenWork(), finishLastWrites()]).then(() => projectSaveController.flush());
        const choice = await orWayOut(writing, (signal) => askToLeave(folderIsSilent(), signal));
        if (choice === 'stay') return bridge.ackFlushBeforeClose(id, 'stays');
        // Who closes the window now may take the files for copied, and delete them from the camera's card.
        if (isImporting) throw new Error(translate('save.still_importing', '素材还在导入'));
        bridge.ackFlushBeforeClose(id, true);
      } catch (error) {
        const isUnsaved = getSaveStatus().status === 'error' || unwrittenTexts.size + unwrittenPresets.size > 0;
        const reason = errorText(error);
        const warning =
          isUnsaved && (await keepUnwrittenStory())
            ? translate(
                'save.close_keeps',
                '修改尚未保存：{reason}。再次关闭窗口时，修改会保存在这台电脑上，下次打开这部作品时可以恢复。',
                { reason },
              )
            : translate('save.close_refused', '修改尚未保存：{reason}。再次关闭窗口将丢弃这些修改。', { reason });
        const notice = notify('error', warning, { id: 'close-refused', duration: DISCARD_OFFER_MS });
        if (isUnsaved) {
          const stopFollowing = onSaved(() => {
            stopFollowing();
            dismissNotice(notice);
          });
        }
        bridge.ackFlushBeforeClose(id, false);
      } finally {
        clearInterval(stillSaving);
      }
    });
    const stopWaiting = bridge.onFlushTimeout(() =>
      notify('error', translate('save.still_writing', '保存未完成，窗口已保留。请稍后再关。')),
    );
    return () => {
      stopFollowing();
      stopFlushing();
      stopWaiting();
    };
  }, [desktopMode]);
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

/** For so long an edit counts as the beginning of the next one. */
const AT_WORK_MS = 5 * 60_000;

/** Opens another work for an outside client, which gets an error when the author stays in this one. */
async function switchOnRequest(read: () => Promise<OpenedProject | null>): Promise<void> {
  const reason = translate('save.client_leaves', '外部智能体请求打开另一部作品，当前作品会保存并关闭。');
  // Both questions together, for the client hangs up soon after.
  const request = { reason, signal: AbortSignal.timeout(AUTHOR_ANSWER_MS) };
  // A dialog would go with what was typed, and with the work the assistant's task and the steps of undo.
  const hasTask = agentTaskActiveStore.get() > 0;
  const isAtWork = isUnderDialog(window) || hasTask || editHistory.hasOwnStepSince(Date.now() - AT_WORK_MS);
  if (isAtWork && !(await askAuthor({ message: reason, confirmLabel: translate('save.let_client', '切换作品') })))
    throw new Error(translate('save.author_stays', '作者还在编辑当前作品，未切换作品'));
  if (!(await mayLeave(request))) throw new Error(translate('save.not_switched', '当前作品有未保存的修改，未切换作品'));
  await orWayOut(saveOpenWork(), () => Promise.reject(new Error(folderIsSilent())));
  await switchTo(read);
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

const folderIsSilent = (): string =>
  translate('save.waiting.saving', '还在等待作品文件夹写入修改：{folder}', {
    folder: openDocument.work.projectRoot ?? '',
  });

async function askToLeave(reason: string, signal?: AbortSignal): Promise<'given-up' | 'stay'> {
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

function replaceWork(next: OpenedProject | null): void {
  const { projectRoot } = openDocument.work;
  if (next) openProject(next);
  else openDocument.close();
  if (!projectRoot) return;
  projectSaveController.giveUp(projectRoot);
  // The texts of every work of the day would stay in memory.
  forgetEntryBaseline(projectRoot);
}

async function openNamedFolder(folder: string, title: string, open: typeof switchTo): Promise<void> {
  if (folder === openDocument.work.projectRoot) return;
  const meta = folder && (await getProjectBridge().readMeta(folder));
  if (!meta) throw new Error(translate('shell.folder_gone_no', '作品目录不存在或不是合法的 Vantoro 作品'));
  await open(() => openOrGiveUp(folder, openProjectFolderAtPath(folder, title || (meta.title ?? ''))));
}

function tellOfCrash(): void {
  const text = translate('save.reopened', '界面意外退出，已重新打开作品。最后几秒的修改可能没有保存。');
  notify('warning', text, { duration: DISCARD_OFFER_MS });
}

/** Opens the folder that was named when the studio was started, and opens or creates what outside clients ask for. */
export function useNamedProject(desktopMode: boolean): void {
  useEffect(() => {
    const mcp = globalThis.vantoroDesktop?.mcp;
    if (!desktopMode || !mcp) return undefined;
    const inOrder = createQueue();
    let underWay = 0;
    const run = (work: () => Promise<void>) => {
      underWay++;
      leaveField();
      return inOrder(work).finally(() => underWay--);
    };
    // A launch waits for its turn; an outside client is told to ask again.
    const serve = (callId: string, whenBusy: string, work: () => Promise<void>) =>
      replyTo(callId, () => (underWay > 0 ? Promise.reject(new Error(whenBusy)) : run(work).then(reportOpenWork)));
    const listening = [
      mcp.onOpenProject(({ callId, projectRoot, title, isAfterCrash }) => {
        if (callId)
          return serve(callId, translate('shell.another_work_being', '正在创建或打开另一部作品，请稍后重试'), () =>
            openNamedFolder(projectRoot, title, switchOnRequest),
          );
        return run(() => openNamedFolder(projectRoot, title, switchTo)).then(
          () => isAfterCrash && tellOfCrash(),
          (error: unknown) => notify('error', errorText(error)),
        );
      }),
      mcp.onCreateProject(({ callId, title }) =>
        serve(callId, translate('shell.another_work_being_opened', '正在打开另一部作品，请稍后重试'), () =>
          switchOnRequest(() => createNewProjectFolder(title.trim() || translate('shell.untitled_work', '未命名作品'))),
        ),
      ),
    ];
    return () => listening.forEach((stop) => stop());
  }, [desktopMode]);
}
