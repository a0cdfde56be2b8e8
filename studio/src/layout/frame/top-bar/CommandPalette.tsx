/*
 * Shows a dialog with a search field over the menu's commands, and runs the one that is clicked or
 * confirmed with Enter. On each render the menu entries are flattened to commands and filtered by
 * the query, and the highlighted row is an index into that filtered list. A new query puts the
 * index back to 0. Arrow keys are handled around the field, so the highlight moves while the
 * typing focus stays where it is. A pick closes the palette first and only then passes the id to
 * onPick.
 */
import clsx from 'clsx';
import { Search } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { useComposedText } from '#studio/components/inputs/composedText.ts';
import { isComposing } from '#studio/components/keyboard.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { LISTBOX_ID, optionId } from '../frame.tsx';
import type { MenuEntry } from './menuEntries.ts';

export interface CommandPaletteProps {
  open: boolean;
  /** Headings and separators included. */
  items: readonly MenuEntry[];
  onPick: (id: string) => void;
  onClose: () => void;
}

interface Command {
  id: string;
  label: ReactNode;
  /** The heading above the command in the menu. */
  group: string;
  hint: ReactNode;
  danger: boolean;
}

/**
 * A label may be any React node. One that isn't a plain string counts as empty text, both for
 * headings and for the search.
 */
const textOf = (label: ReactNode): string => (typeof label === 'string' ? label : '');

/**
 * Depends on the menu's order: a header names the group of all entries after it, up to the next
 * header. With header "File", "Open", a separator and "Save", both commands get the group "File",
 * as a separator doesn't end a group. Disabled entries and those without a label are left out.
 */
function flattenItems(items: readonly MenuEntry[]): Command[] {
  let group = '';
  const commands: Command[] = [];
  for (const { id, label, hint, header, separator, disabled, danger = false } of items) {
    if (header) group = textOf(label);
    else if (!separator && !disabled && label) commands.push({ id, label, group, hint, danger });
  }
  return commands;
}

/**
 * The trimmed query has to occur as one piece in "label group", whatever the case. For "Open" in
 * the group "File", "open file" matches and "file open" doesn't. A blank query keeps all commands.
 * A command whose label isn't a string can be found by its group alone.
 */
function findCommands(commands: readonly Command[], query: string): readonly Command[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return commands;
  return commands.filter(({ label, group }) => `${textOf(label)} ${group}`.toLowerCase().includes(wanted));
}

/** Finds entries of the top bar's menu by typed text, and runs them. */
export function CommandPalette({ open, ...palette }: CommandPaletteProps) {
  // Mounting the inner component just while open gives each opening an empty query and the first
  // row.
  return open && <OpenPalette {...palette} />;
}

function OpenPalette({ items, onPick, onClose }: Omit<CommandPaletteProps, 'open'>) {
  const { t } = useLanguage();
  const [query, setQuery] = useState('');
  const [wantedIndex, setActiveIndex] = useState(0);
  const typing = useComposedText(query, (text) => {
    setQuery(text);
    setActiveIndex(0);
  });
  const found = findCommands(flattenItems(items), query);
  // The menu can lose entries while the palette is open.
  const activeIndex = Math.max(0, Math.min(wantedIndex, found.length - 1));
  // Undefined when nothing is found, as the index is then 0 in an empty list.
  const active = found[activeIndex];
  const listRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    listRef.current?.children[activeIndex]?.scrollIntoView({ block: 'nearest' });
  }, [activeIndex]);

  const run = ({ id }: Command) => {
    // The closed palette gives the focus back, which a dialog of the command would lose if it opened before.
    flushSync(onClose);
    // Waits until the handler that called run has returned, so the command starts outside the
    // event that picked it.
    queueMicrotask(() => onPick(id));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event)) return;
    // Steps from the limited index, not from the wanted one. With 5 rows, ArrowDown on row 4 asks
    // for 5 and stays at 4, so the next ArrowUp goes straight to 3.
    if (event.key === 'ArrowDown') setActiveIndex(activeIndex + 1);
    else if (event.key === 'ArrowUp') setActiveIndex(activeIndex - 1);
    else if (event.key === 'Enter' && active) run(active);
    else if (event.key !== 'Enter' && event.key !== 'Tab') return;
    // Reached by the arrows, Enter and Tab. Tab is held here so that the focus doesn't leave the
    // field, and Enter is held even when there is nothing to run. Other keys, Escape among them,
    // have returned above and bubble on to the dialog.
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <DialogWindow
      title={t('topbar.command_palette', '命令面板')}
      className="command-palette"
      width={560}
      height="fit-content"
      bodyScroll={false}
      onClose={onClose}
    >
      <div className="contents" onKeyDown={onKeyDown}>
        <label className="command-palette-query">
          <Search size={16} aria-hidden />
          <input
            autoFocus
            role="combobox"
            aria-expanded
            aria-controls={LISTBOX_ID}
            aria-activedescendant={active && optionId(activeIndex)}
            aria-label={t('topbar.command_palette', '命令面板')}
            placeholder={t('topbar.command_palette_placeholder', '搜索命令…')}
            spellCheck={false}
            {...typing}
          />
        </label>
        <div ref={listRef} id={LISTBOX_ID} role="listbox" className="command-palette-list">
          {found.map((command, index) => (
            <button
              key={command.id}
              id={optionId(index)}
              type="button"
              role="option"
              aria-selected={index === activeIndex}
              tabIndex={-1}
              className={clsx('dropdown-item', command.danger && 'danger')}
              onMouseMove={() => setActiveIndex(index)}
              onClick={() => run(command)}
            >
              <span className="dropdown-item-label">{command.label}</span>
              <span className="dropdown-item-hint">{command.hint || command.group}</span>
            </button>
          ))}
          {found.length === 0 && (
            <p className="px-2 py-1 text-muted">{t('topbar.command_palette_empty', '没有匹配的命令')}</p>
          )}
        </div>
      </div>
    </DialogWindow>
  );
}
