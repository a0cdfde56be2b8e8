/*
 * Shows the commands for one card at the point of the click and runs the one picked. A single list
 * holds each command's label, whether it is hidden and what it runs; the menu gets the visible
 * entries and reports an id, which leads back to the entry. The work itself is done by shared
 * functions for files, which get the file and, where they need it, the pool. The grid owns the
 * state of the menu and mounts this component only while the menu is open.
 */
import { Bot, Copy, Eraser, Folder, Sparkles, Trash2 } from 'lucide-react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isKeyableImageName } from '#studio/state/files/keyedImage.ts';
import { IS_MAC } from '#studio/state/shortcuts/chords.ts';
import {
  copyPathsAsText,
  isMedia,
  openTranscodeDialog,
  runRemoveImageBackground,
  showInFileManager,
} from '../fileActions.ts';
import { type AssetPool, confirmDelete } from '../fileChanges.ts';
import type { FsFile } from '../fsTree.ts';
import { addCardToChat } from './MediaGridAssetCard.tsx';

export interface OpenCardMenu {
  file: FsFile;
  /**
   * Coordinates in the viewport, taken from the mouse event, not from the scrolled content of the
   * grid.
   */
  at: { x: number; y: number };
}

interface CardMenuProps extends OpenCardMenu {
  pool: AssetPool;
  /**
   * Whether more than one card is selected. It only hides the two background commands; the others
   * still act on the one card.
   */
  isOneOfMany: boolean;
  onDeleted: () => void;
  onClose: () => void;
}

/** The context menu of a card. It acts on this card only, whatever else is selected. */
export function CardMenu({ pool, file, at, isOneOfMany, onDeleted, onClose }: CardMenuProps) {
  const { t } = useLanguage();
  // Removing a background is offered for one image at a time, so a selection of several hides it
  // even on a suitable file.
  const isKeyable = isKeyableImageName(file.name) && !isOneOfMany;
  // Ids must be unique, separators included, because a pick is resolved by the first entry with
  // its id.
  const entries: (DropdownMenuItem & { isHidden?: boolean; run?: () => unknown })[] = [
    {
      id: 'chat',
      label: t('left_sidebar.resources.card_to_chat', '添加到智能体对话'),
      icon: <Bot />,
      run: () => addCardToChat(file),
    },
    {
      id: 'transcode',
      label: t('left_sidebar.resources.ctx_transcode', 'Web 优化转码 (GPU 硬件加速)...'),
      icon: <Sparkles />,
      isHidden: !isMedia(file),
      run: () => openTranscodeDialog(pool, [file]),
    },
    {
      id: 'black',
      label: t('left_sidebar.resources.ctx_remove_black_bg', '去黑底（另存透明 PNG）'),
      icon: <Eraser />,
      isHidden: !isKeyable,
      run: () => runRemoveImageBackground(pool, file, 'black', t),
    },
    {
      id: 'white',
      label: t('left_sidebar.resources.ctx_remove_white_bg', '去白底（另存透明 PNG）'),
      icon: <Eraser />,
      isHidden: !isKeyable,
      run: () => runRemoveImageBackground(pool, file, 'white', t),
    },
    { id: 'before-paths', separator: true },
    {
      id: 'reveal',
      label: IS_MAC
        ? t('left_sidebar.resources.card_reveal_mac', '在系统访达中显示')
        : t('left_sidebar.resources.ctx_reveal', '在资源管理器中打开'),
      icon: <Folder />,
      run: () => showInFileManager(file),
    },
    {
      id: 'relative',
      label: t('left_sidebar.resources.card_copy_path', '复制相对路径'),
      icon: <Copy />,
      run: () => copyPathsAsText([file], 'relativePath'),
    },
    {
      id: 'absolute',
      label: t('left_sidebar.resources.ctx_copy_abs_path', '复制绝对路径'),
      icon: <Copy />,
      run: () => copyPathsAsText([file], 'path'),
    },
    { id: 'before-delete', separator: true },
    {
      id: 'delete',
      label: t('left_sidebar.resources.card_delete', '删除文件'),
      icon: <Trash2 />,
      danger: true,
      // The dialog runs on its own and the menu doesn't wait for it. `onDeleted` is handed over,
      // and the grid uses it to clear its selection.
      run: () => void confirmDelete(pool, [file], t, onDeleted),
    },
  ];
  // The menu is open for as long as it is mounted, so a reported change can only mean closing, and
  // `onClose` ignores the value. Separators have no `run`, hence the optional call.
  return (
    <DropdownMenu
      open
      onOpenChange={onClose}
      anchorPoint={at}
      ariaLabel={t('left_sidebar.resources.menu_label', '素材操作')}
      items={entries.filter(({ isHidden }) => !isHidden)}
      onPick={(picked) => entries.find(({ id }) => id === picked)?.run?.()}
    />
  );
}
