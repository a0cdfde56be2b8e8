/** The rows of the cloud tree except for assets, and functions that asset rows use too. */
import clsx from 'clsx';
import { ChevronRight, Download, Image, KeyRound, LoaderCircle } from 'lucide-react';
import type { KeyboardEvent, MouseEvent } from 'react';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { getFolderIconUrl } from '../fileIcons.ts';
import { indentOf, RowIcon } from '../FolderTrees.tsx';
import { ROW_HEIGHT } from '../tree/AssetTreeRow.tsx';
import type { BranchRow, BulkDownload } from './rows.ts';

/**
 * `depth` starts at 0 for the top level, which treeItem announces as level 1. `top` is the row's
 * offset within the whole list, as the virtualizer computed it.
 */
interface Place {
  depth: number;
  top: number;
}

/**
 * The height is the constant from which the tree derives its offsets, so both must change
 * together.
 */
const placeOf = ({ depth, top }: Place) => ({ top, height: ROW_HEIGHT, paddingLeft: indentOf(depth) });

/** The props of a row that is activated by a click, Enter or Space. */
export const treeItem = (place: Place & { label: string }, activate: () => void) => ({
  className: 'asset-row',
  style: placeOf(place),
  role: 'treeitem',
  tabIndex: 0,
  'aria-label': place.label,
  'aria-level': place.depth + 1,
  onClick: activate,
  onKeyDown(event: KeyboardEvent) {
    // Keys pressed on a button inside the row bubble up to here. Without the target check, Enter
    // on the download button would toggle the row, and preventDefault would cancel the button's
    // own click.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Space would otherwise scroll the list.
    event.preventDefault();
    event.stopPropagation();
    activate();
  },
});

/** Makes the click handler for a button in a row. The click doesn't reach the row. */
export const rowAction = (run: () => void) => (event: MouseEvent) => {
  // The row has a click handler of its own, so without this a click on the download button would
  // also open or close the node. Enter on a focused button arrives as a click too and takes the
  // same path.
  event.stopPropagation();
  run();
};

const Spinner = () => <LoaderCircle size={12} className="flex-none animate-spin text-muted" />;

/**
 * Draws every row that can open. A `count` of null hides the number, while 0 is shown. Without
 * `downloadAll`, an empty span stands where the button would be.
 */
export function CloudFolderRow({ row, top }: { row: BranchRow; top: number }) {
  const { t } = useLanguage();
  const { kind, label, count, isOpen, isBusy, downloadAll } = row;
  // A folder counts its canvases, the other kinds count assets.
  const countTitle =
    kind === 'folder'
      ? t('left_sidebar.resources.cloud_count_canvases', '画布数量')
      : t('left_sidebar.resources.cloud_count_assets', '素材数量');
  const action = t('left_sidebar.resources.cloud_download_all', '下载全部');
  // The click only opens the confirmation, and the download waits for its answer. The check of
  // `downloadAll` satisfies the type, as the buttons are drawn only when it is set.
  const confirm = rowAction(() => downloadAll && confirmBulkDownload(downloadAll, t));
  return (
    <div {...treeItem({ ...row, top }, row.toggle)} aria-expanded={isOpen} aria-busy={isBusy}>
      <span className="asset-row-sign">
        <ChevronRight size={12} className={clsx('flex-none text-muted', isOpen && 'rotate-90')} />
        <BranchIcon {...row} />
      </span>
      <span className="asset-row-name" title={label}>
        {label}
      </span>
      {isBusy && <Spinner />}
      {count !== null && <small title={countTitle}>{count}</small>}
      {!downloadAll && <span className="w-6 flex-none" />}
      {downloadAll && (kind === 'folder' || kind === 'group') && (
        <IconButton label={action} onClick={confirm}>
          <Download />
        </IconButton>
      )}
      {downloadAll && (kind === 'canvas' || kind === 'library') && (
        <StudioButton variant="ghost" size="compact" onClick={confirm}>
          <Download />
          {action}
        </StudioButton>
      )}
    </div>
  );
}

/**
 * Only a canvas can show a cover, with a plain image icon if it has none. Apart from keys, the
 * other kinds get a folder icon chosen by label and open state.
 */
function BranchIcon({ kind, label, cover, isOpen }: BranchRow) {
  if (kind === 'key') return <KeyRound size={16} className="flex-none p-px text-accent" />;
  if (kind !== 'canvas') return <RowIcon src={getFolderIconUrl(label, isOpen)} />;
  return cover ? <RowIcon src={cover} /> : <Image size={16} className="flex-none p-px text-muted" />;
}

/**
 * An undefined `count` means that the number isn't known, so the message speaks of the whole
 * folder instead. The check is for undefined and not for a falsy value, so a count of 0 still
 * gives the message with a number.
 */
function confirmBulkDownload({ count, run }: BulkDownload, t: TranslateFn): void {
  dialogRegistry.open('builtin.dialog.confirm', {
    title: t('left_sidebar.resources.cloud_bulk_title', '确认批量下载'),
    message:
      count === undefined
        ? t(
            'left_sidebar.resources.cloud_bulk_folder_desc',
            '将下载该文件夹下全部素材（含子文件夹与画布），可能产生较大流量。',
          )
        : t(
            'left_sidebar.resources.cloud_bulk_desc',
            '将下载 {count} 个素材到当前工程 assets 目录，可能产生较大流量。',
            { count },
          ),
    confirmLabel: t('left_sidebar.resources.cloud_bulk_confirm', '开始下载'),
    onConfirm: run,
  });
}

/**
 * A line of text that ignores the pointer and has no tree role or tab stop. The spinner's slot
 * keeps its width when empty, so the label doesn't move when loading starts or ends.
 */
export function CloudHintRow(props: Place & { label: string; isBusy?: boolean }) {
  return (
    <div className="asset-row pointer-events-none text-xs text-faint" style={placeOf(props)}>
      <span className="flex w-3 flex-none">{props.isBusy && <Spinner />}</span>
      {props.label}
    </div>
  );
}

/**
 * Here only the button reacts, not the row, so treeItem isn't used and only the position is shared
 * with other rows.
 */
export function CloudLoadMoreButton(props: Place & { isBusy: boolean; load: () => void }) {
  const { t } = useLanguage();
  return (
    <div className="asset-row" style={placeOf(props)}>
      <StudioButton variant="ghost" size="compact" className="ml-2" loading={props.isBusy} onClick={props.load}>
        {t('left_sidebar.resources.cloud_load_more', '加载更多画布')}
      </StudioButton>
    </div>
  );
}
