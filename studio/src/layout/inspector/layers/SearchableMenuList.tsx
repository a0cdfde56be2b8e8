/*
 * Shows menu rows that can be narrowed by typing and picked with the pointer or the keyboard. The
 * keys are handled on the search field, so a list too short to have one gets no highlight either.
 * `query` decides which rows are shown, and `active` is worked out from `position` and that list
 * on each render.
 */
import clsx from 'clsx';
import type { LucideIcon } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { MenuRow } from '../node-cards/AddComponentMenu.tsx';

export interface SearchableMenuItem {
  id: string;
  label: string;
  icon: LucideIcon;
  hint?: string;
  title?: string;
  disabled?: boolean;
}

export interface SearchableMenuListProps {
  items: readonly SearchableMenuItem[];
  onPick: (id: string) => void;
  /** From this number of items on there is a search field. */
  searchThreshold?: number;
  placeholder: string;
  emptyLabel: string;
}

export function SearchableMenuList({
  items,
  onPick,
  searchThreshold = 6,
  placeholder,
  emptyLabel,
}: SearchableMenuListProps) {
  const [query, setQuery] = useState('');
  const [position, setPosition] = useState(0);
  // Counts all items rather than the matches, or the field would vanish while typing.
  const isSearchable = items.length >= searchThreshold;
  const wanted = query.trim().toLowerCase();
  // The hint is searched too. An empty query matches every item.
  const shown = items.filter(({ label, hint = '' }) => `${label} ${hint}`.toLowerCase().includes(wanted));
  // Keeps the highlight inside a list that has become shorter: position 4 with two rows left gives
  // 1. With no rows it is -1, and Enter then passes `undefined` to `pick`, which ignores it.
  const active = Math.min(position, shown.length - 1);

  const pick = (item: SearchableMenuItem | undefined) => {
    if (item && !item.disabled) onPick(item.id);
  };
  const steer = (event: KeyboardEvent) => {
    // Enter and the arrows belong to the input method while it composes, for example when a
    // Chinese word is confirmed.
    if (isComposing(event)) return;
    if (event.key === 'ArrowDown') setPosition(Math.min(active + 1, shown.length - 1));
    else if (event.key === 'ArrowUp') setPosition(Math.max(active - 1, 0));
    else if (event.key === 'Enter') pick(shown[active]);
    else return;
    // Only the three handled keys get here; the arrows must not move the text cursor as well.
    event.preventDefault();
  };
  return (
    <>
      {isSearchable && (
        <SearchField
          className="menu-search"
          placeholder={placeholder}
          value={query}
          onChange={(next) => {
            setQuery(next);
            setPosition(0);
          }}
          onKeyDown={steer}
        />
      )}
      {shown.map((item, index) => (
        <div
          key={item.id}
          className={clsx(isSearchable && index === active && 'is-active-match')}
          onPointerEnter={() => setPosition(index)}
        >
          <MenuRow
            icon={item.icon}
            label={item.label}
            badge={item.hint}
            badgeTone={item.disabled ? 'muted' : 'accent'}
            disabled={item.disabled}
            title={item.title}
            onClick={() => pick(item)}
          />
        </div>
      ))}
      {shown.length === 0 && <p className="menu-empty">{emptyLabel}</p>}
    </>
  );
}
