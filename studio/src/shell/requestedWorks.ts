/** Opens a work at a launch or after a crash, and opens or creates works for outside clients. */
import { useEffect } from 'react';
import { runningTasks } from '#studio/agent/conversations/runState.ts';
import { isUnderDialog } from '#studio/components/dialog/layers.ts';
import { notify } from '#studio/components/notice.tsx';
import { askAuthor } from '#studio/core-api/askAuthor.ts';
import { translate } from '#studio/i18n/language.tsx';
import { replyTo, reportOpenWork } from '#studio/mcp/requests.ts';
import { DISCARD_OFFER_MS, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { createQueue } from '#studio/platform/queue.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { mayLeave } from '#studio/state/saving/lastWrites.ts';
import { createNewProjectFolder, openProjectFolderAtPath } from '#studio/state/saving/projectFolder.ts';
import { openOrGiveUp, orWayOut } from '#studio/state/saving/wayOut.ts';
import { AUTHOR_ANSWER_MS } from '../../desktop/bridge/mcp.ts';
import { leaveField } from './closeWindow.ts';
import { folderIsSilent, saveOpenWork, switchTo } from './switchWork.ts';

/** After an edit, the author counts as still working for this long. */
const AT_WORK_MS = 5 * 60_000;

export function useRequestedWorks(desktopMode: boolean): void {
  useEffect(() => {
    const mcp = globalThis.vantoroDesktop?.mcp;
    if (!desktopMode || !mcp) return undefined;
    const inOrder = createQueue();
    let underWay = 0;
    const run = (switching: () => Promise<void>) => {
      underWay++;
      const { work } = openDocument;
      const field = document.activeElement as HTMLElement | null;
      leaveField();
      return inOrder(switching).finally(() => {
        underWay--;
        // If the work stays open, the author goes on typing.
        if (openDocument.work === work && document.activeElement === document.body) field?.focus();
      });
    };
    // Serves an outside client's request, or refuses it while a work is being opened or created.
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
          (error: Error) => notify('error', error),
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

/** Opens another work for an outside client. Throws when the author wants to stay in the open one. */
const switchOnRequest: typeof switchTo = async (read) => {
  const reason = translate('save.client_leaves', '外部智能体请求打开另一部作品，当前作品会保存并关闭。');
  // End unanswered questions before the client hangs up.
  const request = { reason, signal: AbortSignal.timeout(AUTHOR_ANSWER_MS) };
  // Ask an author at work first: switching may close a dialog, ends the agent's task and clears the undo history.
  const hasTask = runningTasks.size > 0;
  const isAtWork = isUnderDialog(window) || hasTask || editHistory.hasOwnStepSince(Date.now() - AT_WORK_MS);
  if (isAtWork && !(await askAuthor({ message: reason, confirmLabel: translate('save.let_client', '切换作品') })))
    throw new Error(translate('save.author_stays', '作者还在编辑当前作品，未切换作品'));
  if (!(await mayLeave(request))) throw new Error(translate('save.not_switched', '当前作品有未保存的修改，未切换作品'));
  await orWayOut(saveOpenWork(), () => Promise.reject(new Error(folderIsSilent())));
  await switchTo(read);
};
