import { Menu } from '@base-ui/react/menu';
import clsx from 'clsx';
import { type KeyboardEvent, type ReactElement, type ReactNode, useState } from 'react';
import { useOwnDoubleClicks } from '../doubleClick.ts';
import { popupHost, useWindowDocument } from '../windowDocument.ts';
import { type DropdownMenuItem, DropdownMenuList } from './DropdownMenuList.tsx';
import { isShutter, PopupShutter } from './PopupShutter.tsx';
import { resolvePopupZIndex, useOpenPopupFlag } from './popupLayer.ts';

export interface DropdownMenuProps {
  /** The button that opens the menu. */
  trigger?: ReactElement<{ id?: string; disabled?: boolean }>;
  /** If given, the owner controls whether the menu is open, and `onOpenChange` tells it what the author wants. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  items?: readonly DropdownMenuItem[];
  onPick?: (id: string) => void;
  /** Further content after the items. */
  children?: (close: () => void) => ReactNode;
  /** For context menus, in place of a trigger: where the menu opens. */
  anchorPoint?: { x: number; y: number };
  align?: 'start' | 'center' | 'end';
  side?: 'top' | 'bottom' | 'left' | 'right';
  sideOffset?: number;
  minWidth?: number;
  contentClassName?: string;
  ariaLabel?: string;
  closeOnPick?: boolean;
  testId?: string;
}

/** The studio's one floating menu: actions under a button, a choice among values, or a context menu. */
export function DropdownMenu({
  trigger,
  open: controlledOpen,
  onOpenChange,
  items = [],
  onPick,
  children,
  anchorPoint,
  align = 'start',
  side = 'bottom',
  sideOffset = 4,
  minWidth = 220,
  contentClassName,
  ariaLabel,
  closeOnPick = true,
  testId,
}: DropdownMenuProps) {
  const { document } = useWindowDocument();
  const [ownOpen, setOwnOpen] = useState(false);
  const open = controlledOpen ?? ownOpen;
  const changeOpen = (next: boolean) => {
    setOwnOpen(next);
    onOpenChange?.(next);
  };
  const close = () => changeOpen(false);
  useOpenPopupFlag(open);
  useOwnDoubleClicks(open);
  const hadFocus = useHadFocus(open);
  const givesFocusBack = trigger !== undefined || hadFocus;

  const zIndex = open ? resolvePopupZIndex() : undefined;
  const place = trigger
    ? { side, sideOffset, align }
    : { side: 'bottom' as const, sideOffset: 0, align: 'start' as const, anchor: pointAnchor(anchorPoint) };
  return (
    <Menu.Root
      open={open}
      onOpenChange={(next, change) => (isShutter(change.event.target) ? change.cancel() : changeOpen(next))}
      modal={false}
    >
      {trigger && (
        <span data-dropdown-trigger className="contents">
          <Menu.Trigger
            render={trigger}
            id={trigger.props.id}
            disabled={trigger.props.disabled}
            onKeyDown={(event) => {
              // Arrows with Ctrl or Alt may be shortcuts of the studio.
              if (event.ctrlKey || event.metaKey || event.altKey) event.preventBaseUIHandler();
            }}
          />
        </span>
      )}
      <Menu.Portal container={popupHost(document)}>
        {zIndex && <PopupShutter zIndex={zIndex - 1} onDismiss={close} />}
        <Menu.Positioner {...place} collisionPadding={8} style={{ zIndex }}>
          <Menu.Popup
            className={clsx('dropdown-menu', contentClassName)}
            style={{ minWidth: `max(${minWidth}px, var(--anchor-width, 0px))` }}
            aria-label={ariaLabel}
            data-testid={testId}
            data-gives-focus-back={givesFocusBack}
            finalFocus={givesFocusBack ? undefined : false}
          >
            <DropdownMenuList items={items} onPick={onPick} closeOnPick={closeOnPick} />
            {children && <div onKeyDown={keepTyping}>{children(close)}</div>}
          </Menu.Popup>
        </Menu.Positioner>
      </Menu.Portal>
    </Menu.Root>
  );
}

/**
 * Whether something had the focus when the menu opened. If not, the library would focus the last used button after a
 * context menu, and arrow keys meant for the canvas would open that button's menu.
 */
function useHadFocus(open: boolean): boolean {
  const { document } = useWindowDocument();
  const [before, setBefore] = useState({ open: false, hadFocus: false });
  if (before.open !== open) {
    setBefore({ open, hadFocus: open ? document.activeElement !== document.body : before.hadFocus });
  }
  return before.hadFocus;
}

function pointAnchor(point: { x: number; y: number } | undefined) {
  return point && { getBoundingClientRect: () => new DOMRect(point.x, point.y, 0, 0) };
}

/** Keeps arrows and letters that are typed into a field of the menu from moving among the items. */
function keepTyping(event: KeyboardEvent): void {
  const isField = (event.target as Element).matches('input, textarea, select, [contenteditable]');
  if (isField && event.key !== 'Escape' && event.key !== 'Tab') event.stopPropagation();
}
