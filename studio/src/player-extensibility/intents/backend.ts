import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { dispatchCreditsLocked, parseRequiredCredits } from '#studio/auth/top-up/creditsLocked.ts';

export type IntentFailure = 'network' | 'credits' | 'timeout' | 'empty' | 'server';

export type IntentAnswer =
  | { data: Record<string, unknown>; failure?: undefined }
  | { failure: IntentFailure; message?: string };

interface IntentCall {
  /** The last part of the endpoint's path. */
  name: string;
  body: Record<string, unknown>;
  /** The meaning of the backend's error codes, apart from the one for missing credits. */
  failures: Readonly<Record<string, IntentFailure>>;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

interface Envelope {
  success?: boolean;
  code?: unknown;
  message?: unknown;
  data?: Record<string, unknown>;
}

/** Asks the backend's language models about viewers' answers. Failures are returned, not thrown. */
export async function askIntentBackend({ name, body, failures, headers, signal }: IntentCall): Promise<IntentAnswer> {
  let response: Response;
  try {
    response = await fetch(`${API_BASE}/api/creator/agent/${name}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      credentials: 'include',
      body: JSON.stringify(body),
      signal,
    });
  } catch {
    return { failure: 'network' };
  }
  const answer = (await response.json().catch(() => null)) as Envelope | null;
  if (response.ok && answer && answer.success !== false) return { data: answer.data ?? {} };

  const message = typeof answer?.message === 'string' ? answer.message : undefined;
  if (answer?.code === 'INSUFFICIENT_CREDITS') {
    dispatchCreditsLocked(parseRequiredCredits(answer));
    return { failure: 'credits', message };
  }
  return { failure: failures[String(answer?.code)] ?? 'server', message };
}
