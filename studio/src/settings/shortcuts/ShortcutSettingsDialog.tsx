/*
 * Frames the shortcut list in one of two ways: as a card inside the settings window, or as a
 * dialog of its own. Both offer the same sync switch, hint and button to reset everything, which
 * act on the shared provider, so neither frame has settings of its own to save or discard.
 */
import { Keyboard, RotateCcw } from 'lucide-react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { ToggleSwitch } from '#studio/components/inputs/ToggleSwitch.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useShortcutContext } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { ShortcutList } from './ShortcutList.tsx';

interface ShortcutSettingsDialogProps {
  /**
   * Matters only for the dialog; the embedded card shows without it.
   */
  open?: boolean;
  /** Shows a card of the settings window instead of a dialog of its own. */
  embedded?: boolean;
  /**
   * Called when the dialog closes. The embedded card has no close control and doesn't use it.
   */
  onCancel: () => void;
}

export function ShortcutSettingsDialog({ open = false, embedded = false, onCancel }: ShortcutSettingsDialogProps) {
  const { t } = useLanguage();
  const { syncEnabled, setSyncEnabled, resetAll } = useShortcutContext();
  // Stays below the hooks, which React needs to run in the same order on every render. Returning
  // null unmounts the list, so its search text and site mode start afresh at the next opening.
  if (!open && !embedded) return null;

  const title = t('shortcuts.title', '键盘快捷键');
  const resetText = t('shortcuts.reset_all', '全部恢复默认');
  const syncText = t('shortcuts.sync_enabled', '同步到账号');
  const syncSwitch = (
    <span className="flex flex-none items-center gap-2">
      {syncText}
      <ToggleSwitch checked={syncEnabled} onChange={setSyncEnabled} label={syncText} />
    </span>
  );
  const syncHint = syncEnabled
    ? t('shortcuts.foot_tip', '快捷键跟随账号保存，换设备登录同样生效。')
    : t('shortcuts.foot_tip_local', '已关闭同步：仅保存在本机，换设备登录不会带上这些自定义键位。');

  if (embedded) {
    return (
      <section aria-label={title} className="shortcut-card flex h-full flex-col gap-3">
        <header className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <h2 className="flex flex-1 items-center gap-2 text-base font-semibold whitespace-nowrap">
            <Keyboard size={16} className="flex-none" />
            {title}
          </h2>
          {syncSwitch}
          <StudioButton title={t('shortcuts.reset_all_hint', '把所有改过的键位一次性恢复为默认')} onClick={resetAll}>
            <RotateCcw />
            {resetText}
          </StudioButton>
        </header>
        <ShortcutList />
        <footer className="text-muted">{syncHint}</footer>
      </section>
    );
  }
  const footer = (
    <>
      {syncSwitch}
      <span className="flex-1 text-muted">{syncHint}</span>
      <StudioButton onClick={resetAll}>{resetText}</StudioButton>
    </>
  );
  // The window's own scrolling is off because the list scrolls its rows itself, which keeps the
  // search field in view.
  return (
    <DialogWindow title={title} icon={<Keyboard />} width={680} bodyScroll={false} footer={footer} onClose={onCancel}>
      <ShortcutList />
    </DialogWindow>
  );
}
