/*
 * Shows a flat list of files in two columns and holds the state around it: the selection, the open
 * context menu and the highlight while files are dragged over. The width of the scroller gives the
 * row height, the virtualizer picks the rows near the view, and each row takes its slice of the
 * files. Cards report events through one ref of handlers, which update the selection here. Files
 * dropped from the disk go to `onImportFiles` for the project's root folder.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import clsx from 'clsx';
import { CloudUpload, FolderPlus, Search } from 'lucide-react';
import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { EmptyPanel, LoadingPanel } from '#studio/components/EmptyPanel.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { chordFromEvent } from '#studio/state/shortcuts/chords.ts';
import { carriesDiskFiles, diskPathsOf, writeAssetDrag } from '../assetDrag.ts';
import type { AssetPanelProps } from '../AssetPanel.tsx';
import type { FsFile } from '../fsTree.ts';
import { extendSelection, NO_SELECTION, selectAll, selectOnly } from '../selection.ts';
import { selectedNodes } from '../tree/rows.ts';
import { useRevealedRow } from '../useRevealedRow.ts';
import { CardMenu, type OpenCardMenu } from './CardMenu.tsx';
import { type CardHandlers, MediaGridAssetCard } from './MediaGridAssetCard.tsx';

/**
 * The slices, the number of rows and the row height all follow this number, but a card only knows
 * whether it is in the first column. Another number needs other styles too.
 */
const COLUMNS = 2;
/** Gap and caption height must agree with the style sheet. */
const GAP = 8;
const CAPTION_HEIGHT = 26;

interface GridPaneProps extends Pick<
  AssetPanelProps,
  'pool' | 'loading' | 'revealed' | 'onImportFiles' | 'onImportClick'
> {
  files: readonly FsFile[];
  /** Whether the files are the results of a search. */
  isSearch: boolean;
}

