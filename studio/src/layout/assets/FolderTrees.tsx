/** The folders of the asset picker: those of the project on the disk, or those of the work's own resource list. */
import clsx from 'clsx';
import { ChevronRight } from 'lucide-react';
import { type ComponentProps, type PointerEvent, type ReactNode, useState } from 'react';
import type { PloqAssetFolder } from '#schema';
import { getFileIconUrl, getFolderIconUrl } from './fileIcons.ts';
import type { FsFile, FsFolder } from './fsTree.ts';

export const indentOf = (depth: number): number => 8 + 14 * depth;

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
  getIcon?: (isOpen: boolean) => string;
  children: () => ReactNode;
}

/** Closed until it is clicked; what is in it is drawn only then. */
function FolderRow({ name, depth, getIcon, children }: FolderRowProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <PickerRow depth={depth} aria-pressed={undefined} aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <ChevronRight size={12} className={clsx('flex-none text-muted transition-[rotate]', isOpen && 'rotate-90')} />
        {getIcon && <RowIcon src={getIcon(isOpen)} />}
        <span className="truncate">{name}</span>
      </PickerRow>
      {isOpen && children()}
    </>
  );
}

interface FileHover {
  onHover?: (event: PointerEvent<HTMLElement>, file: FsFile) => void;
  onLeave?: (event: PointerEvent<HTMLElement>) => void;
}

interface LocalFolderTreeProps extends FileHover {
  folder: FsFolder;
  depth?: number;
  /** A project-relative path. */
  value: string;
  onPick: (relativePath: string) => void;
}

export function LocalFolderTree({ folder, depth = 0, ...tree }: LocalFolderTreeProps) {
  const { value, onPick, onHover, onLeave } = tree;
  return folder.children.map((child) =>
    child.isDir ? (
      <FolderRow
        key={child.path}
        name={child.name}
        depth={depth}
        getIcon={(isOpen) => getFolderIconUrl(child.name, isOpen)}
      >
        {() => <LocalFolderTree folder={child} depth={depth + 1} {...tree} />}
      </FolderRow>
    ) : (
      <PickerRow
        key={child.path}
        depth={depth}
        isSelected={value === child.relativePath}
        title={child.relativePath}
        onClick={() => onPick(child.relativePath)}
        onPointerEnter={(event) => onHover?.(event, child)}
        onPointerLeave={onLeave}
      >
        <RowIcon src={getFileIconUrl(child.name, child.relativePath)} />
        <span className="truncate">{child.name}</span>
      </PickerRow>
    ),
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
        <FolderRow key={child.id} name={child.name} depth={depth}>
          {() => <FolderTree folder={child} depth={depth + 1} value={value} onPick={onPick} />}
        </FolderRow>
      ))}
    </>
  );
}
