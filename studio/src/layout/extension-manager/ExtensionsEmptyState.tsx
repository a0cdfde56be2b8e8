/*
 * Lays out an icon and a title with optional text, buttons and footer, for a list that is empty or
 * failed to load, and adds no wrapper for a part that is absent.
 */
import type { ReactNode } from 'react';

interface ExtensionsEmptyStateProps {
  icon: ReactNode;
  title: string;
  description?: string;
  actions?: ReactNode;
  footer?: ReactNode;
  /**
   * `error` sets the role `alert`, which screen readers announce; the classes stay the same.
   */
  tone?: 'default' | 'error';
}

export function ExtensionsEmptyState({ icon, title, description, actions, footer, tone }: ExtensionsEmptyStateProps) {
  return (
    <div className="inventory-empty extension-empty" role={tone === 'error' ? 'alert' : undefined}>
      {icon}
      <strong>{title}</strong>
      {description && <p>{description}</p>}
      {actions && <div className="mt-1.5 flex flex-wrap justify-center gap-2">{actions}</div>}
      {footer}
    </div>
  );
}
