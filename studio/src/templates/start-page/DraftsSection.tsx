/*
 * Shows the recent works as a searchable grid of cards. The parent owns the list, the query and
 * the handlers, while this code filters the list and picks one of four bodies: loading, no works,
 * no matches or the grid.
 */
import { Clapperboard, Search } from 'lucide-react';
import { type MouseEvent, type ReactNode, useMemo } from 'react';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { RecentProject } from '#studio/platform/desktopBridge.ts';
import { CardGrid } from './CardGrid.tsx';
import { WelcomeProjectCard } from './cards.tsx';
import { EmptyState, LoadingLine } from './EmptyState.tsx';

export interface RecentWorksProps {
  recent: readonly RecentProject[];
  loading: boolean;
  disabled: boolean;
  /**
   * Path of the work being opened, or null. It is compared with each entry's path, so the paths
   * must be unique, as they must be for the card keys.
   */
  openingPath: string | null;
  query: string;
  onQueryChange: (query: string) => void;
  onOpen: (entry: RecentProject) => void;
  onRemove: (event: MouseEvent, entry: RecentProject) => void;
}

/** Lists the recent works, which can be searched by title or folder. */
export function RecentWorks({
  recent,
  loading,
  disabled,
  openingPath,
  query,
  onQueryChange,
  onOpen,
  onRemove,
}: RecentWorksProps) {
  const { t } = useLanguage();
  const found = useMemo(() => findRecent(recent, query), [recent, query]);

  let body: ReactNode;
  // The order of the checks matters. A list still loading may be empty, and an empty list also
  // yields no matches, so a later check placed first would show the wrong message.
  if (loading) {
    body = <LoadingLine>{t('welcome.loading', '加载中…')}</LoadingLine>;
  } else if (recent.length === 0) {
    body = (
      <EmptyState icon={Clapperboard}>
        {t('welcome.no_recent', '还没有作品。点上方「开始创作」即可新建您的第一部影游。')}
      </EmptyState>
    );
  } else if (found.length === 0) {
    body = <EmptyState icon={Search}>{t('welcome.no_search_results', '没有找到匹配的作品')}</EmptyState>;
  } else {
    body = (
      <CardGrid>
        {found.map((entry) => (
          <WelcomeProjectCard
            key={entry.path}
            entry={entry}
            disabled={disabled}
            isOpening={entry.path === openingPath}
            onOpen={onOpen}
            onRemove={onRemove}
          />
        ))}
      </CardGrid>
    );
  }

  // The heading counts all recent works, not the matches. The search field depends on that list
  // too, so it stays when nothing matches and the query can be changed.
  return (
    <section aria-labelledby="welcome-drafts" className="flex flex-col gap-4">
      <header className="flex h-(--spacing-control) items-center gap-2">
        <h2 id="welcome-drafts" className="text-lg font-semibold">
          {t('welcome.nav.drafts', '本地草稿')}
        </h2>
        {!loading && <span className="text-lg text-faint tabular-nums">{recent.length}</span>}
        {recent.length > 0 && (
          <SearchField
            className="ml-auto w-56"
            placeholder={t('welcome.search_placeholder', '搜索本地草稿…')}
            value={query}
            onChange={onQueryChange}
          />
        )}
      </header>
      {body}
    </section>
  );
}

/**
 * Ignores case and outer spaces and keeps the order: " Demo " finds the title "My demo" and the
 * path "/works/demo-1". A blank query matches every entry.
 */
function findRecent(recent: readonly RecentProject[], query: string): readonly RecentProject[] {
  const text = query.trim().toLowerCase();
  return recent.filter(({ title, path }) => title.toLowerCase().includes(text) || path.toLowerCase().includes(text));
}
