/*
 * Draws one row of the file tree, either as a draggable entry or with a field for its name. Both
 * kinds take their offset, height and indentation from `placeOf`, since the tree computes where
 * each row goes. Events are passed on with the row's node to handlers that the tree keeps in a
 * ref.
 */
import clsx from 'clsx';
import { ChevronRight } from 'lucide-react';
import { type DragEvent, memo, type MouseEvent, type ReactNode, type RefObject } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatMediaDuration } from '#studio/state/media/formatMedia.ts';
import { AssetStill, ROW_STILL_WIDTH, useAssetStill } from '../AssetStill.tsx';
import { getFileIconUrl, getFolderIconUrl } from '../fileIcons.ts';
import { indentOf, RowIcon } from '../FolderTrees.tsx';
import type { FsFile, FsTreeNode } from '../fsTree.ts';
import { NameField } from './NameField.tsx';

/**
 * In pixels. The tree's virtualizer uses the same number to compute offsets, so rows of another
 * height would overlap or leave gaps.
 */
export const ROW_HEIGHT = 26;

export interface RowHandlers {
  onClick: (event: MouseEvent, node: FsTreeNode) => void;
  /**
   * The depth is that of the entries beside a file or inside a folder: a file at depth 1 passes 1,
   * a folder at depth 1 passes 2.
   */
  onContextMenu: (event: MouseEvent, node: FsTreeNode, depth: number) => void;
  /**
   * Called for files only; entering a folder row does nothing.
   */
  onHover: (event: MouseEvent<HTMLElement>, file: FsFile) => void;
  /**
   * Called on leaving a folder row too, so it must cope with no hover having begun.
   */
  onLeave: () => void;
  onDragStart: (event: DragEvent, node: FsTreeNode) => void;
  onDragOver: (event: DragEvent, node: FsTreeNode) => void;
  onDrop: (event: DragEvent, node: FsTreeNode) => void;
}

interface RowPlace {
  depth: number;
  /**
   * Offset in pixels from the top of the whole list, not of the visible part.
   */
  top: number;
  /**
   * False for files and for the row of a new folder.
   */
  isOpen: boolean;
}

interface AssetTreeRowProps extends RowPlace {
  node: FsTreeNode;
  projectRoot: string;
  isSelected: boolean;
  isDragOver: boolean;
  /**
   * Read only when an event comes, so new handlers take effect without drawing the row again.
   */
  handlers: Readonly<RefObject<RowHandlers>>;
}

const placeOf = ({ depth, top }: RowPlace) => ({ top, height: ROW_HEIGHT, paddingLeft: indentOf(depth) });

/**
 * Memoized, so a row is skipped while its props stay the same. They are compared by identity, so a
 * new `node` object draws the row again even if its content is equal.
 */
export const AssetTreeRow = memo(function AssetTreeRow(props: AssetTreeRowProps) {
  const { node, depth, isOpen, projectRoot, isSelected, isDragOver, handlers } = props;
  // `aria-level` counts from 1 while `depth` counts from 0. Files get no `aria-expanded`, as they
  // can't be opened.
  return (
    <div
      className={clsx('asset-row', isDragOver && 'is-drop-target')}
      style={placeOf(props)}
      role="treeitem"
      aria-label={node.name}
      aria-level={depth + 1}
      aria-selected={isSelected}
      aria-expanded={node.isDir ? isOpen : undefined}
      title={node.relativePath}
      draggable
      onClick={(event) => handlers.current.onClick(event, node)}
      onContextMenu={(event) => handlers.current.onContextMenu(event, node, depth + Number(node.isDir))}
      onMouseEnter={(event) => node.isDir || handlers.current.onHover(event, node)}
      onMouseLeave={() => handlers.current.onLeave()}
      onDragStart={(event) => handlers.current.onDragStart(event, node)}
      onDragOver={(event) => handlers.current.onDragOver(event, node)}
      onDrop={(event) => handlers.current.onDrop(event, node)}
    >
      {node.isDir ? (
        <>
          <FolderSign name={node.name} isOpen={isOpen} />
          <span className="asset-row-name">{node.name}</span>
        </>
      ) : (
        <FileCells file={node} projectRoot={projectRoot} />
      )}
    </div>
  );
});

/** A row with a text field for its name. Without a node, it is the row of a new folder. */
export function NamingRow(props: RowPlace & Parameters<typeof NameField>[0]) {
  const { node, isOpen, onFinish } = props;
  return (
    <div className="asset-row" style={placeOf(props)}>
      {node && !node.isDir ? <Sign>{iconOf(node)}</Sign> : <FolderSign name={node?.name ?? ''} isOpen={isOpen} />}
      <NameField node={node} onFinish={onFinish} />
    </div>
  );
}

const Sign = ({ children }: { children: ReactNode }) => <span className="asset-row-sign">{children}</span>;

/**
 * Shared with the naming row, so a file keeps its icon while it is being renamed.
 */
const iconOf = ({ name, relativePath, mediaKind }: FsFile) => (
  <RowIcon src={getFileIconUrl(name, relativePath, mediaKind)} />
);

function FolderSign({ name, isOpen }: { name: string; isOpen: boolean }) {
  return (
    <Sign>
      <ChevronRight size={12} className={clsx('flex-none text-muted', isOpen && 'rotate-90')} />
      <RowIcon src={getFolderIconUrl(name, isOpen)} />
    </Sign>
  );
}

/**
 * A component of its own, so that the hook for the still runs for files and not for folders.
 */
function FileCells({ file, projectRoot }: { file: FsFile; projectRoot: string }) {
  const { t } = useLanguage();
  const still = useAssetStill(projectRoot, file, ROW_STILL_WIDTH);
  // An unknown duration is formatted as 0. The label is left out if the resulting text is empty.
  const duration = formatMediaDuration(still.duration ?? 0);
  return (
    <>
      <Sign>
        <AssetStill file={file} still={still}>
          {iconOf(file)}
        </AssetStill>
      </Sign>
      <span className="asset-row-name">{file.name}</span>
      {file.cloudPending && (
        <span className="studio-badge is-accent" title={t('welcomeTemplates.cloudTag', '云端素材，尚未下载到本地')}>
          {t('welcomeTemplates.cloudTagShort', '云')}
        </span>
      )}
      {duration && <small>{duration}</small>}
    </>
  );
}
