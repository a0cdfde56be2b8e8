/** The requests to the backend for publishing: submissions, and their state of review. */
import { z } from 'zod';
import type { ExtensionSlotTag } from '#schema';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { translate } from '#studio/i18n/language.tsx';

/**
 * Checks what the backend sends. The list is parsed as a whole, so a single row with an unknown
 * status makes `mine` fail instead of leaving out that row.
 */
const SubmissionSchema = z.object({
  id: z.string(),
  extensionId: z.string(),
  name: z.string(),
  version: z.string(),
  category: z.string(),
  slotTags: z.array(z.string()),
  status: z.enum(['draft', 'pending_review', 'approved', 'rejected', 'withdrawn']),
  reviewReason: z.string().nullable(),
  packageUrl: z.string().nullable(),
  createdAt: z.string(),
});
/**
 * Derived from the schema, so the type and the check at run time can't drift apart.
 */
export type Submission = z.output<typeof SubmissionSchema>;

export interface SubmissionBody {
  extensionId: string;
  name: string;
  publisher: string;
  category: string;
  slotTags: ExtensionSlotTag[];
  tier: 'standard';
  summary: string;
  descriptionMd?: string;
  version: string;
  changelog?: string;
  entry: string;
  /**
   * This and `size` come from the package digest that `publish` spreads into the body.
   */
  sha256: string;
  size: number;
}

/**
 * Sends a POST with JSON if there is a body, otherwise a GET. It returns the checked answer or
 * throws an Error whose message can be shown.
 */
async function extensionSubmissionRequest<Answer>(path: string, schema: z.ZodType<Answer>, body?: object) {
  const response = await fetch(`${API_BASE}/api/extensions/submissions${path}`, {
    credentials: 'include',
    cache: 'no-store',
    ...(body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
  });
  // A body that isn't JSON, such as an error page from a proxy, becomes null. It then fails the
  // check below and gives the message with the HTTP status, not a parse error.
  const answer = (await response.json().catch(() => null)) as { success?: unknown; message?: unknown } | null;
  if (!response.ok || answer?.success !== true) {
    throw new Error(
      typeof answer?.message === 'string'
        ? answer.message
        : translate('extensions.log.extension_couldnt_submitted', '扩展投稿失败（HTTP {status}）', {
            status: response.status,
          }),
    );
  }
  // The whole answer is parsed, including `success`. Zod objects drop keys they don't name, so
  // callers get just the fields of the schema.
  const reading = schema.safeParse(answer);
  if (!reading.success) throw new Error(z.prettifyError(reading.error));
  return reading.data;
}

const RegistrationSchema = z.object({
  id: z.string(),
  uploadUrl: z.string(),
  headers: z.record(z.string(), z.string()).optional(),
});

export const extensionSubmissionApi = {
  mine: () => extensionSubmissionRequest('/mine', z.object({ items: z.array(SubmissionSchema) })),
  create: (body: SubmissionBody) => extensionSubmissionRequest('', RegistrationSchema, body),
  // The empty object matters: it is truthy, so the request becomes a POST. Without it this would
  // be a GET.
  complete: (id: string) => extensionSubmissionRequest(`/${encodeURIComponent(id)}/complete`, z.object({}), {}),
  withdraw: (id: string) => extensionSubmissionRequest(`/${encodeURIComponent(id)}/withdraw`, z.object({}), {}),
};
