import { useEffect, useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';
import {
  fetchMarketplaceCategories,
  fetchMarketplacePackages,
  type MarketplaceCategory,
  type MarketplacePackage,
  type MarketplaceQuery,
} from './marketplaceApi.ts';

const TYPING_PAUSE_MS = 180;

type Listing = { packages: MarketplacePackage[] } | { error: string };

/**
 * Reads the marketplace's list for a query; null until the answer is there. A new query object asks again, even an
 * equal one.
 */
export function useMarketplaceListing(query: MarketplaceQuery, backendReading: string): Listing | null {
  const [answer, setAnswer] = useState<{ query: MarketplaceQuery; listing: Listing }>();
  useEffect(() => {
    let isWanted = true;
    const show = (listing: Listing) => isWanted && setAnswer({ query, listing });
    const read = () =>
      void fetchMarketplacePackages(query).then(
        (packages) => show({ packages }),
        (error: unknown) => show({ error: errorText(error) }),
      );
    const timer = setTimeout(read, TYPING_PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [query, backendReading]);
  return answer?.query === query ? answer.listing : null;
}

/** Reads the marketplace's categories. Empty if that fails: finding and publishing work without them. */
export function useMarketplaceCategories(backendReading: string): MarketplaceCategory[] {
  const [categories, setCategories] = useState<MarketplaceCategory[]>([]);
  useEffect(() => void fetchMarketplaceCategories().then(setCategories, () => setCategories([])), [backendReading]);
  return categories;
}
