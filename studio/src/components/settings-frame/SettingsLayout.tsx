/*
 * Draws a list of sections beside the content of the current one, either bare or inside a dialog
 * window. The owner holds the current section: a click only reports an id, and the owner answers
 * with a new `section` and new `children`. The search narrows the list but leaves the content
 * alone, so the current section may be missing from the list while its content still shows.
 */
import clsx from 'clsx';
import { type ComponentType, type ReactNode, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { DialogWindow, type DialogWindowProps } from '../dialog/DialogWindow.tsx';
import { SearchField } from '../inputs/SearchField.tsx';

export interface SettingsSection {
  /**
   * Serves as the React key, so it must be unique among the sections.
   */
  id: string;
  label: string;
  icon?: ComponentType<{ size?: number }>;
  /** Adjacent sections of one group share its heading. */
  group?: string;
  /** Further words by which the search finds the section. */
  keywords?: readonly string[];
}

export interface SettingsLayoutProps {
  sections: readonly SettingsSection[];
  /** The id of the current section. */
  section: string;
  onSectionChange: (id: string) => void;
  searchable?: boolean;
  /** If given, the owner keeps the query. */
  query?: string;
  onQueryChange?: (query: string) => void;
  children: ReactNode;
}

/**
 * Matches parts of words in the label or a keyword, ignoring case and outer blanks: " AUD " finds
 * "Audio". The order stays, as the group headings depend on it, and a blank query returns the
 * given array itself.
 */
export function findSections(sections: readonly SettingsSection[], query: string): readonly SettingsSection[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return sections;
  return sections.filter(({ label, keywords = [] }) =>
    [label, ...keywords].some((word) => word.toLowerCase().includes(wanted)),
  );
}

/** Sections on the left, the current one's content on the right. */
export function SettingsLayout({
  sections,
  section,
  onSectionChange,
  searchable = false,
  query: givenQuery,
  onQueryChange,
  children,
}: SettingsLayoutProps) {
  const { t } = useLanguage();
  const [ownQuery, setOwnQuery] = useState('');
  // An owner's query wins even when it is empty, since `??` falls back only on null or undefined.
  // An owner that passes one must update it in `onQueryChange`, or typing shows no effect.
  const query = givenQuery ?? ownQuery;
  const visible = searchable ? findSections(sections, query) : sections;
  return (
    <div className="settings-layout">
      <nav className="settings-nav">
        {searchable && (
          <SearchField
            placeholder={t('settings.search_placeholder', '搜索设置项')}
            value={query}
            onChange={(next) => {
              setOwnQuery(next);
              onQueryChange?.(next);
            }}
          />
        )}
        {visible.map(({ id, label, icon: Icon, group }, index) => (
          <SettingsNavGroup key={id} group={group} previous={visible[index - 1]?.group}>
            <button
              type="button"
              className={clsx('settings-nav-item', id === section && 'is-active')}
              aria-current={id === section ? 'page' : undefined}
              onClick={() => onSectionChange(id)}
            >
              {Icon && <Icon size={14} />}
              <span>{label}</span>
            </button>
          </SettingsNavGroup>
        ))}
        {visible.length === 0 && <p className="settings-empty">{t('settings.search_empty', '无匹配设置项')}</p>}
      </nav>
      <div className="settings-content">{children}</div>
    </div>
  );
}

/** Adds a heading wherever the group changes. */
function SettingsNavGroup({ group, previous, children }: { group?: string; previous?: string; children: ReactNode }) {
  const { t } = useLanguage();
  // `previous` comes from the filtered list, so a group keeps its heading when the search hides
  // its first section. Leading sections without a group get no heading, as both values are
  // undefined; after a group "A" they get the default one.
  return (
    <>
      {group !== previous && <h3 className="settings-group">{group ?? t('settings.group.default', '设置')}</h3>}
      {children}
    </>
  );
}

export interface SettingsShellProps
  extends
    SettingsLayoutProps,
    Pick<DialogWindowProps, 'title' | 'icon' | 'onClose' | 'width' | 'height' | 'className' | 'modal' | 'storageKey'> {}

/** The settings frame in a dialog window. */
export function SettingsShell({
  title,
  icon,
  onClose,
  width = 880,
  height = 'min(620px, 84vh)',
  className,
  modal,
  storageKey,
  ...layout
}: SettingsShellProps) {
  // What isn't picked out by name goes to the layout. A further window prop must therefore be
  // added to the `Pick` above, to the parameters and to this list.
  return (
    <DialogWindow
      {...{ title, icon, onClose, width, height, modal, storageKey }}
      className={clsx('settings-window', className)}
      bodyScroll={false}
    >
      <SettingsLayout {...layout} />
    </DialogWindow>
  );
}
