/*
 * Draws the entries as a tab list with a delete button for each and one button to add. The
 * selection belongs to the caller: clicks and keys only report an index, and activeIndex comes
 * back as a prop. Only the active tab can be reached with Tab; arrows, Home and End move between
 * tabs.
 */
import clsx from 'clsx';
import { Plus, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';

interface InventoryTabsProps {
  tabs: readonly { key: string; label: string; isHeld: boolean }[];
  activeIndex: number;
  addLabel: string;
  onSelect: (index: number) => void;
  onRemove: (index: number) => void;
  onAdd: () => void;
}

/** The names of all entries as tabs, which wrap to further lines. */
export function InventoryTabs({ tabs, activeIndex, addLabel, onSelect, onRemove, onAdd }: InventoryTabsProps) {
  const { t } = useLanguage();
  const list = useRef<HTMLDivElement>(null);
  // Looks the tab up in the DOM at the time of the call; the delete buttons have no tab role, so
  // the indexes match those of tabs.
  const tabAt = (index: number) => list.current?.querySelectorAll<HTMLElement>('[role=tab]')[index];
  // Falls back to an empty object, as an empty list has no active tab.
  const { key: activeKey, label: activeLabel } = tabs[activeIndex] ?? {};
  useEffect(() => {
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
    // Depends on the label too, since a longer name may move the tab to the next line.
  }, [activeKey, activeLabel]);

  const handleKey = (event: KeyboardEvent) => {
    const last = tabs.length - 1;
    // The arrows wrap around: with 3 tabs, ArrowRight on index 2 gives 0 and ArrowLeft on index 0
    // gives 2. A key that is not listed gives undefined.
    const target = {
      ArrowLeft: activeIndex === 0 ? last : activeIndex - 1,
      ArrowRight: activeIndex === last ? 0 : activeIndex + 1,
      Home: 0,
      End: last,
    }[event.key];
    // Lets other keys, such as Tab and Enter, do their usual work.
    if (target === undefined && event.key !== 'Delete') return;
    event.preventDefault();
    // Keeps the key from the canvas's shortcuts.
    event.stopPropagation();
    // Only Delete gets here without a target.
    if (target === undefined) return onRemove(activeIndex);
    onSelect(target);
    // The target still has tabIndex -1 until the next render, but focus() works on it all the
    // same.
    tabAt(target)?.focus();
  };
  return (
    <div className="inventory-tabs">
      <div ref={list} role="tablist" onKeyDown={handleKey}>
        {tabs.map(({ key, label, isHeld }, index) => (
          <div key={key} role="presentation" className={clsx('inventory-tab', index === activeIndex && 'is-active')}>
            <button
              type="button"
              role="tab"
              aria-selected={index === activeIndex}
              tabIndex={index === activeIndex ? 0 : -1}
              title={label}
              onClick={() => onSelect(index)}
            >
              {isHeld && <i className="inventory-held" />}
              <span>{label}</span>
            </button>
            <button
              type="button"
              tabIndex={-1}
              title={t('common.delete', '删除')}
              aria-label={`${t('common.delete', '删除')} ${label}`}
              onClick={() => onRemove(index)}
            >
              <X />
            </button>
          </div>
        ))}
      </div>
      <IconButton label={addLabel} onClick={onAdd}>
        <Plus />
      </IconButton>
    </div>
  );
}
