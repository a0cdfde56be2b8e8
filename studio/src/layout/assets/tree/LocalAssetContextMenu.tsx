import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { notify } from '#studio/components/notice.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { nextTask } from '#studio/platform/nextTask.ts';
import { commandRegistry, menuRegistry } from '#studio/registries/registries.ts';
import { isKeyableImageName } from '#studio/state/files/keyedImage.ts';
import { isMedia } from '../fileActions.ts';
import type { FsTreeNode } from '../fsTree.ts';

export interface OpenTreeMenu {
  /** Null if the empty space below the rows was clicked. */
  node: FsTreeNode | null;
  depth: number;
  at: { x: number; y: number };
}

interface LocalAssetContextMenuProps extends OpenTreeMenu {
  isOneOfMany: boolean;
  /** The number of files and folders that the commands apply to. */
  meantCount: number;
  hasClipboard: boolean;
  onClose: () => void;
}

/** The context menu of the file tree. Extensions can add entries to it. */
export function LocalAssetContextMenu(props: LocalAssetContextMenuProps) {
  const { node, depth, at, isOneOfMany, meantCount, hasClipboard, onClose } = props;
  const { t } = useLanguage();
  const context = {
    node,
    depth,
    hasNode: node !== null,
    isDir: node?.isDir ?? false,
    isMedia: node !== null && isMedia(node),
    isKeyableImage: node?.isDir === false && isKeyableImageName(node.name),
    canCreateFolderHere: node?.isDir ?? true,
    isMultiSelected: isOneOfMany,
    hasClipboard,
    selectedCount: meantCount,
  };
  const items = menuRegistry
    .getItemsFor('resource-pool-context', t, context)
    .filter(
      (item, index, all) => !item.separator || (index > 0 && index < all.length - 1 && !all[index - 1]!.separator),
    );
  const run = (picked: string) => {
    const { commandId } = items.find(({ id }) => id === picked)!;
    if (!commandId) return;
    // Runs after the menu has closed and given the focus back. Otherwise a name field that the command opens would lose
    // it.
    nextTask()
      .then(() => commandRegistry.execute(commandId, context))
      .catch((error: Error) => notify('error', error));
  };
  return (
    <DropdownMenu
      open
      onOpenChange={onClose}
      anchorPoint={at}
      ariaLabel={t('left_sidebar.resources.menu_label', '素材操作')}
      items={items}
      onPick={run}
    />
  );
}
