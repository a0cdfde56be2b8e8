/** The two folder trees of the asset picker: one for files on the disk, one for the work's own asset list. */
import clsx from 'clsx';
import { ChevronRight } from 'lucide-react';
import { type ComponentProps, type PointerEvent, type ReactNode, useMemo, useState } from 'react';
import type { PloqAssetFolder } from '#schema';
import { RowsInView } from '#studio/components/RowsInView.tsx';
import { getFileIconUrl, getFolderIconUrl } from './fileIcons.ts';
import type { FsFile, FsFolder } from './fsTree.ts';
import { openRows } from './tree/rows.ts';

/**
 * The left padding in pixels: 8 at depth 0, 22 at depth 1, 36 at depth 2.
 */
export const indentOf = (depth: number): number => 8 + 14 * depth;

interface PickerRowProps extends ComponentProps<'button'> {
  depth?: number;
  isSelected?: boolean;
}

/**
 * The other button props are spread last, so a caller's `aria-pressed` or `style` replaces the one
 * set here, and a `style` would drop the indent. Only `className` is merged.
 */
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

/**
 * The empty `alt` keeps screen readers from announcing the icon, as the name stands beside it.
 */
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

interface LocalFolderTreeProps {
  folder: FsFolder;
  /** A project-relative path. */
  value: string;
  onPick: (relativePath: string) => void;
  onHover: (event: PointerEvent<HTMLElement>, file: FsFile) => void;
  onLeave: () => void;
}

export function LocalFolderTree({ folder, value, onPick, onHover, onLeave }: LocalFolderTreeProps) {
  // Holds the relative paths of the open folders, so all are closed at first. The set lives as
  // long as this component: the picker removes the tree during a search, and afterwards the
  // folders are closed again.
  const [openFolders, setOpenFolders] = useState<ReadonlySet<string>>(new Set());
  // The open part of the tree is flattened into one list, because `RowsInView` works on rows and
  // not on nested folders.
  const rows = useMemo(() => openRows(folder, openFolders, null), [folder, openFolders]);
  // Builds a new set each time, since React and the memo above notice a change only by identity.
  // With "a" and "b" open, toggling "a" leaves "b", and toggling "c" then gives "b" and "c".
  // Closing a folder leaves the paths of open folders inside it in the set.
  const toggle = (path: string) =>
    setOpenFolders((open) => new Set(open.has(path) ? [...open].filter((other) => other !== path) : [...open, path]));
  return (
    <RowsInView rows={rows}>
      {({ node: shown, depth }) => {
        // A row without a node is a folder being named, which doesn't happen here.
        const node = shown!;
        const { name, relativePath } = node;
        // A click on a folder only opens or closes it. Files alone can be picked or previewed.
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

/**
 * Works in turns with `FolderSubTree`: this one draws a folder's assets and then its subfolders at
 * the same depth, and each open subfolder calls it again one level deeper. An asset at the root is
 * thus indented by 8, one in a first-level folder by 22.
 */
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

function FolderSubTree({ folder, depth = 0, ...tree }: FolderTreeProps) {
  // Each folder keeps its own state here. The contents are mounted only while it is open, so
  // closing a folder also forgets which folders inside it were open.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <FolderRow name={folder.name} {...{ depth, isOpen }} onToggle={() => setIsOpen(!isOpen)} />
      {isOpen && <FolderTree folder={folder} depth={depth + 1} {...tree} />}
    </>
  );
}
