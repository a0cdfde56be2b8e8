import { FolderOpen, LoaderCircle, TriangleAlert } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';

/** Shown in place of the canvas while no work is open. */
export function CanvasEmptyState({
  loading,
  loadError,
  hint,
}: {
  loading: boolean;
  loadError?: string | null;
  /** Says how to begin, for the plain browser, which has no start page. */
  hint?: string;
}) {
  const { t } = useLanguage();
  if (loading) {
    return (
      <div className="viewport-placeholder is-late" role="status" aria-busy aria-live="polite">
        <LoaderCircle size={28} className="animate-spin" />
        <strong>{t('canvas.empty_loading_title', '正在打开作品…')}</strong>
        <p>{t('canvas.empty_loading_hint', '正在读取作品数据，请稍候')}</p>
      </div>
    );
  }
  return (
    <div className="viewport-placeholder">
      <FolderOpen size={28} strokeWidth={1.5} />
      <strong>{t('canvas.empty_title', '尚未打开作品')}</strong>
      <p>{hint ?? t('canvas.empty_hint', '从开始页新建作品，或用「文件 → 导入作品包」')}</p>
      {loadError && (
        <p className="viewport-placeholder-error" role="alert">
          <TriangleAlert size={13} />
          {loadError}
        </p>
      )}
    </div>
  );
}
