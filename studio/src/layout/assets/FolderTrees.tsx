/** The folders of the asset picker: those of the project on the disk, or those of the work's own resource list. */
import { useVirtualizer } from '@tanstack/react-virtual';
import clsx from 'clsx';
import { ChevronRight } from 'lucide-react';
import { type ComponentProps, type PointerEvent, type ReactNode, useMemo, useRef, useState } from 'react';
import type { PloqAssetFolder } from '#schema';
import { getFileIconUrl, getFolderIconUrl } from './fileIcons.ts';
import type { FsFile, FsFolder } from './fsTree.ts';
import { openRows } from './tree/rows.ts';

export const indentOf = (depth: number): number => 8 + 14 * depth;

/** In step with the rows' class. */
const ROW_HEIGHT = 24;

interface PickerRowProps extends ComponentProps<'button'> {
  depth?: number;
  isSelected?: boolean;
}

export function PickerRow({ depth = 0, isSelected, className, ...button }: PickerRowProps) {
  return (
    <button
      type="button"
      className={clsx(
        'flex h-control-sm w-full flex-none items-center gap-1.5 rounded-sm pr-2 text-left hover:bg-hover',
        isSelected && 'bg-accent-soft text-accent-strong',
        className,
      )}
      style={{ paddingLeft: indentOf(depth) }}
      aria-pressed={isSelected}
      {...button}
    />
  );
}

export const RowIcon = ({ src }: { src: string }) => (
  <img src={src} alt="" draggable={false} className="size-4 flex-none" />
);

interface FolderRowProps {
  name: string;
  depth: number;
  isOpen: boolean;
  onToggle: () => void;
  children?: ReactNode;
}

/** `children` stand before the name. */
function FolderRow({ name, depth, isOpen, onToggle, children }: FolderRowProps) {
  return (
    <PickerRow depth={depth} aria-pressed={undefined} aria-expanded={isOpen} onClick={onToggle}>
      <ChevronRight size={12} className={clsx('flex-none text-muted transition-[rotate]', isOpen && 'rotate-90')} />
      {children}
      <span className="truncate">{name}</span>
    </PickerRow>
  );
}

interface RowsInViewProps<Row> {
  rows: readonly Row[];
  children: (row: Row) => ReactNode;
}

/** A long list of rows in a box that scrolls, of which only those in view are drawn. */
export function RowsInView<Row>({ rows, children }: RowsInViewProps<Row>) {
  const list = useRef<HTMLDivElement>(null);
  const above = list.current ? list.current.offsetTop - list.current.parentElement!.offsetTop : 0;
  const inView = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current?.parentElement ?? null,
    estimateSize: () => ROW_HEIGHT,
    scrollMargin: above,
    overscan: 4,
  });
  const shown = inView.getVirtualItems();
  const paddingTop = (shown[0]?.start ?? above) - above;
  return (
    <div ref={list} className="flex-none" style={{ height: inView.getTotalSize(), paddingTop }}>
      {shown.map(({ index }) => children(rows[index]!))}
    </div>
  );
}

interface LocalFolderTreeProps {
  folder: FsFolder;
  /** A project-relative path. */
  value: string;
  onPick: (relativePath: string) => void;
  onHover: (event: PointerEvent<HTMLElement>, file: FsFile) => void;
  onLeave: () => void;
}

export function LocalFolderTree({ folder, value, onPick, onHover, onLeave }: LocalFolderTreeProps) {
  const [openFolders, setOpenFolders] = useState<ReadonlySet<string>>(new Set());
  const rows = useMemo(() => openRows(folder, openFolders, null), [folder, openFolders]);
  const toggle = (path: string) =>
    setOpenFolders((open) => new Set(open.has(path) ? [...open].filter((other) => other !== path) : [...open, path]));
  return (
    <RowsInView rows={rows}>
      {({ node: shown, depth }) => {
        // No folder is being named here.
        const node = shown!;
        const { name, relativePath } = node;
        if (node.isDir) {
          const isOpen = openFolders.has(relativePath);
          return (
            <FolderRow key={relativePath} {...{ name, depth, isOpen }} onToggle={() => toggle(relativePath)}>
              <RowIcon src={getFolderIconUrl(name, isOpen)} />
            </FolderRow>
          );
        }
        return (
          <PickerRow
            key={relativePath}
            depth={depth}
            isSelected={value === relativePath}
            title={relativePath}
            onClick={() => onPick(relativePath)}
            onPointerEnter={(event) => onHover(event, node)}
            onPointerLeave={onLeave}
          >
            <RowIcon src={getFileIconUrl(name, relativePath)} />
            <span className="truncate">{name}</span>
          </PickerRow>
        );
      }}
    </RowsInView>
  );
}

interface FolderTreeProps {
  folder: PloqAssetFolder;
  depth?: number;
  /** An asset id. */
  value: string;
  onPick: (assetId: string) => void;
}

export function FolderTree({ folder, depth = 0, value, onPick }: FolderTreeProps) {
  return (
    <>
      {folder.assets.map(({ id, name, ossKey }) => (
        <PickerRow key={id} depth={depth} isSelected={value === id} title={ossKey} onClick={() => onPick(id)}>
          <span className="truncate">{name}</span>
        </PickerRow>
      ))}
      {folder.children.map((child) => (
        <FolderSubTree key={child.id} folder={child} {...{ depth, value, onPick }} />
      ))}
    </>
  );
}

/** Closed until it is clicked; what is in it is drawn only then. */
function FolderSubTree({ folder, depth = 0, ...tree }: FolderTreeProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <FolderRow name={folder.name} {...{ depth, isOpen }} onToggle={() => setIsOpen(!isOpen)} />
      {isOpen && <FolderTree folder={folder} depth={depth + 1} {...tree} />}
    </>
  );
}
