/** The submitted templates that wait for a decision. */
import { z } from 'zod';
import { catalogItem, templateListSearch, templatePagination, type TemplateQuery } from './catalog.ts';
import { acknowledgement, eligibilityAnswer, templateRequest } from './request.ts';

const BASE = '/api/template-review';

/**
 * Accepts an empty title, which `catalogItem` doesn't. A single item with a status other than
 * 'pending_review' makes the whole list fail its check.
 */
const reviewItem = catalogItem.extend({
  title: z.string(),
  status: z.literal('pending_review'),
  userId: z.string().min(1),
  reviewReason: z.string().nullable(),
});
export type ReviewItem = z.infer<typeof reviewItem>;
export type ReviewAction = 'approve' | 'reject';

const itemList = acknowledgement.extend({ items: z.array(reviewItem), ...templatePagination });
/**
 * The ticket must be exactly 64 lowercase hexadecimal digits; anything else is rejected here,
 * before a caller can use it.
 */
const downloadTicket = acknowledgement.extend({ ticket: z.string().regex(/^[0-9a-f]{64}$/), expiresIn: z.number() });

export const templateReviewApi = {
  eligibility: (signal: AbortSignal) => templateRequest(`${BASE}/eligibility`, eligibilityAnswer, { signal }),
  items: (query: TemplateQuery, signal: AbortSignal) =>
    templateRequest(`${BASE}/items?${templateListSearch(query)}`, itemList, { signal }),
  /** A short-lived ticket with which the main process may fetch this one template. */
  ticket: (id: string) =>
    templateRequest(`${BASE}/${encodeURIComponent(id)}/download-ticket`, downloadTicket, { body: {} }),
  // The reason is sent for approvals too. The result holds only the acknowledgement, so a caller
  // that needs the item's new state has to load the list again.
  decision: (id: string, action: ReviewAction, reason: string, signal: AbortSignal) =>
    templateRequest(`${BASE}/${encodeURIComponent(id)}/decision`, acknowledgement, {
      body: { action, reason },
      signal,
    }),
};
