/*
 * Turns the state of an import or download into a small card with an icon, a title, a progress bar
 * and, after failures, a list of the files concerned. The card changes nothing in the import: it
 * reads `state` and reports clicks through `onCancel` and `onDismiss`. A few flags are derived
 * once from the phase and the failure count. They steer the border, icons, buttons and title
 * alike, so these can't contradict each other. The only state kept here is whether the failure
 * list is open.
 */
import clsx from 'clsx';
import { Check, ChevronDown, ChevronUp, CircleAlert, LoaderCircle, TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import type { ImportFailure } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import type { AssetImportState } from './import-queue.ts';

interface AssetImportProgressHUDProps {
  state: AssetImportState;
  onCancel: () => void;
  onDismiss: () => void;
  /**
   * Only changes wording and the handling of the phase "downloading". Without it the card speaks
   * of an import.
   */
  variant?: 'import' | 'download';
}

/** Shows the progress of an import or download, over the lower edge of the file list. */
export function AssetImportProgressHUD(props: AssetImportProgressHUDProps) {
  const { state, onCancel, onDismiss, variant = 'import' } = props;
  const { t } = useLanguage();
  const [isOpen, setIsOpen] = useState(false);
  // This return must stay below the hooks, because React needs the same hooks to run in each
  // render, also while the card is hidden.
  if (!state.visible) return null;

  const { phase, currentFile, percent, failures } = state;
  // Spinner, percentage, bar and cancel button all hang on `isCopying`, so a running download
  // shows its progress in the title and can be dismissed.
  const isDownloading = variant === 'download' && phase === 'downloading';
  // `isImporting` keeps the running look in phases other than "copying", for as long as the queue
  // says that it is at work.
  const isCopying = !isDownloading && (phase === 'copying' || state.isImporting);
  // One failure is enough to lose the green look: 9 imported and 1 failed in the phase "done"
  // gives `isSuccess` false and `hasFailures` true.
  const isSuccess = phase === 'done' && state.failedCount === 0;
  // This can be true while files are still being copied. The border and the triangle then warn at
  // once, next to the spinner.
  const hasFailures = state.failedCount > 0 || phase === 'error';
  // The list waits until copying is over, and it needs entries: an "error" phase with an empty
  // list gets the warning but no button for details.
  const hasDetails = !isCopying && hasFailures && failures.length > 0;
  return (
    <section
      className={clsx(
        'popover-panel absolute inset-x-2 bottom-2 flex flex-col gap-2 border p-2 text-xs',
        hasFailures ? 'border-warn' : isSuccess ? 'border-ok' : 'border-line',
      )}
    >
      <div className="flex items-center gap-2">
        {isCopying && <LoaderCircle size={16} className="shrink-0 animate-spin text-muted" />}
        {isSuccess && <Check size={16} className="shrink-0 text-ok" />}
        {hasFailures && <TriangleAlert size={16} className="shrink-0 text-warn" />}
        {phase === 'cancelled' && <CircleAlert size={16} className="shrink-0 text-muted" />}
        <div className="min-w-0 flex-1">
          <div role="status">
            <Titles {...{ state, variant, isDownloading, isCopying, isSuccess, hasFailures }} />
            {isCopying && <span className="ml-1 text-muted tabular-nums">{percent}%</span>}
          </div>
          {isCopying && currentFile && (
            <div className="truncate text-muted" title={currentFile}>
              {currentFile}
            </div>
          )}
        </div>
        {hasDetails && (
          <StudioButton
            variant="ghost"
            size="compact"
            aria-expanded={isOpen}
            title={
              isOpen
                ? t('left_sidebar.import.hide_details_tooltip', '收起错误明细')
                : t('left_sidebar.import.details_tooltip', '查看失败文件')
            }
            onClick={() => setIsOpen(!isOpen)}
          >
            {isOpen ? t('left_sidebar.import.hide_details', '收起') : t('left_sidebar.import.details', '明细')}
            {isOpen ? <ChevronUp size={12} /> : <ChevronDown size={12} />}
          </StudioButton>
        )}
        {isCopying ? (
          <StudioButton
            size="compact"
            title={t('left_sidebar.import.cancel_tooltip', '中止文件导入')}
            onClick={onCancel}
          >
            {t('left_sidebar.import.cancel', '取消')}
          </StudioButton>
        ) : (
          <IconButton label={t('left_sidebar.import.close', '关闭提示')} onClick={onDismiss}>
            <X size={14} />
          </IconButton>
        )}
      </div>
      {(isCopying || isSuccess) && <ProgressBar percent={isSuccess ? 100 : percent} />}
      {hasDetails && isOpen && <Failures failures={failures} />}
    </section>
  );
}

/**
 * The flags are handed down and not derived again, so the title agrees with the icons and the
 * border.
 */
interface TitlesProps extends Pick<AssetImportProgressHUDProps, 'state' | 'variant'> {
  isDownloading: boolean;
  isCopying: boolean;
  isSuccess: boolean;
  hasFailures: boolean;
}

function Titles({ state, variant, isDownloading, isCopying, isSuccess, hasFailures }: TitlesProps) {
  const { t } = useLanguage();
  // The short names are also the placeholders in the texts below, such as {imported}, so renaming
  // them here would leave the placeholders unfilled.
  const { current, total, importedCount: imported, failedCount: failed } = state;
  // The running titles are tested before the results, because failures may already be counted
  // during copying and must not announce the end.
  if (isDownloading) return t('left_sidebar.import.downloading', '正在下载 ({current}/{total})', { current, total });
  if (isCopying) return t('left_sidebar.import.copying', '正在导入素材 ({current}/{total})', { current, total });
  if (isSuccess) {
    return variant === 'download'
      ? t('left_sidebar.import.downloaded', '素材下载完成 (共 {imported} 个)', { imported })
      : t('left_sidebar.import.done', '素材导入完成 (共 {imported} 个)', { imported });
  }
  // Both lines can appear together: an import cancelled after a failure tells of the failures and
  // then how far it got.
  return (
    <>
      {hasFailures && (
        <div>
          {t('left_sidebar.import.failed', '导入结束：{imported} 个成功，{failed} 个失败', { imported, failed })}
        </div>
      )}
      {state.phase === 'cancelled' && (
        <div>{t('left_sidebar.import.cancelled', '导入已取消 (已导入 {imported}/{total})', { imported, total })}</div>
      )}
    </>
  );
}

/**
 * The path is the key of a row, so each path should occur only once in `failures`. Long lists
 * scroll inside the card.
 */
function Failures({ failures }: { failures: readonly ImportFailure[] }) {
  return (
    <ul className="max-h-40 overflow-y-auto">
      {failures.map(({ path, error }) => (
        <li key={path} className="wrap-anywhere" title={`${fileNameOf(path)}: ${errorText(error)}`}>
          {fileNameOf(path)} <span className="text-muted">{errorText(error)}</span>
        </li>
      ))}
    </ul>
  );
}
