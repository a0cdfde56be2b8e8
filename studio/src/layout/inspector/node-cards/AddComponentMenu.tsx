/*
 * Draws a button that opens a menu of titled sections, and the rows to fill them with. The
 * dropdown hands its close function to the caller's sections callback, which builds the rows with
 * it. A click on an enabled row runs only the row's own handler, so that handler has to call close
 * when the menu should go away.
 */
import { Menu } from '@base-ui/react/menu';
import clsx from 'clsx';
import type { LucideIcon } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { getSemanticBadgeStyle, type SemanticRole } from '#core';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';

export interface AddComponentMenuSection {
  /** Unique within the menu. */
  title: string;
  /** Usually `MenuRow`s, which have to close the menu themselves. */
  content: ReactNode;
}

export interface AddComponentMenuProps {
  triggerLabel: string;
  triggerTitle?: string;
  /**
   * Called while the menu content renders, so the sections reflect the state of that moment. The
   * order of the array is the order on screen, with a separator before each section but the first.
   */
  sections: (close: () => void) => AddComponentMenuSection[];
}

/** The button at the foot of an inspector that adds further cards to it. */
export function AddComponentMenu({ triggerLabel, triggerTitle, sections }: AddComponentMenuProps) {
  return (
    <DropdownMenu
      side="top"
      align="center"
      ariaLabel={triggerLabel}
      trigger={
        <StudioButton className="add-component" title={triggerTitle}>
          {triggerLabel}
        </StudioButton>
      }
    >
      {(close) =>
        sections(close).map(({ title, content }, index) => (
          <Fragment key={title}>
            {index > 0 && <Menu.Separator className="dropdown-separator" />}
            <GroupHeader>{title}</GroupHeader>
            {content}
          </Fragment>
        ))
      }
    </DropdownMenu>
  );
}

function GroupHeader({ children }: { children: ReactNode }) {
  return <div className="dropdown-section-header">{children}</div>;
}

export interface MenuRowProps {
  icon: LucideIcon;
  label: string;
  badge?: string;
  /**
   * Has no effect without a badge; 'accent' applies when it is left out.
   */
  badgeTone?: SemanticRole;
  disabled?: boolean;
  title?: string;
  onClick: () => void;
}

/** A row of the add menu. Arrow keys skip disabled rows. */
export function MenuRow({
  icon: Icon,
  label,
  badge,
  badgeTone = 'accent',
  disabled = false,
  title,
  onClick,
}: MenuRowProps) {
  const content = (
    <>
      <span className="dropdown-item-icon">
        <Icon size={14} aria-hidden />
      </span>
      <span className="dropdown-item-label">{label}</span>
      {badge && (
        <span className="menu-row-badge" style={getSemanticBadgeStyle(badgeTone)}>
          {badge}
        </span>
      )}
    </>
  );
  const button = (
    <button
      type="button"
      className={clsx('menu-row dropdown-item', disabled && 'disabled')}
      title={title}
      disabled={disabled}
    >
      {content}
    </button>
  );
  // A disabled row is the bare button, outside the menu's own items and without a click handler.
  // An enabled row lends the same button to Menu.Item, which adds the handler; nativeButton tells
  // the library that the rendered element is a real button.
  return disabled ? button : <Menu.Item nativeButton closeOnClick={false} onClick={onClick} render={button} />;
}
