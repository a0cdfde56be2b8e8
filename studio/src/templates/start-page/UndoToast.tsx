/*
 * Shows a notice at the bottom right with an undo and a close button, and asks the parent to take
 * it away when the time is up. The parent owns the state: the notice stays until `item` becomes
 * null.
 */
import { Undo2, X } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import type { TrashedProject } from '#studio/platform/desktopBridge.ts';

export interface WelcomeUndoToastProps {
  item: TrashedProject | null;
  onUndo: (item: TrashedProject) => void;
  onDismiss: () => void;
  durationMs?: number;
}

/** Offers for a few seconds to restore a work that was just moved to the trash. */
export function WelcomeUndoToast({ item, onUndo, onDismiss, durationMs = 8000 }: WelcomeUndoToastProps) {
  const { t } = useLanguage();
  // Calls the latest `onDismiss` without being a dependency, so a parent that passes a new
  // function on each render does not restart the countdown.
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    // Another item gets the full time: with 8000 ms, a work trashed 5000 ms after the first keeps
    // the notice until 13000 ms. The key below remounts the element, which restarts the bar's
    // animation too.
    if (!item) return undefined;
    const timer = setTimeout(() => dismiss(), durationMs);
    return () => clearTimeout(timer);
  }, [item, durationMs]);

  const close = t('common.close', '关闭');
  return (
    <div role="status" className="fixed right-8 bottom-8 z-10">
      {item && (
        <div
          key={`${item.path} ${item.deletedAt}`}
          className="relative flex w-104 items-center gap-3 overflow-hidden rounded-md bg-raised py-3 pr-2 pl-4 shadow-popup"
        >
          <Undo2 size={16} className="flex-none text-muted" aria-hidden />
          <p className="line-clamp-3 min-w-0 flex-1 wrap-anywhere">
            {t('welcome.trash.undo_message', '已将「{title}」移至回收站（7 天内可恢复）', { title: item.title })}
          </p>
          <StudioButton size="compact" onClick={() => onUndo(item)}>
            {t('welcome.trash.undo_btn', '撤销恢复')}
          </StudioButton>
          <IconButton label={close} onClick={onDismiss}>
            <X />
          </IconButton>
          <span
            className="absolute inset-x-0 bottom-0 h-0.5 start-page-countdown bg-accent"
            style={{ animationDuration: `${durationMs}ms` }}
          />
        </div>
      )}
    </div>
  );
}
