/** An author's own submissions. */
import { z } from 'zod';
import type { PreparedTemplateAsset } from '#studio/platform/desktopBridge.ts';
import { acknowledgement, eligibilityAnswer, templateRequest } from './request.ts';

const historyItem = z.object({
  id: z.string(),
  title: z.string(),
  status: z.enum(['draft', 'pending_review', 'approved', 'rejected', 'delisted']),
  reviewReason: z.string().nullable(),
  createdAt: z.string(),
});
export type SubmissionHistoryItem = z.infer<typeof historyItem>;

export interface SubmissionInput {
  title: string;
  description: string;
  /**
   * The literal type lets an input compile only when consent is given.
   */
  consent: true;
  sourceBundleId: string;
  entries: Record<string, string>;
  assets: PreparedTemplateAsset[];
}

const mySubmissions = acknowledgement.extend({ items: z.array(historyItem) });
const createdSubmission = acknowledgement.extend({ id: z.string().min(1), templateId: z.string().min(1).optional() });
/**
 * The two upload fields are optional whatever `exists` says, so the caller must check that they
 * are there before it uploads.
 */
const uploadPermission = acknowledgement.extend({
  /** The backend has a file with this digest already. */
  exists: z.boolean(),
  uploadUrl: z.string().optional(),
  uploadToken: z.string().optional(),
});

/**
 * Only the HTTP status counts as a refusal here. A 2xx answer with `success: false` therefore goes
 * on to the layout check and fails there with a plain `Error` instead of a `TemplateApiError`.
 */
const templateSubmissionRequest = <Layout extends z.ZodType>(
  path: string,
  layout: Layout,
  body?: object,
  signal?: AbortSignal,
) => templateRequest(`/api/template-submissions${path}`, layout, { body, signal, refuses: ({ ok }) => !ok });

/**
 * The presence of a body decides the HTTP method: `mine` and `eligibility` pass none and are GET
 * requests, while `submit` passes an empty object just to become a POST. `sign` yields the
 * `uploadToken` that `complete` hands back.
 */
export const templateSubmissionApi = {
  eligibility: (signal: AbortSignal) => templateSubmissionRequest('/eligibility', eligibilityAnswer, undefined, signal),
  mine: () => templateSubmissionRequest('/mine', mySubmissions),
  create: (input: SubmissionInput) => templateSubmissionRequest('', createdSubmission, input),
  sign: (id: string, sha256: string) =>
    templateSubmissionRequest(`/${encodeURIComponent(id)}/assets/sign`, uploadPermission, { sha256 }),
  complete: (id: string, uploadToken: string) =>
    templateSubmissionRequest(`/${encodeURIComponent(id)}/assets/complete`, acknowledgement, { uploadToken }),
  submit: (id: string) => templateSubmissionRequest(`/${encodeURIComponent(id)}/submit`, acknowledgement, {}),
};
