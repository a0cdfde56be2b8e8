import type { PloqSnapshot } from '#schema';
import { listOfficialExtensions } from './catalog.ts';

type ByExtension = NonNullable<PloqSnapshot['officialViewResultVariables']>;

/** What the catalog's interaction games report, as the normalizer wants to be told it. */
export function officialViewResultVariables(): ByExtension {
  const byExtension: ByExtension = {};
  for (const { id, views } of listOfficialExtensions()) {
    const reporting = views.filter(({ slot, resultVariables }) => slot === 'interaction' && resultVariables?.length);
    if (reporting.length === 0) continue;
    byExtension[id] = Object.fromEntries(reporting.map((view) => [view.id, view.resultVariables ?? []]));
  }
  return byExtension;
}
