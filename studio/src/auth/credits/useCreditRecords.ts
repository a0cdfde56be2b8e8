import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { type CreditPage, fetchCreditRecords, PAGE_SIZE } from './creditRecords.ts';

const countPages = (total: number) => Math.max(1, Math.ceil(total / PAGE_SIZE));

/** Loads pages of the records that match the search text. A changed text counts from the next `load` on. */
export function useCreditRecords() {
  const { t } = useLanguage();
  const [{ items: records, total }, setFound] = useState<CreditPage>({ items: [], total: 0 });
  const [page, setPage] = useState(1);
  const [query, setQuery] = useState('');
  const [isLoading, setIsLoading] = useState(true);
  const [error, setError] = useState('');
  const lastLoad = useRef(0);

  async function load(wanted: number): Promise<void> {
    // A slow answer must not replace the answer to a later request.
    const number = ++lastLoad.current;
    const isLatest = () => number === lastLoad.current;
    setPage(wanted);
    setIsLoading(true);
    setError('');
    try {
      const found = await fetchCreditRecords(wanted, query);
      if (!isLatest()) return;
      setFound(found);
      // A new search may have fewer pages than the last one.
      const last = countPages(found.total);
      if (wanted > last) return await load(last);
    } catch (failure) {
      if (isLatest()) setError((failure as Error).message || t('credits_ledger.error', '加载失败，请稍后重试'));
    }
    if (isLatest()) setIsLoading(false);
  }

  const loadFirst = useEffectEvent(() => void load(1));
  useEffect(() => loadFirst(), []);

  return {
    records,
    total,
    page,
    pages: countPages(total),
    query,
    setQuery,
    isLoading,
    error,
    load: (wanted: number) => void load(wanted),
  };
}
