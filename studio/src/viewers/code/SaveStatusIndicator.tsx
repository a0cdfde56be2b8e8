/*
 * Shows the save state of a text file in one of four forms, tested in this order: saving, failed,
 * unsaved, saved. The failed and unsaved forms are buttons that call `saveNow`. The other two are
 * plain text, so a click during a save asks for no second one.
 */
import { CircleAlert, CircleCheck, Clock, LoaderCircle } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { TextFileState } from '#studio/state/saving/TextFileDraft.ts';

interface SaveStatusIndicatorProps extends Pick<TextFileState, 'saveStatus' | 'saveError' | 'lastSavedAt'> {
  isDirty: boolean;
  saveNow: () => void;
}

export function SaveStatusIndicator({
  saveStatus,
  saveError,
  lastSavedAt,
  isDirty,
  saveNow,
}: SaveStatusIndicatorProps) {
  const { t, lang } = useLanguage();
  if (saveStatus === 'saving') {
    return (
      <span className="viewer-save" title={t('viewport.preview.saving_detail', '正在写入本地磁盘…')}>
        <LoaderCircle className="animate-spin" />
        {t('viewport.preview.saving', '保存中…')}
      </span>
    );
  }
  // Tested before the unsaved state: after a failed save the text may still be dirty, and the
  // error would otherwise be hidden behind the unsaved label.
  if (saveStatus === 'error') {
    const failed = t('viewport.preview.save_failed', '保存失败');
    const title = saveError ? `${failed}: ${saveError}` : t('viewport.preview.click_retry', '点击重试保存');
    return (
      <button type="button" className="viewer-save text-err" title={title} onClick={saveNow}>
        <CircleAlert />
        {failed}
      </button>
    );
  }
  // `isDirty` counts as well as the status, so edited text does not read as saved while the status
  // lags behind.
  if (saveStatus === 'unsaved' || isDirty) {
    const title = t('viewport.preview.unsaved_hint', '防抖保存中，或点击立即保存 (Ctrl+S)');
    return (
      <button type="button" className="viewer-save text-warn" title={title} onClick={saveNow}>
        <Clock />
        {t('viewport.preview.unsaved', '未保存')}
      </button>
    );
  }
  // Without a save time this is undefined: the title then uses the general text, and React draws
  // nothing after the label.
  const time = lastSavedAt?.toLocaleTimeString(lang, { hour: '2-digit', minute: '2-digit', second: '2-digit' });
  const title = time
    ? `${t('viewport.preview.last_saved_at', '最近保存于')} ${time}`
    : t('viewport.preview.all_saved', '已全部保存');
  return (
    <span className="viewer-save" title={title}>
      <CircleCheck className="text-ok" />
      {t('viewport.preview.saved', '已保存')} {time}
    </span>
  );
}
