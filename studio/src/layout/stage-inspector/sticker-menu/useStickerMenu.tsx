/** The context menu of stickers, on the monitor and in the list, and the keys for some of its commands. */
import { Bot, ClipboardPaste, Copy, Paintbrush, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { StageEntity } from '#schema';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { stickerMention } from '#studio/core-api/mentions/stickerProvider.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getStageSession, useStageSession } from '#studio/layout/stage/session/session.ts';
import { appendAgentMention } from '#studio/registries/signals/agentMention.ts';
import { stickerMentionTracker } from '#studio/registries/signals/trackers.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { isAwayFromSelected, isKeyOfField, isKeyOfOthers } from '#studio/state/shortcuts/dispatch.ts';
import {
  canPasteStickerStyle,
  getStickerFormatClipboard,
  setStickerFormatClipboard,
  useStickerFormatClipboard,
} from '../entities/styleClipboard.ts';
import { entityTypeLabel } from '../entities/typeLabels.ts';
import { buildStickerStylePatch, pickStickerStyle } from './stickerStyle.ts';

/**
 * The menu and the keys both run their commands from this table, so a check made inside a command
 * holds for either way in. The names must match the ids of the menu items, because the picked id
 * is used for the lookup. The session is read when a command runs, not during a render, which lets
 * `runKey` use the table outside of any component.
 */
const COMMANDS = {
  'add-to-chat'({ id }: StageEntity) {
    // Without a stage context, an open document or a mention for this sticker, the command ends
    // silently. The tracker is marked after the mention has been added, so such an attempt doesn't
    // count as use.
    const { context } = getStageSession();
    const mention = context && openDocument.current && stickerMention(openDocument.current, context, id);
    if (!mention) return;
    appendAgentMention(mention);
    stickerMentionTracker.markUsed();
  },
  duplicate: ({ id }: StageEntity) => getStageSession().duplicateEntity(id),
  'copy-style': (sticker: StageEntity) =>
    setStickerFormatClipboard(pickStickerStyle(sticker, getStageSession().themeLayout)),
  'paste-style'(sticker: StageEntity) {
    // A key press gets here without passing the menu's disabled items. So the command itself
    // checks that something was copied, that the sticker isn't locked and that the style fits it.
    const style = getStickerFormatClipboard();
    if (!style || sticker.isLocked || !canPasteStickerStyle(style, sticker)) return;
    getStageSession().updateEntity(sticker.id, buildStickerStylePatch(sticker, style));
  },
  delete: ({ id }: StageEntity) => getStageSession().deleteEntity(id),
};
/**
 * Derived from the table, so a key bound to a command that doesn't exist fails to compile.
 */
type Command = keyof typeof COMMANDS;

/** The commands by their keys, pressed with Ctrl or Command. */
const KEYS: Readonly<Record<string, Command>> = { d: 'duplicate', 'shift+c': 'copy-style', 'shift+v': 'paste-style' };

/**
 * Runs a command on the selected sticker. Each check that fails returns before `preventDefault`,
 * so a key that isn't meant for the stickers keeps its normal effect.
 */
function runKey(event: KeyboardEvent): void {
  const { selectedEntity } = getStageSession();
  if (!selectedEntity || !(event.ctrlKey || event.metaKey) || isKeyOfField(event) || isKeyOfOthers(event)) return;
  // With Shift held, the browser reports a capital letter, so the key is lowered and Shift is
  // written as a prefix: Ctrl+Shift+C becomes "shift+c". Plain Ctrl+C becomes "c", which isn't in
  // the table, so copying text still works.
  const command = KEYS[`${event.shiftKey ? 'shift+' : ''}${event.key.toLowerCase()}`];
  if (!command || isAwayFromSelected(event, command === 'duplicate')) return;
  // Browsers have their own use for some of these keys, such as Ctrl+D for a bookmark.
  event.preventDefault();
  COMMANDS[command](selectedEntity);
  // The copy is selected now. The original's row in the list loses the focus, so that the next keys go to the copy.
  if (command === 'duplicate') (document.activeElement as HTMLElement | null)?.blur();
}

interface OpenMenu {
  x: number;
  y: number;
  /**
   * Holds the id rather than the sticker, so the open menu shows the sticker's current state, such
   * as a lock set in the meantime.
   */
  stickerId: string;
}

/** The stickers' context menu. Only one view may register its keys, else closing one would remove them for both. */
export function useStageEntityContextMenu({ registerShortcuts = true } = {}) {
  const [open, setOpen] = useState<OpenMenu | null>(null);
  // `runKey` is defined outside the hook and so stays the same function, which the cleanup needs
  // to remove the right listener.
  useEffect(() => {
    if (!registerShortcuts) return undefined;
    window.addEventListener('keydown', runKey);
    return () => window.removeEventListener('keydown', runKey);
  }, [registerShortcuts]);
  // Selects the sticker before opening, so that the selection and the menu concern the same one.
  // The callback needs no dependencies because it reads the session when called.
  const openMenu = useCallback((x: number, y: number, { id }: StageEntity) => {
    getStageSession().setSelectedEntityId(id);
    setOpen({ x, y, stickerId: id });
  }, []);
  return { openMenu, menu: open && <StageEntityContextMenu {...open} onClose={() => setOpen(null)} /> };
}

function StageEntityContextMenu({ x, y, stickerId, onClose }: OpenMenu & { onClose: () => void }) {
  const { t } = useLanguage();
  const sticker = useStageSession(({ entities }) => entities.find(({ id }) => id === stickerId));
  // False while no stage is open, and for presets.
  const canChat = useStageSession(({ context }) => context !== null && context.targetType !== 'preset');
  // Subscribes to the clipboard, so that the paste item changes as soon as a style is copied.
  const style = useStickerFormatClipboard();
  // The sticker may be deleted while its menu is open. This return has to come after the hooks,
  // which must run in the same order on each render.
  if (!sticker) return null;
  // Made to be spread into a menu item: it adds nothing if the command is possible, else it
  // disables the item and gives the reason as its title.
  const unless = (isPossible: boolean, reason: string) => (isPossible ? {} : { disabled: true, title: reason });
  // Worked out even if pasting is possible, in which case `unless` drops it.
  const pasteProblem = style
    ? t('stage.context_menu.paste_style_mismatch', '格式来源：{type}，仅可刷给同类型贴片', {
        type: entityTypeLabel(style.sourceType, t),
      })
    : t('stage.context_menu.paste_style_empty', '剪贴板为空，先对某贴片「复制格式」');
  // Picking an item runs the command on the sticker as last rendered. Of the open changes, just
  // the closing one is passed on, since the menu is mounted already open.
  return (
    <DropdownMenu
      open
      ariaLabel={t('stage.inspector.sticker_actions', '贴片操作')}
      anchorPoint={{ x, y }}
      minWidth={180}
      items={[
        {
          id: 'add-to-chat',
          label: t('stage.context_menu.add_to_chat', '添加到 AI 对话'),
          icon: <Bot />,
          ...unless(
            canChat,
            t('stage.context_menu.add_to_chat_preset', '预制件贴片保存在独立文件，暂不支持引入 AI 对话'),
          ),
        },
        { id: 'separator', separator: true },
        { id: 'duplicate', label: t('stage.context_menu.duplicate', '复制'), icon: <Copy />, hint: 'Ctrl+D' },
        {
          id: 'copy-style',
          label: t('stage.context_menu.copy_style', '复制格式'),
          icon: <Paintbrush />,
          hint: 'Ctrl+Shift+C',
        },
        {
          id: 'paste-style',
          label: t('stage.context_menu.paste_style', '粘贴格式'),
          icon: <ClipboardPaste />,
          hint: 'Ctrl+Shift+V',
          ...unless(canPasteStickerStyle(style, sticker), pasteProblem),
        },
        {
          id: 'delete',
          label: t('stage.context_menu.delete', '删除'),
          icon: <Trash2 />,
          hint: 'Del',
          danger: true,
          ...unless(!sticker.isLocked, t('stage.context_menu.delete_locked', '贴片已锁定，先解锁再删除')),
        },
      ]}
      onPick={(command) => COMMANDS[command as Command](sticker)}
      onOpenChange={(isOpen) => !isOpen && onClose()}
    />
  );
}
