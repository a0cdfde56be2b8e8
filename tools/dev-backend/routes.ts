import type { IncomingHttpHeaders } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';

export interface ApiCall {
  method: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  body: Buffer;
  json: unknown;
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  /** Text and bytes go out as they are, anything else as JSON. */
  body?: unknown;
  /** The events of a streamed answer. */
  stream?: AsyncIterable<unknown>;
}

export type Routes = Record<string, (call: ApiCall) => Answer | Promise<Answer>>;

const USER = { userId: 'dev-user', username: 'dev', nickname: '本地作者', avatarUrl: '', isAdmin: true, credits: 1200 };

/** What the backend answers by itself; a path that ends in "/*" stands for everything below it. */
export const routes: Routes = {
  'GET /healthz': () => ({ body: { ok: true } }),
  'GET /api/auth/me': () => ({ body: { success: true, user: USER } }),
  'POST /api/auth/logout': () => ({ body: { success: true } }),
  'POST /api/auth/oidc/exchange': () => ({
    body: { success: true, token: 'dev-token', expiresAt: Math.floor(Date.now() / 1000) + 86_400, user: USER },
  }),
  'POST /api/telemetry/crash': () => ({ status: 204 }),
  'POST /api/creator/agent/chat': () => ({ stream: spokenAnswer('好的，我来看看这个章节。') }),
};

async function* spokenAnswer(text: string): AsyncGenerator<unknown> {
  for (const content of text) {
    yield { choices: [{ delta: { content } }] };
    await pause(10);
  }
  yield '[DONE]';
}
