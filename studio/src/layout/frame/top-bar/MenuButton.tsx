/*
 * Wraps a dropdown menu around a compact button of the top bar, and passes the items and the
 * picked id through unchanged.
 */
import type { ReactNode } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { IconChevronDown } from '../frame.tsx';

export interface MenuButtonProps {
  title: string;
  icon?: ReactNode;
  showChevron?: boolean;
  items: readonly DropdownMenuItem[];
  onPick: (id: string) => void;
  variant?: 'default' | 'primary';
  align?: 'start' | 'end';
}

/**
 * The title serves as the button's text, its tooltip and the menu's accessible name, so it should
 * make sense without the icon. Any variant but "primary" is drawn as a ghost button.
 */
export function MenuButton({
  title,
  icon,
  showChevron = true,
  items,
  onPick,
  variant = 'default',
  align = 'start',
}: MenuButtonProps) {
  return (
    <DropdownMenu
      align={align}
      items={items}
      onPick={onPick}
      ariaLabel={title}
      trigger={
        <StudioButton size="compact" variant={variant === 'primary' ? 'primary' : 'ghost'} title={title}>
          {icon}
          {title}
          {showChevron && <IconChevronDown className="top-bar-chevron" />}
        </StudioButton>
      }
    />
  );
}
