/*
 * Draws a one-line notice with an icon, a text and optional buttons. The tone sets the colours,
 * the default icon and the role, and the buttons for retry and close appear only if their
 * callbacks are given. It holds no state, so closing it is up to the owner's onClose.
 */
import clsx from 'clsx';
import { CircleAlert, CircleCheck, type LucideIcon, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { IconButton, StudioButton } from './StudioButton.tsx';

interface BannerProps {
  tone: 'ok' | 'err';
  icon?: LucideIcon;
  text: string;
  onRetry?: () => void;
  /**
   * Has an effect only together with onRetry; without it a translated default is used.
   */
  retryLabel?: string;
  onClose?: () => void;
  closeLabel?: string;
  /** Further buttons after the text. */
  children?: ReactNode;
}

/** Shows a result or an error in a view, until the owner removes it. */
export function Banner({ tone, icon, text, onRetry, retryLabel, onClose, closeLabel, children }: BannerProps) {
  const { t } = useLanguage();
  // Screen readers announce an alert at once, whereas a status waits for a pause.
  const isOk = tone === 'ok';
  const Icon = icon ?? (isOk ? CircleCheck : CircleAlert);
  return (
    <div
      role={isOk ? 'status' : 'alert'}
      className={clsx('flex flex-none items-center gap-2 rounded-md px-3 py-1.5', isOk ? 'bg-ok/12' : 'bg-err-soft')}
    >
      <Icon size={14} className={clsx('flex-none', isOk ? 'text-ok' : 'text-err')} aria-hidden />
      <p className="max-h-40 min-w-0 flex-1 overflow-y-auto py-0.5 wrap-anywhere whitespace-pre-line select-text">
        {text}
      </p>
      {children}
      {onRetry && (
        <StudioButton size="compact" onClick={onRetry}>
          {retryLabel ?? t('left_sidebar.resources.cloud_dl_retry', '重试')}
        </StudioButton>
      )}
      {onClose && (
        <IconButton label={closeLabel ?? t('common.close', '关闭')} onClick={onClose}>
          <X />
        </IconButton>
      )}
    </div>
  );
}
