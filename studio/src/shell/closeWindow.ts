/** Saves all that is unsaved before the window closes, and keeps the window open the first time that fails. */
import { useEffect } from 'react';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { unwrittenPresets } from '#studio/layout/stage/session/presetWrites.ts';
import { DISCARD_OFFER_MS, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { finishLastWrites } from '#studio/state/saving/lastWrites.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { getSaveStatus, onSaved } from '#studio/state/saving/saveStatus.ts';
import { unwrittenTexts } from '#studio/state/saving/TextFileDraft.ts';
import { orWayOut } from '#studio/state/saving/wayOut.ts';
import { askToLeave, folderIsSilent, saveOpenWork } from './switchWork.ts';
import { keepUnwrittenStory } from './unwrittenStory.ts';

/** How often to report that the page is still saving. The main process gives up a page that is silent for seconds. */
const STILL_SAVING_MS = 500;

/** Leaves the focused field, since some fields apply what was typed only then. */
export function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** Tells the main process when everything is written, so that it can close the window. */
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
        // Stay open during an import: the author may think that all files are copied, and delete the originals.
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
