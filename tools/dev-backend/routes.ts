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
  'POST /api/creator/packages/register': ({ json }) => {
    const { packageName, billingKeyId } = json as Record<string, string | null>;
    if (packageName === 'com.vantoro.base') return refused('该包名已被占用');
    return { body: { success: true, projectKey: billingKeyId ? `project-key-of-${billingKeyId}` : null } };
  },
  'GET /api/app/update/latest': () => ({ body: { success: true, hasUpdate: false } }),
  'GET /api/app/update/notes': () => ({ body: { success: true, releaseNotes: '' } }),
  'POST /api/telemetry/crash': () => ({ status: 204 }),
  'POST /api/creator/agent/match-intent': ({ json }) => chooseFirst(json),
  'POST /api/creator/agent/match-voice-intent': ({ json }) => chooseFirst(json, { transcription: '就走这边' }),
  'POST /api/creator/agent/audio-upload-url': signUpload,
  'OPTIONS /api/player/*': () => ({ status: 204, headers: FOR_EVERY_PAGE }),
  'POST /api/player/match-intent': forPackages(({ json }) => chooseFirst(json)),
  'POST /api/player/match-voice-intent': forPackages(({ json }) => chooseFirst(json, { transcription: '就走这边' })),
  'POST /api/player/audio-upload-url': forPackages(signUpload),
  'OPTIONS /dev/recording': () => ({ status: 204, headers: FOR_EVERY_PAGE }),
  'PUT /dev/recording': () => ({ status: 204, headers: FOR_EVERY_PAGE }),
};

/** Recordings go from the page straight into the store. */
const FOR_EVERY_PAGE = {
  'access-control-allow-origin': '*',
  'access-control-allow-methods': 'PUT',
  'access-control-allow-headers': 'content-type, x-project-key, x-author-user-id',
};

function signUpload({ headers: { host } }: ApiCall): Answer {
  const file = `http://${host}/dev/recording`;
  return { body: { success: true, data: { uploadUrl: file, fileUrl: file, objectKey: 'recording' } } };
}

/** A packaged work is signed in nowhere: it shows its project key, and pays from that key's wallet. */
function forPackages(route: (call: ApiCall) => Answer): (call: ApiCall) => Answer {
  return (call) => {
    const key = BILLING_KEYS.find(({ id }) => call.headers['x-project-key'] === `project-key-of-${id}`);
    const refusal = { success: false, code: key ? 'INSUFFICIENT_CREDITS' : 'INVALID_PROJECT_KEY' };
    const answer = key?.walletCredits ? route(call) : { status: key ? 402 : 401, body: refusal };
    return { ...answer, headers: FOR_EVERY_PAGE };
  };
}

/** Whatever a player says means the first of the offered ways. */
function chooseFirst(question: unknown, heard?: { transcription: string }): Answer {
  const [first] = (question as { candidates: { id: string }[] }).candidates;
  const verdict = { optionId: first?.id ?? null, confidence: 0.9, reason: '本地后端总选第一项', modelKey: 'dev-model' };
  return { body: { success: true, data: { ...verdict, ...heard } } };
}
