import clsx from 'clsx';
import { CircleAlert, CircleCheck, type LucideIcon } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';

interface BannerProps {
  tone: 'ok' | 'err';
  icon?: LucideIcon;
  text: string;
  onRetry?: () => void;
  retryLabel?: string;
}

/** What came of the last thing tried in a form or a list; it stays until the next. */
export function Banner({ tone, icon, text, onRetry, retryLabel }: BannerProps) {
  const { t } = useLanguage();
  const isOk = tone === 'ok';
  const Icon = icon ?? (isOk ? CircleCheck : CircleAlert);
  return (
    <p
      role={isOk ? 'status' : 'alert'}
      className={clsx(
        'flex items-start gap-2 rounded-md px-3 py-2',
        isOk ? 'bg-ok/12 text-ok' : 'bg-err-soft text-err',
      )}
    >
      <Icon size={14} className="mt-0.5 flex-none" aria-hidden />
      <span className="min-w-0 flex-1 wrap-anywhere">{text}</span>
      {onRetry && (
        <button type="button" className="flex-none text-text hover:underline" onClick={onRetry}>
          {retryLabel ?? t('left_sidebar.resources.cloud_dl_retry', '重试')}
        </button>
      )}
    </p>
  );
}
