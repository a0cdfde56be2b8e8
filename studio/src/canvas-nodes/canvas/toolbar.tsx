/*
 * Shows two canvas buttons, one that lays out the nodes again and one for the finder, and leaves
 * the work to the parent's callbacks. The finder button calls its callback directly, while the
 * layout button goes through a confirm dialog, because a new layout replaces positions set by
 * hand.
 */
import { RotateCcw, Search } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useShortcutLabel } from '#studio/state/shortcuts/ShortcutProvider.tsx';

interface CanvasToolbarProps {
  onFormatLayout: () => void;
  onToggleFinder: () => void;
}

export function CanvasToolbar({ onFormatLayout, onToggleFinder }: CanvasToolbarProps) {
  const { t } = useLanguage();
  const chord = useShortcutLabel('canvas.findNode');
  // Only opens the dialog. `onFormatLayout` is handed over as `onConfirm`, so the click alone
  // changes no layout.
  const confirmFormat = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      title: t('canvas.format_confirm_title', '格式化蓝图布局'),
      message: t('canvas.format_confirm_message', '将根据有向时间轴与剧情走向自动重新对齐当前蓝图中的所有节点。'),
      detail: t('canvas.format_confirm_detail', '此操作将覆盖您手动拖动调整的节点排版位置，是否确认继续？'),
      confirmLabel: t('canvas.format_confirm_btn', '确认格式化'),
      cancelLabel: t('canvas.format_cancel_btn', '取消'),
      onConfirm: onFormatLayout,
    });
  return (
    <div className="canvas-toolbar" role="toolbar">
      <StudioButton
        variant="ghost"
        size="compact"
        title={t('canvas.format_layout_tooltip', '重新排布节点：丢弃拖动位移错漏，完美根据有向时间轴进行一键归正对齐')}
        onClick={confirmFormat}
      >
        <RotateCcw />
        {t('canvas.format_layout_btn', '格式化布局')}
      </StudioButton>
      <StudioButton
        variant="ghost"
        size="compact"
        title={t('canvas.search_tooltip', '在当前章节中快速查找场景、分支、台词或选项{hint}', {
          hint: chordHint(chord),
        })}
        onClick={onToggleFinder}
      >
        <Search />
        {t('canvas.search_btn', '查找')}
        {chord && <kbd className="text-2xs text-faint">{chord}</kbd>}
      </StudioButton>
    </div>
  );
}

/**
 * The space is part of the hint, since `{hint}` directly follows the tooltip's text: 'F' becomes '
 * (F)', and an empty chord leaves no stray space or brackets.
 */
export const chordHint = (chord: string): string => (chord ? ` (${chord})` : '');
