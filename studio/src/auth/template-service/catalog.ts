/** The published templates. They can be listed without a sign-in. */
import { z } from 'zod';
import { errorText } from '#studio/platform/errorText.ts';
import { API_BASE } from '../fetchProxy.ts';
import { acknowledgement, isRefused, refusalOf } from './request.ts';
import { isOutage } from '../outage.ts';

/**
 * `q` may have spaces around it; `templateListSearch` trims them.
 */
export interface TemplateQuery {
  q: string;
  page: number;
  pageSize: number;
}

/**
 * Spread into the public list and the review list, so both answers obey the same ranges. A
 * `pageSize` above 50 in an answer makes the whole answer invalid.
 */
export const templatePagination = {
  total: z.int().min(0),
  page: z.int().min(1),
  pageSize: z.int().min(1).max(50),
};

export const catalogItem = z.object({
  id: z.string().min(1),
  title: z.string().min(1),
  description: z.string(),
  coverUrl: z.string().nullish(),
  createdAt: z.string(),
  assetBytes: z.int().min(0),
  assetCount: z.int().min(0),
});
export type CatalogItem = z.infer<typeof catalogItem>;

const catalogResponse = acknowledgement.extend({ items: z.array(catalogItem), ...templatePagination });

export class TemplateCatalogApiError extends Error {
  constructor(
    readonly kind: 'network' | 'response' | 'invalid',
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

/**
 * An empty search text is still sent, as `q=`. The query { q: ' a b ', page: 2, pageSize: 20 }
 * becomes `q=a+b&page=2&pageSize=20`.
 */
export const templateListSearch = ({ q, page, pageSize }: TemplateQuery): string =>
  new URLSearchParams({ q: q.trim(), page: String(page), pageSize: String(pageSize) }).toString();

export async function loadTemplateCatalog(query: TemplateQuery, signal: AbortSignal) {
  const address = `${API_BASE}/api/templates?${templateListSearch(query)}`;
  // When `fetch` rejects because of an abort, the original error passes through, so the caller can
  // tell a cancelled load from a network failure.
  const response = await fetch(address, { cache: 'no-store', signal }).catch((error: unknown) => {
    throw signal.aborted ? error : new TemplateCatalogApiError('network', errorText(error));
  });
  const body: unknown = await response.json().catch(() => {
    throw new TemplateCatalogApiError('invalid', `HTTP ${response.status}`);
  });
  // Must come before the schema check: the schema demands `success: true`, so a refusal would end
  // as 'invalid' and lose the backend's message and code.
  if (isRefused(response, body)) {
    const { message, code } = refusalOf(response, body);
    throw new TemplateCatalogApiError(isOutage(response) ? 'network' : 'response', message, code);
  }
  const { data } = catalogResponse.safeParse(body);
  if (!data) throw new TemplateCatalogApiError('invalid', 'Invalid template catalog response');
  return data;
}
