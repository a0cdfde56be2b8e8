import { Menu } from '@base-ui/react/menu';
import clsx from 'clsx';
import { Check, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { popupHost, useWindowDocument } from '../windowDocument.ts';
import { resolvePopupZIndex } from './popupLayer.ts';

export interface DropdownMenuItem {
  id: string;
  label?: ReactNode;
  icon?: ReactNode;
  /** Text after the label, such as a shortcut. */
  hint?: ReactNode;
  title?: string;
  disabled?: boolean;
  danger?: boolean;
  /** Whether the item is the current choice or is switched on. Absent for plain actions. */
  checked?: boolean;
  separator?: boolean;
  /** A heading over the items that follow. */
  header?: boolean;
  children?: DropdownMenuItem[];
}

interface PickProps {
  onPick?: (id: string) => void;
  closeOnPick?: boolean;
}

/** The items of a menu or submenu. */
export function DropdownMenuList({ items, ...pick }: { items: readonly DropdownMenuItem[] } & PickProps) {
  const hasIcons = items.some((item) => Boolean(item.icon) || item.checked !== undefined);
  return items.map((item) => {
    if (item.separator) return <Menu.Separator key={item.id} className="dropdown-separator" />;
    if (item.header) {
      return (
        <div key={item.id} className="dropdown-section-header">
          {item.label}
        </div>
      );
    }
    if (item.children?.length) return <DropdownSubmenu key={item.id} item={item} hasIcons={hasIcons} {...pick} />;
    return <DropdownItem key={item.id} item={item} hasIcons={hasIcons} {...pick} />;
  });
}

interface RowProps {
  item: DropdownMenuItem;
  /** Whether any row has an icon or can be checked. The other rows then leave room too, so that the labels line up. */
  hasIcons: boolean;
}

const itemClass = (item: DropdownMenuItem) =>
  clsx('dropdown-item', item.danger && 'danger', item.disabled && 'disabled');

function DropdownItem({ item, hasIcons, onPick, closeOnPick = true }: RowProps & PickProps) {
  const isChoice = item.checked !== undefined;
  const role = isChoice ? { role: 'menuitemradio', 'aria-checked': item.checked } : { role: 'menuitem' };
  const content = (
    <>
      {isChoice && <span className="dropdown-item-check">{item.checked && <Check />}</span>}
      <ItemContent item={item} keepsIconRoom={hasIcons && !isChoice} hint={item.hint} />
    </>
  );
  // A disabled item is no `Menu.Item`, so that the arrow keys skip it.
  if (item.disabled) {
    return (
      <div {...role} aria-disabled className={itemClass(item)} title={item.title}>
        {content}
      </div>
    );
  }
  return (
    <Menu.Item
      {...role}
      className={itemClass(item)}
      title={item.title}
      closeOnClick={closeOnPick}
      onClick={() => onPick?.(item.id)}
    >
      {content}
    </Menu.Item>
  );
}

function ItemContent({
  item,
  keepsIconRoom,
  hint,
}: {
  item: DropdownMenuItem;
  keepsIconRoom: boolean;
  hint: ReactNode;
}) {
  return (
    <>
      {(item.icon || keepsIconRoom) && <span className="dropdown-item-icon">{item.icon}</span>}
      <span className="dropdown-item-label">{item.label}</span>
      {hint && <span className="dropdown-item-hint">{hint}</span>}
    </>
  );
}

/** Long enough to move the pointer from the row into its submenu. */
const SUBMENU_CLOSE_DELAY_MS = 140;

function DropdownSubmenu({ item, hasIcons, ...pick }: RowProps & PickProps) {
  const { document } = useWindowDocument();
  return (
    <div className="dropdown-submenu">
      <Menu.SubmenuRoot disabled={item.disabled}>
        <Menu.SubmenuTrigger
          className={clsx(itemClass(item), 'dropdown-item--submenu')}
          title={item.title}
          delay={0}
          closeDelay={SUBMENU_CLOSE_DELAY_MS}
        >
          <ItemContent item={item} keepsIconRoom={hasIcons} hint={<ChevronRight />} />
        </Menu.SubmenuTrigger>
        <Menu.Portal container={popupHost(document)}>
          <Menu.Positioner side="right" align="start" sideOffset={2} style={{ zIndex: resolvePopupZIndex() + 1 }}>
            <Menu.Popup className="dropdown-menu dropdown-submenu-panel">
              <DropdownMenuList items={item.children ?? []} {...pick} />
            </Menu.Popup>
          </Menu.Positioner>
        </Menu.Portal>
      </Menu.SubmenuRoot>
    </div>
  );
}
