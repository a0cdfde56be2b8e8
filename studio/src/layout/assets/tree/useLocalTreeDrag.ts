/*
 * Decides what a drag over the tree may do and where a drop goes. Both events pass through
 * `accept`, then a drop either imports files from the disk or moves entries of the project.
 */
import { type DragEvent, useState } from 'react';
import { carriesDiskFiles, diskPathsOf, MOVE_MIME, readDraggedPaths } from '../assetDrag.ts';
import type { AssetPanelProps } from '../AssetPanel.tsx';
import { absolutePathOf, movableEntries, moveEntries } from '../fileChanges.ts';
import type { FsTreeNode } from '../fsTree.ts';
import { targetFolderOf } from './rows.ts';

/** Moves or imports what is dropped on the tree. Without a node, the drop is on the empty space below the rows. */
export function useLocalTreeDrag(
  { pool, onImportFiles }: Pick<AssetPanelProps, 'pool' | 'onImportFiles'>,
  onMoved: () => void,
) {
  // Null while nothing is dragged over the tree; the empty string stands for the project folder.
  const [dragOverPath, setDragOverPath] = useState<string | null>(null);

  function accept(event: DragEvent): boolean {
    if (!event.dataTransfer.types.includes(MOVE_MIME) && !carriesDiskFiles(event.dataTransfer)) return false;
    // Browsers allow a drop only where the dragover event was cancelled.
    event.preventDefault();
    // Otherwise a row's event would also reach the scroller, which would take it as one for the
    // project folder.
    event.stopPropagation();
    return true;
  }

  async function move(paths: string[], folder: string): Promise<void> {
    const entries = movableEntries(pool.projectRoot, paths, folder);
    if (entries.length > 0 && (await moveEntries(pool, entries, folder))) onMoved();
  }

  return {
    dragOverPath,
    // Over a file, its own row is marked, although the drop goes to its parent folder.
    onDragOver: (event: DragEvent, node?: FsTreeNode) => accept(event) && setDragOverPath(node?.relativePath ?? ''),
    onDragLeave: () => setDragOverPath(null),
    onDrop: (event: DragEvent, node?: FsTreeNode) => {
      if (!accept(event)) return;
      setDragOverPath(null);
      const { dataTransfer } = event;
      const folder = targetFolderOf(node);
      // Disk files win if a drag carries both. An import takes an absolute folder, a move one
      // relative to the project.
      if (carriesDiskFiles(dataTransfer)) onImportFiles(diskPathsOf(dataTransfer.files), absolutePathOf(pool, folder));
      else void move(readDraggedPaths(dataTransfer, MOVE_MIME), folder);
    },
  };
}
