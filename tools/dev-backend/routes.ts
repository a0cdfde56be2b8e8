import type { IncomingHttpHeaders } from 'node:http';

export interface ApiCall {
  method: string;
  path: string;
  query: Record<string, string>;
  /** The query as it came, for names that are repeated. */
  search: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
  json: unknown;
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  /** Text and bytes go out as they are, anything else as JSON. */
  body?: unknown;
  /** The events of a streamed answer; bytes go out as they are. */
  stream?: AsyncIterable<unknown>;
}

export type Routes = Record<string, (call: ApiCall) => Answer | Promise<Answer>>;

export const DEV_TOKEN = 'dev-token';

export const USER = {
  userId: 'dev-user',
  username: 'dev',
  nickname: '本地作者',
  avatarUrl: '',
  isAdmin: true,
  credits: 1200,
};

/** Each backend has a copy of its own, which changes. */
export type DevUser = typeof USER;

export const succeed = (fields: object = {}): Answer => ({ body: { success: true, ...fields } });

export const refused = (message: string): Answer => ({ status: 400, body: { success: false, message } });

/** What the backend answers by itself; a path that ends in "/*" stands for everything below it. */
export const routes: Routes = {
  'GET /healthz': () => ({ body: { ok: true } }),
  'GET /api/app/update/latest': () => ({ body: { success: true, hasUpdate: false } }),
  'GET /api/app/update/notes': () => ({ body: { success: true, releaseNotes: '' } }),
  'POST /api/telemetry/crash': () => ({ status: 204 }),
};
