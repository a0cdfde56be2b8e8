/** The layout that the catalog and the review list share: heading and search, cards, pager. */
import { ChevronLeft, ChevronRight, type LucideIcon, RefreshCw } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { CardGrid } from '../start-page/CardGrid.tsx';
import { EmptyState, LoadingLine } from '../start-page/EmptyState.tsx';
import type { TemplateList } from './useTemplateList.ts';

/**
 * What a list page passes in. The layout keeps no state of its own: query, items and paging come
 * from the list, while texts, cards and feedback come from the caller.
 */
export interface WelcomeTemplateListLayoutProps<Item> {
  list: TemplateList<Item>;
  hintAnchor: string;
  title: string;
  description: ReactNode;
  loadingText: string;
  describeError: (error: unknown) => string;
  /**
   * Used when a load has finished without items. A search message replaces the text if the query
   * has words, but the guidance is shown in both cases.
   */
  empty: { icon: LucideIcon; text: string; guidance: string; hintAnchor?: string };
  /** Disables search, refresh and pager. */
  disabled?: boolean;
  /**
   * Disables refresh alone and leaves search and pager usable.
   */
  refreshDisabled?: boolean;
  /** Shown above the cards. It doesn't scroll with them. */
  feedback: ReactNode;
  /**
   * Handed straight to map, so the element it returns needs a key of its own.
   */
  card: (item: Item) => ReactNode;
}

/**
 * After a failed load, search and refresh stay usable so that the author can try again. Only the
 * pager is disabled, because there is no loaded page to move on from.
 */
export function WelcomeTemplateListLayout<Item>(props: WelcomeTemplateListLayoutProps<Item>) {
  const { list, empty, disabled = false } = props;
  const { t } = useLanguage();
  const titleId = useId();

  // Picks one of four bodies in a fixed order: loading, error, cards, empty. Loading and error
  // have to come before the check of the items, because the list reports no items in both cases
  // and would otherwise look empty.
  const body = () => {
    if (list.loading) return <LoadingLine>{props.loadingText}</LoadingLine>;
    if (list.error !== undefined) return <Banner tone="err" text={props.describeError(list.error)} />;
    if (list.items.length > 0) {
      return (
        <div data-hint-anchor={props.hintAnchor}>
          <CardGrid>{list.items.map(props.card)}</CardGrid>
        </div>
      );
    }
    // The query holds the committed search, not the text being typed, so the message about no
    // matches appears only for words that were really searched.
    return (
      <div data-hint-anchor={empty.hintAnchor}>
        <EmptyState icon={empty.icon}>
          {list.query.q ? t('templateList.searchEmpty', '没有找到匹配的模版，请尝试其他关键词。') : empty.text}
          <span className="mt-2 block text-xs text-faint">{empty.guidance}</span>
        </EmptyState>
      </div>
    );
  };

  return (
    <section aria-labelledby={titleId} className="flex min-h-0 flex-1 flex-col gap-4">
      <header className="flex flex-wrap items-start justify-between gap-x-8 gap-y-3">
        <div className="min-w-64 flex-1">
          <div className="flex h-(--spacing-control) items-center gap-2">
            <h2 id={titleId} className="text-lg font-semibold">
              {props.title}
            </h2>
            <StudioButton
              variant="ghost"
              size="compact"
              disabled={disabled || list.loading || props.refreshDisabled}
              onClick={list.refresh}
            >
              <RefreshCw />
              {t('common.refresh', '刷新')}
            </StudioButton>
          </div>
          <div className="text-muted">{props.description}</div>
        </div>
        <WelcomeTemplateSearch list={list} disabled={disabled} />
      </header>
      {props.feedback}
      <div className="-m-1 min-h-0 flex-1 overflow-y-auto p-1">{body()}</div>
      <WelcomeTemplatePagination list={list} disabled={disabled || list.loading || list.error !== undefined} />
    </section>
  );
}

/**
 * The item type is unknown because search and pager never look at the items.
 */
interface ControlProps {
  list: TemplateList<unknown>;
  disabled: boolean;
}

/**
 * Typing only changes the list's search text, which the list commits by itself after a short
 * pause. Submitting the form commits it at once.
 */
function WelcomeTemplateSearch({ list, disabled }: ControlProps) {
  const { t } = useLanguage();
  return (
    <form
      role="search"
      className="flex w-72 items-center gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        list.commitSearch();
      }}
    >
      <SearchField
        className="flex-1"
        placeholder={t('templateList.search', '搜索模版')}
        value={list.search}
        disabled={disabled}
        onChange={list.setSearch}
      />
      <StudioButton type="submit" disabled={disabled}>
        {t('templateList.searchAction', '搜索')}
      </StudioButton>
    </form>
  );
}

/**
 * With 30 items at 12 a page there are 3 pages: page 1 can only go forward and page 3 only back.
 * An empty list still counts as one page, so on page 1 both buttons are disabled.
 */
function WelcomeTemplatePagination({ list: { page, pages, total, goToPage }, disabled }: ControlProps) {
  const { t } = useLanguage();
  return (
    <nav aria-label={t('templateList.pagination', '模版分页')} className="flex items-center gap-2">
      <p aria-live="polite" className="flex-1 text-muted tabular-nums">
        {t('templateList.summary', '共 {total} 个 · 第 {page} / {pages} 页', { total, page, pages })}
      </p>
      <StudioButton size="compact" disabled={disabled || page <= 1} onClick={() => goToPage(page - 1)}>
        <ChevronLeft />
        {t('templateList.previous', '上一页')}
      </StudioButton>
      <StudioButton size="compact" disabled={disabled || page >= pages} onClick={() => goToPage(page + 1)}>
        {t('templateList.next', '下一页')}
        <ChevronRight />
      </StudioButton>
    </nav>
  );
}
