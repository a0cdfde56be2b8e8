/** Calls to the backend's agent service, and what its refusals mean. */
import { isPlainObject } from '#schema';
import { dispatchCreditsLocked } from '#studio/auth/top-up/creditsLocked.ts';
import { parseJson } from '#studio/platform/parseJson.ts';

export const postToAgentService = (path: string, body: string, signal?: AbortSignal): Promise<Response> =>
  fetch(`/api/creator/agent/${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    credentials: 'include',
    body,
    signal,
  });

export interface ServiceReply {
  status: number;
  text: string;
  /** Empty unless the body is a JSON object. */
  fields: Record<string, unknown>;
}

export async function readReply(response: Response): Promise<ServiceReply> {
  const text = await response.text().catch(() => '');
  const body = parseJson(text);
  return { status: response.status, text, fields: isPlainObject(body) ? body : {} };
}

/** Gives the error to throw for a refused call. If credits are lacking, it also offers a top-up. */
export function refusalOf({ status, fields }: ServiceReply, fallback: string): Error {
  const { code, message, requiredCredits } = fields;
  if (status === 402 || code === 'INSUFFICIENT_CREDITS') {
    dispatchCreditsLocked(typeof requiredCredits === 'number' ? requiredCredits : undefined);
  }
  return new Error((typeof message === 'string' && message.trim()) || fallback);
}
