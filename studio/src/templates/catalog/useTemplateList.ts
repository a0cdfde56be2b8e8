import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { TemplateQuery } from '#studio/auth/template-service/catalog.ts';

const FIRST_PAGE: TemplateQuery = { q: '', page: 1, pageSize: 12 };
const SEARCH_DELAY_MS = 350;

interface Paged<Item> {
  items: Item[];
  total: number;
  page: number;
  pageSize: number;
}

interface ListOptions {
  /** The user to whom the list belongs. For another user it starts again at the first page. */
  identity: string | undefined;
  enabled?: boolean;
  retainDataWhenDisabled?: boolean;
}

/**
 * Whether the list is still the same: not searched, paged, refreshed, closed or shown to another user since. Check
 * this before a backend's answer is used, since the answer may come late.
 */
export type IsCurrent = () => boolean;

export type TemplateList<Item> = ReturnType<typeof useWelcomeTemplateList<Item>>;

const lastPageOf = ({ total, pageSize }: Paged<unknown>) => Math.max(1, Math.ceil(total / pageSize));

/** Loads a list from the backend that can be searched and paged. */
export function useWelcomeTemplateList<Item>(
  load: (query: TemplateQuery, signal: AbortSignal) => Promise<Paged<Item>>,
  { identity, enabled = true, retainDataWhenDisabled = false }: ListOptions,
) {
  const [search, setSearch] = useState('');
  const [{ query, owner, isFallback }, setAsked] = useState({ query: FIRST_PAGE, owner: identity, isFallback: false });
  const [loaded, setLoaded] = useState<{ generation: TemplateQuery; data?: Paged<Item>; error?: unknown }>();
  if (owner !== identity) {
    setAsked({ query: { ...FIRST_PAGE }, owner: identity, isFallback: false });
    setSearch('');
    setLoaded(undefined);
  }
  const ask = (change: Partial<TemplateQuery>) =>
    setAsked({ query: { ...query, ...change }, owner, isFallback: false });

  const latest = useRef<TemplateQuery>(null);
  // Each load has an object of its own, even for the same query, so that its answer can be recognised.
  const generation = useMemo(() => (enabled ? { ...query } : undefined), [query, enabled]);
  const isCurrent: IsCurrent = useMemo(() => () => latest.current === generation, [generation]);
  useLayoutEffect(() => {
    latest.current = generation ?? null;
    return () => void (latest.current = null);
  }, [generation]);

  useEffect(() => {
    if (!generation) return undefined;
    const request = new AbortController();
    const show = (data: Paged<Item>) => {
      // If the page no longer exists, load the last one, but only once: the backend may ignore the page number.
      if (data.page <= lastPageOf(data) || isFallback) return setLoaded({ generation, data });
      setAsked((asked) => ({ ...asked, query: { ...generation, page: lastPageOf(data) }, isFallback: true }));
    };
    const isWanted = () => isCurrent() && !request.signal.aborted;
    load(generation, request.signal).then(
      (data) => isWanted() && show(data),
      (error: unknown) => isWanted() && setLoaded({ generation, error }),
    );
    return () => request.abort();
  }, [load, generation, isCurrent, isFallback]);

  const words = search.trim();
  const isTyped = enabled && words !== query.q;
  useEffect(() => {
    if (!isTyped) return undefined;
    const commit = () =>
      setAsked((asked) => ({ ...asked, query: { ...FIRST_PAGE, q: search.trim() }, isFallback: false }));
    const timer = setTimeout(commit, SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isTyped, search]);

  const isShown = enabled ? loaded?.generation === generation : retainDataWhenDisabled;
  const { data, error } = (isShown && loaded) || {};
  return {
    search,
    setSearch,
    commitSearch: () => ask({ q: words, page: 1 }),
    query,
    items: data?.items ?? [],
    total: data?.total ?? 0,
    page: data?.page ?? query.page,
    pages: data ? lastPageOf(data) : 1,
    loading: enabled && !isShown,
    error,
    isCurrent,
    refresh: () => ask({}),
    goToPage: (page: number) => ask({ page }),
  };
}
