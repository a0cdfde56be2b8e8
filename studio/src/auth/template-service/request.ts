import { z } from 'zod';
import { translate } from '#studio/i18n/language.tsx';
import { API_BASE } from '../fetchProxy.ts';

/** The backend refused a request. */
export class TemplateApiError extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

export const acknowledgement = z.object({ success: z.literal(true) });

export const eligibilityAnswer = acknowledgement.extend({
  status: z.enum(['not_enabled', 'enabled', 'disabled']),
  eligible: z.boolean(),
  accountAvailable: z.boolean(),
});
export type EligibilityAnswer = z.infer<typeof eligibilityAnswer>;

const textOrNothing = z.string().optional().catch(undefined);
const refusal = z.object({ message: textOrNothing, code: textOrNothing }).catch({ message: '', code: undefined });

export function refusalOf(response: Response, body: unknown): TemplateApiError {
  const { message, code } = refusal.parse(body);
  return new TemplateApiError(message || `HTTP ${response.status}`, code);
}

export const isRefused = (response: Response, body: unknown): boolean =>
  !response.ok || (body as { success?: unknown } | null)?.success === false;

interface TemplateRequest {
  /** Sent as JSON; makes the request a POST. */
  body?: object;
  signal?: AbortSignal | undefined;
  refuses?: typeof isRefused;
}

/** Sends a request and checks the answer against `layout`. Fields that the layout doesn't name are dropped. */
export async function templateRequest<Layout extends z.ZodType>(
  path: string,
  layout: Layout,
  { body, signal, refuses = isRefused }: TemplateRequest = {},
): Promise<z.infer<Layout>> {
  const response = await fetch(`${API_BASE}${path}`, {
    credentials: 'include',
    cache: 'no-store',
    signal,
    ...(body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
  });
  const answer: unknown = await response.json().catch((cause: unknown) => {
    // The JSON parser's own message would quote the answer, often a gateway's HTML page, which tells authors nothing.
    throw new SyntaxError(
      translate('common.not_json', '服务端返回的不是 JSON（HTTP {status}）', { status: response.status }),
      { cause },
    );
  });
  if (refuses(response, answer)) throw refusalOf(response, answer);
  const { data, error } = layout.safeParse(answer);
  if (error) throw new Error(z.prettifyError(error), { cause: error });
  return data;
}
