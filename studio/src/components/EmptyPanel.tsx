import { LoaderCircle } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';

interface EmptyPanelProps {
  icon: ReactNode;
  title: string;
  /** Explains the title, such as how to fill the panel, or what went wrong. */
  children?: ReactNode;
  actions?: ReactNode;
  footer?: ReactNode;
  isError?: boolean;
}

/** Fills a panel or a list that has nothing to show. */
export function EmptyPanel({ icon, title, children, actions, footer, isError }: EmptyPanelProps) {
  return (
    <div className="empty-panel" role={isError ? 'alert' : undefined}>
      {icon}
      <strong>{title}</strong>
      {children && <p>{children}</p>}
      {actions && <div className="empty-panel-actions">{actions}</div>}
      {footer}
    </div>
  );
}

export function LoadingPanel({ children }: { children?: ReactNode }) {
  const { t } = useLanguage();
  return (
    <div className="empty-panel" role="status">
      <LoaderCircle className="animate-spin" />
      <p>{children ?? t('common.loading', '加载中…')}</p>
    </div>
  );
}
