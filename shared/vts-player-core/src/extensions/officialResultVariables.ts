import type { PloqSnapshot } from '#schema';
import { listOfficialExtensions } from './catalog.ts';

type ByExtension = NonNullable<PloqSnapshot['officialViewResultVariables']>;

/** The result variables of the official interaction games, in the form that the normalizer takes. */
export function officialViewResultVariables(): ByExtension {
  const byExtension: ByExtension = {};
  for (const { id, views } of listOfficialExtensions()) {
    const reporting = views.filter(({ slot, resultVariables }) => slot === 'interaction' && resultVariables?.length);
    if (reporting.length === 0) continue;
    byExtension[id] = Object.fromEntries(reporting.map((view) => [view.id, view.resultVariables ?? []]));
  }
  return byExtension;
}