/** Shows files as cards with thumbnails. Only the cards near the view are drawn. */
export function MediaGridAssetGridPane(props: GridPaneProps) {
  const { pool, files, revealed, onImportFiles } = props;
  const { projectRoot } = pool;
  const { t } = useLanguage();
  // React reads this start value on the first render only.
  const [selection, setSelection] = useState(revealed ? selectOnly(revealed) : NO_SELECTION);
  const [menu, setMenu] = useState<OpenCardMenu | null>(null);
  const [isDropTarget, setIsDropTarget] = useState(false);
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useCardRows(scroller, files.length);
  // The sixth file has index 5 and lies in row 2. A file that isn't in the list gives floor(-1 /
  // 2) = -1, the same as nothing to reveal.
  useRevealedRow(rows, revealed ? Math.floor(files.findIndex((file) => file.relativePath === revealed) / COLUMNS) : -1);

  // The handlers close over the current selection and files, and `useLatest` puts them behind one
  // ref, so the memoised cards needn't be drawn again to see new ones.
  const handlers = useLatest<CardHandlers>({
    onDragStart(event, file, duration) {
      const { paths } = selection;
      // Dragging a selected card takes the whole selection along; any other card goes alone and
      // leaves the selection as it is. The duration is that of the card under the pointer in both
      // cases.
      const dragged = paths.has(file.relativePath) ? selectedNodes(paths, files) : [file];
      writeAssetDrag(event.dataTransfer, dragged, duration);
    },
    onClick: (event, { relativePath }) =>
      setSelection(extendSelection(selection, relativePath, event, files) ?? selectOnly(relativePath)),
    onContextMenu(event, file) {
      event.preventDefault();
      // A right click inside the selection keeps it, which is how the menu learns that the card is
      // one of many.
      if (!selection.paths.has(file.relativePath)) setSelection(selectOnly(file.relativePath));
      setMenu({ file, at: { x: event.clientX, y: event.clientY } });
    },
  });
  const clearSelection = ({ target }: MouseEvent) => {
    // Clicks on cards bubble up to here after the card has set the selection. Without this check,
    // the later update would clear it at once.
    if (!(target as Element).closest('.asset-card')) setSelection(NO_SELECTION);
  };
  const selectByKey = (event: KeyboardEvent) => {
    if (chordFromEvent(event.nativeEvent) !== 'Primary+A') return;
    // Keeps the browser from marking the text of the whole page. The scroller has a `tabIndex` so
    // that it can receive keys at all.
    event.preventDefault();
    setSelection(selectAll(files));
  };
  // Serves both dragging over and dropping. Drags that don't come from the disk pass through
  // untouched, so that an outer element can handle them.
  const takeFiles = (event: DragEvent) => {
    if (!carriesDiskFiles(event.dataTransfer)) return;
    // While dragging over, this tells the browser that a drop is allowed; on the drop, it stops
    // the browser from opening the file itself.
    event.preventDefault();
    event.stopPropagation();
    setIsDropTarget(event.type !== 'drop');
    // The paths are read on the drop only, since browsers keep the list of files empty until then.
    if (event.type === 'drop') onImportFiles(diskPathsOf(event.dataTransfer.files), projectRoot);
  };

  // The inner box has the height of all rows, so the scrollbar is right although few cards exist.
  // Row 3 draws files 6 and 7, both at the same `start`.
  return (
    <>
      <div
        ref={scroller}
        className={clsx('asset-scroller asset-grid', isDropTarget && 'is-drop-target')}
        tabIndex={0}
        onClick={clearSelection}
        onKeyDown={selectByKey}
        onDragOver={takeFiles}
        onDragLeave={() => setIsDropTarget(false)}
        onDrop={takeFiles}
      >
        {files.length === 0 ? (
          <NoCards {...props} />
        ) : (
          <div
            role="listbox"
            aria-label={t('left_sidebar.resources.list_label', '素材')}
            aria-multiselectable
            style={{ height: rows.getTotalSize() }}
          >
            {rows
              .getVirtualItems()
              .flatMap(({ index, start }) =>
                files
                  .slice(index * COLUMNS, (index + 1) * COLUMNS)
                  .map((file, column) => (
                    <MediaGridAssetCard
                      key={file.relativePath}
                      {...{ file, projectRoot, column, handlers }}
                      top={start}
                      isSelected={selection.paths.has(file.relativePath)}
                    />
                  )),
              )}
          </div>
        )}
      </div>
      {menu && (
        <CardMenu
          {...menu}
          pool={pool}
          isOneOfMany={selectedNodes(selection.paths, files).length > 1}
          onDeleted={() => setSelection(NO_SELECTION)}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}

/** Lays out the rows of cards. Their height follows the sidebar's width, since thumbnails keep the ratio 16:9. */
function useCardRows(scroller: RefObject<HTMLDivElement | null>, count: number) {
  const [width, setWidth] = useState(320);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width));
    // The scroller is rendered even without files, so the ref is set by the time this effect runs.
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [scroller]);
  // For a width of 320, a card is (320 - 8) / 2 = 156 wide and its picture 87.75 high, rounded up
  // to 88. With the caption and the gap below, the row takes 88 + 26 + 8 = 122.
  const rowHeight = Math.ceil((((width - GAP) / COLUMNS) * 9) / 16) + CAPTION_HEIGHT + GAP;
  const rows = useVirtualizer({
    count: Math.ceil(count / COLUMNS),
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    overscan: 2,
  });
  // The virtualizer caches sizes and doesn't ask `estimateSize` again by itself. Without this,
  // rows would keep their old height and position after the sidebar is resized.
  useLayoutEffect(() => rows.measure(), [rows, rowHeight]);
  return rows;
}

/**
 * Loading comes first, since an empty list means nothing until the files have been read. An empty
 * search offers no import, because the project may well have files.
 */
function NoCards({ loading, isSearch, onImportClick }: GridPaneProps) {
  const { t } = useLanguage();
  if (loading) return <LoadingPanel>{t('left_sidebar.resources.loading_media', '读取媒体素材中…')}</LoadingPanel>;
  if (isSearch)
    return (
      <EmptyPanel icon={<Search />} title={t('left_sidebar.resources.cloud_no_match', '未匹配到相关素材')}>
        {t('left_sidebar.resources.search_empty_hint', '试试其他关键词')}
      </EmptyPanel>
    );
  return (
    <EmptyPanel
      icon={<CloudUpload />}
      title={t('left_sidebar.resources.empty_media', '暂无媒体素材')}
      actions={
        <StudioButton onClick={onImportClick}>
          <FolderPlus />
          {t('left_sidebar.resources.import_btn', '导入素材')}
        </StudioButton>
      }
    >
      {t('left_sidebar.resources.drop_hint', '从系统访达/资源管理器拖拽素材到此处')}
    </EmptyPanel>
  );
}
