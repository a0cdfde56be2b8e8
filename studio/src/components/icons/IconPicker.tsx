/*
 * Lets the author choose an icon from a searchable grid that opens under a square button. The menu
 * supplies the opening, the closing and the key handling that leaves typed letters to the search
 * field. The panel reports a name, or empty text for clearing, and one function passes either to
 * the owner and then closes the menu. The choice itself stays with the owner, and only the search
 * text is kept here.
 */
import clsx from 'clsx';
import { useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { DropdownMenu } from '../dropdown/DropdownMenu.tsx';
import { SearchField } from '../inputs/SearchField.tsx';
import { StudioButton } from '../StudioButton.tsx';
import { ICON_NAMES, IconFont } from './IconFont.tsx';

export interface IconPickerProps {
  /** A glyph name; anything else counts as no choice. */
  value: string;
  /** Given empty text when the author clears the choice. */
  onChange: (name: string) => void;
  /**
   * The side of the square button in pixels. `iconSize` applies to the glyph on the button as well
   * as to those in the grid.
   */
  size?: number;
  iconSize?: number;
  disabled?: boolean;
  className?: string;
}

/** Chooses one of the studio's own icons. */
export function IconPicker({
  value,
  onChange,
  size = 28,
  iconSize = 16,
  disabled = false,
  className,
}: IconPickerProps) {
  const { t } = useLanguage();
  // An unknown name becomes undefined, so the button shows its "none" text and the panel offers
  // nothing to clear. The owner's value stays as it is until the author picks something.
  const chosen = ICON_NAMES.includes(value) ? value : undefined;
  const label = t('icons.picker_open', '选择图标');
  return (
    <DropdownMenu
      minWidth={236}
      ariaLabel={label}
      trigger={
        <button
          type="button"
          className={clsx('icon-picker', className)}
          style={{ width: size, height: size }}
          title={label}
          aria-label={label}
          disabled={disabled}
        >
          {chosen ? <IconFont name={chosen} size={iconSize} color="currentColor" /> : t('icons.picker_none', '无')}
        </button>
      }
    >
      {(close) => {
        // Clearing takes the same way with empty text, so it closes the menu too.
        const pick = (name: string) => {
          onChange(name);
          close();
        };
        return <IconPickerPanel value={chosen} iconSize={iconSize} onPick={pick} onClear={() => pick('')} />;
      }}
    </DropdownMenu>
  );
}

interface IconPickerPanelProps {
  /**
   * Absent if nothing valid is chosen. Then no icon is marked as pressed and the button for
   * clearing is left out.
   */
  value?: string;
  iconSize?: number;
  onPick: (name: string) => void;
  onClear: () => void;
}

/**
 * The search text belongs to the panel, so it starts empty whenever the panel is mounted anew.
 */
function IconPickerPanel({ value, iconSize = 16, onPick, onClear }: IconPickerPanelProps) {
  const { t } = useLanguage();
  const [search, setSearch] = useState('');
  // Case and outer spaces don't count: " Arrow" finds each name that contains "arrow". An empty
  // query is part of every name and so shows the whole grid.
  const query = search.trim().toLowerCase();
  const names = ICON_NAMES.filter((name) => name.toLowerCase().includes(query));
  return (
    <div className="icon-picker-panel">
      <SearchField placeholder={t('icons.picker_search', '搜索图标名')} value={search} onChange={setSearch} autoFocus />
      <div className="icon-picker-grid">
        {names.map((name) => (
          <button
            key={name}
            type="button"
            title={name}
            aria-label={name}
            aria-pressed={name === value}
            onClick={() => onPick(name)}
          >
            <IconFont name={name} size={iconSize} color="currentColor" />
          </button>
        ))}
      </div>
      {!names.length && <p>{t('icons.picker_empty', '没有匹配的图标')}</p>}
      {value && (
        <StudioButton size="compact" variant="ghost" onClick={onClear}>
          {t('icons.picker_clear', '清除图标')}
        </StudioButton>
      )}
    </div>
  );
}
