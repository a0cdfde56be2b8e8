/*
 * Draws the strip of buttons that choose a sidebar's panel. It keeps no state: the sidebar says
 * which panel is active, and a click only reports the id, so opening, closing and switching are
 * decided by the owner of `onPick`.
 */
import clsx from 'clsx';
import type { ReactNode } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { SidebarSide } from './width.ts';

export interface ActivityBarItem {
  id: string;
  /**
   * May end with a remark in brackets, which the visible text leaves out: `Assets (no project)` is
   * shown as `Assets`. A remark with a digit in it, as in `Log (2)`, stays.
   */
  label: string;
  icon: ReactNode;
  disabled: boolean;
}

export interface ActivityBarProps {
  items: readonly ActivityBarItem[];
  activeId: string | null | undefined;
  collapsed: boolean;
  side: SidebarSide;
  onPick: (id: string) => void;
}

/** Removes the remark in brackets that says why a panel can't be used now. Only the tooltip shows it. */
const withoutRemark = (label: string): string => label.replace(/ \(\D+\)$/, '');

/** One button for each panel of a sidebar. */
export function ActivityBar({ items, activeId, collapsed, side, onPick }: ActivityBarProps) {
  const { t } = useLanguage();
  return (
    <nav className={`activity-bar is-${side}`} aria-label={t('sidebar.activity_bar', '活动栏')}>
      {items.map(({ id, label, icon, disabled }) => {
        // A collapsed sidebar shows no button as pressed, even though `activeId` may still name
        // the panel that will return.
        const isActive = !collapsed && id === activeId;
        return (
          <button
            key={id}
            type="button"
            className={clsx('activity-item', isActive && 'is-active')}
            title={label}
            aria-label={label}
            aria-pressed={isActive}
            disabled={disabled}
            data-hint-anchor={id}
            onClick={() => onPick(id)}
          >
            <span className="activity-icon">{icon}</span>
            <span className="activity-label">{withoutRemark(label)}</span>
          </button>
        );
      })}
    </nav>
  );
}
