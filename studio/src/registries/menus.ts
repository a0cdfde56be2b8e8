import type { ReactNode } from 'react';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { Registry } from './Registry.ts';
import { type EvalContext, evaluateWhen, type WhenClause } from './when.ts';

export interface MenuItemDescriptor {
  id: string;
  menuId: string;
  getLabel: (t: TranslateFn, context: EvalContext) => ReactNode;
  icon?: ReactNode;
  /** A destructive action. */
  danger?: boolean;
  separator?: boolean;
  /** Smaller numbers come first; fractions put an item between two others. */
  order: number;
  commandId?: string;
  /** The item is hidden unless all these conditions hold. */
  when?: WhenClause[];
  /** The item is greyed out unless all these conditions hold. */
  enabledWhen?: WhenClause[];
}

export interface ResolvedMenuItem extends Pick<
  MenuItemDescriptor,
  'id' | 'icon' | 'danger' | 'separator' | 'commandId'
> {
  /** Absent for a separator. */
  label?: ReactNode;
  disabled: boolean;
}

export class MenuRegistry extends Registry<MenuItemDescriptor> {
  getItemsFor(menuId: string, t: TranslateFn, context: EvalContext): ResolvedMenuItem[] {
    return this.getAll()
      .filter((item) => item.menuId === menuId && evaluateWhen(item.when, context))
      .toSorted((a, b) => a.order - b.order)
      .map(({ id, icon, danger, separator, commandId, enabledWhen, getLabel }) => ({
        id,
        icon,
        danger,
        separator,
        commandId,
        label: separator ? undefined : getLabel(t, context),
        disabled: !evaluateWhen(enabledWhen, context),
      }));
  }
}
