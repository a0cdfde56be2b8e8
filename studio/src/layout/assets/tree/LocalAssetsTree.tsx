/*
 * Joins the parts of the file tree: it filters the project's files, takes the open rows from
 * `useLocalTreeOps` and draws those that the virtualizer finds near the view. The scroller handles
 * keys, clicks and drops on the empty space, while rows reach the same state through one ref of
 * handlers. Naming, the context menu and the hover preview are coordinated here so that they don't
 * get in each other's way.
 */
import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import clsx from 'clsx';
import { type MouseEvent, useCallback, useMemo, useRef, useState } from 'react';
import { useLatest } from '#studio/components/useLatest.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { writeAssetDrag } from '../assetDrag.ts';
import { AssetHoverPreview } from '../AssetHoverPreview.tsx';
import type { AssetPanelProps } from '../AssetPanel.tsx';
import { filterTree, type FsTreeNode } from '../fsTree.ts';
import { useAssetHoverPreview } from '../useAssetHoverPreview.ts';
import { useRevealedRow } from '../useRevealedRow.ts';
import { AssetTreeRow, NamingRow, ROW_HEIGHT, type RowHandlers } from './AssetTreeRow.tsx';
import { LocalAssetContextMenu, type OpenTreeMenu } from './LocalAssetContextMenu.tsx';
import { LocalAssetEmptyState } from './LocalAssetEmptyState.tsx';
import { useLocalTreeDrag } from './useLocalTreeDrag.ts';
import { useLocalTreeOps } from './useLocalTreeOps.ts';

type LocalAssetsTreeProps = Pick<
  AssetPanelProps,
  'pool' | 'tree' | 'loading' | 'kind' | 'searchQuery' | 'revealed' | 'onImportFiles'
>;

/**
 * Looks through all levels, so a tree of nothing but nested empty folders gives false and the
 * empty state appears below their rows.
 */
const holdsFile = (node: FsTreeNode): boolean => !node.isDir || node.children.some(holdsFile);

/** Shows the project's files as a tree, to move, rename and delete them. Only the rows near the view are drawn. */
export function LocalAssetsTree(props: LocalAssetsTreeProps) {
  const { pool, tree, kind, searchQuery, revealed } = props;
  const { projectRoot } = pool;
  const { t } = useLanguage();
  const shown = useMemo(() => tree && filterTree(tree, { kind, searchQuery }), [tree, kind, searchQuery]);
  const ops = useLocalTreeOps(pool, shown, props);
  const { rows, namingIndex } = ops;
  // A finished move clears the selection, whose paths then no longer name the moved entries.
  const { dragOverPath, ...drop } = useLocalTreeDrag(props, ops.clearSelection);
  const [menu, setMenu] = useState<OpenTreeMenu | null>(null);
  // No preview appears while a name is being typed or the menu is open.
  const { hoverTarget, cancelHoverPreview, onHover, onLeave } = useAssetHoverPreview(namingIndex >= 0 || !!menu);

  const scroller = useRef<HTMLDivElement>(null);
  // With rows 10 to 20 in view, the overscan gives 6 to 24, and a naming row at 2 is put before
  // them. The set keeps that row from being drawn twice if it is in view anyway, and the filter
  // drops the -1 that stands for no naming.
  const inView = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 4,
    // The row in which a name is being typed stays mounted while it is scrolled out of view.
    rangeExtractor: useCallback(
      (range: Range) =>
        [...new Set([...defaultRangeExtractor(range), namingIndex])].filter((at) => at >= 0).toSorted((a, b) => a - b),
      [namingIndex],
    ),
  });
  // The index is also -1 if the revealed path has no row, for example inside a closed folder.
  useRevealedRow(inView, revealed ? rows.findIndex(({ node }) => node?.relativePath === revealed) : -1);

  // Stopping the event matters for rows: it would otherwise reach the scroller, which would
  // replace the row's menu with that of the empty space.
  const openMenu = (event: MouseEvent, node: FsTreeNode | null, depth: number) => {
    event.preventDefault();
    event.stopPropagation();
    cancelHoverPreview();
    if (node) ops.select(node);
    setMenu({ node, depth, at: { x: event.clientX, y: event.clientY } });
  };
  // The object is built anew on each render, but rows get only the ref, so this alone doesn't draw
  // them again.
  const handlers = useLatest<RowHandlers>({
    ...drop,
    onHover,
    onLeave,
    onContextMenu: openMenu,
    onClick(event, node) {
      cancelHoverPreview();
      ops.handleRowClick(event, node);
    },
    onDragStart(event, node) {
      cancelHoverPreview();
      // Drags the same entries that the menu's commands would apply to, which may be more than
      // this row.
      writeAssetDrag(event.dataTransfer, ops.operandsOf(node));
    },
  });

  // Clicks on rows bubble up to the scroller, so it clears the selection only if the target lies
  // in no row. An empty `dragOverPath` marks the whole tree as the target. The inner element has
  // the height of all rows, drawn or not, so that the scrollbar fits.
  return (
    <>
      <div
        ref={scroller}
        className={clsx('asset-scroller asset-tree', dragOverPath === '' && 'is-drop-target')}
        role="tree"
        aria-label={t('left_sidebar.resources.list_label', '素材')}
        aria-multiselectable
        tabIndex={0}
        {...drop}
        onKeyDown={ops.handleKeyDown}
        onScroll={cancelHoverPreview}
        onClick={({ target }) => (target as Element).closest('.asset-row') ?? ops.clearSelection()}
        onContextMenu={(event) => openMenu(event, null, 0)}
      >
        <div style={{ height: inView.getTotalSize() }}>
          {inView.getVirtualItems().map(({ index, start }) => {
            const { node, depth } = rows[index]!;
            // The row of a new folder has no node and uses the empty path as its key.
            const path = node?.relativePath ?? '';
            const place = { depth, top: start, isOpen: node !== null && ops.openFolders.has(path) };
            // A missing node means a new folder; a node at the naming index is being renamed.
            if (!node || index === namingIndex) {
              return <NamingRow key={path} {...place} node={node} onFinish={(name) => void ops.finishNaming(name)} />;
            }
            // Selection and drop target are passed as booleans, so a change draws only the
            // affected rows again.
            return (
              <AssetTreeRow
                key={path}
                {...{ ...place, node, projectRoot, handlers }}
                isSelected={ops.selected.has(path)}
                isDragOver={dragOverPath === path}
              />
            );
          })}
        </div>
        {namingIndex < 0 && !(shown && holdsFile(shown)) && <LocalAssetEmptyState {...props} />}
      </div>
      {menu && (
        <LocalAssetContextMenu
          {...menu}
          isOneOfMany={ops.rowsOf(menu.node).length > 1}
          meantCount={ops.operandsOf(menu.node).length}
          hasClipboard={ops.hasClipboard}
          onClose={() => setMenu(null)}
        />
      )}
      <AssetHoverPreview projectRoot={projectRoot} target={hoverTarget} />
    </>
  );
}
