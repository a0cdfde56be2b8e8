import { API_BASE } from './fetchProxy.ts';

export interface BackendCall {
  method?: 'POST' | 'DELETE';
  body?: object;
}

/** Calls the backend and returns the answer's JSON. On a failure, throws the backend's message or else `fallback`. */
export async function readJson<Reply>(
  path: string,
  fallback: (status: number) => string,
  { method, body }: BackendCall = {},
): Promise<Partial<Reply> & { message?: string }> {
  const response = await fetch(API_BASE + path, {
    method,
    credentials: 'include',
    headers: { Accept: 'application/json', ...(body && { 'Content-Type': 'application/json' }) },
    body: body && JSON.stringify(body),
  });
  const reply = (await response.json().catch(() => null)) as (Reply & { success?: unknown; message?: string }) | null;
  if (!response.ok || reply?.success !== true) throw new Error(reply?.message || fallback(response.status));
  return reply;
}
