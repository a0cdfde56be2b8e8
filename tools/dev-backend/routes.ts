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

/** What the backend answers by itself; a path that ends in "/*" stands for everything below it. */
export const routes: Routes = {
  'GET /healthz': () => ({ body: { ok: true } }),
  'GET /api/auth/me': () => ({ body: { success: true, user: USER } }),
  'POST /api/auth/logout': () => ({ body: { success: true } }),
  'POST /api/auth/oidc/exchange': () => signIn(),
  'GET /api/auth/captcha': () => ({ body: { success: true, captchaId: 'dev-captcha', svg: CAPTCHA, expiresIn: 300 } }),
  'POST /api/auth/login': ({ json }) => {
    const { username, password } = json as Record<string, string>;
    return username === USER.username && password === DEV_SIGN_IN.password ? signIn() : refused('用户名或密码错误');
  },
  'POST /api/auth/otp/send': ({ json }) => {
    const { account = '', captchaText } = json as Record<string, string>;
    if (captchaText !== DEV_SIGN_IN.captcha) return refused('图形验证码错误');
    return { body: { success: true, maskedTarget: account.replace(/(?<=^.{3}).{4}/, '****') } };
  },
  'POST /api/auth/otp/login': ({ json }) =>
    (json as { code: string }).code === DEV_SIGN_IN.code ? signIn() : refused('验证码错误或已过期'),
  'POST /api/auth/wechat/auth-url': ({ headers: { host } }) => ({
    body: { authUrl: `http://${host}/dev/wechat`, redirectUri: `http://${host}/dev/scanned` },
  }),
  'GET /dev/wechat': () => ({
    headers: { 'content-type': 'text/html; charset=utf-8' },
    body: '<!doctype html><title>微信登录</title><a href="/dev/scanned?code=scanned&state=dev">扫码</a>',
  }),
  'POST /api/auth/wechat/exchange': ({ json }) =>
    (json as { code: string }).code === 'scanned' ? signIn() : refused('微信授权已失效'),
  'GET /api/billing/credits/records': ({ query: { page = '1', pageSize = '20', query = '' } }) => {
    const found = CREDIT_RECORDS.filter((record) => JSON.stringify(record).includes(query));
    const first = (Number(page) - 1) * Number(pageSize);
    return { body: { success: true, items: found.slice(first, first + Number(pageSize)), total: found.length } };
  },
  'GET /api/creator/billing-keys': () => ({ body: { success: true, keys: BILLING_KEYS } }),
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

/** What the stand-in takes for right. */
export const DEV_SIGN_IN = { password: 'dev-password', captcha: '2468', code: '123456' };

const CAPTCHA = `<svg xmlns="http://www.w3.org/2000/svg" width="120" height="40" viewBox="0 0 120 40">
  <rect width="120" height="40" fill="#e8e8ee"/>
  <text x="60" y="29" font-family="monospace" font-size="26" letter-spacing="6" text-anchor="middle">${DEV_SIGN_IN.captcha}</text>
</svg>`;

const signIn = (): Answer => ({
  body: { success: true, token: DEV_TOKEN, expiresAt: Math.floor(Date.now() / 1000) + 86_400, user: USER },
});

const refused = (message: string): Answer => ({ status: 400, body: { success: false, message } });

const BILLING_KEYS = [
  { id: 'key-1', label: '正式包', keyMasked: 'vk_…a1b2', status: 'active', walletCredits: 300 },
  { id: 'key-2', label: '', keyMasked: 'vk_…c3d4', status: 'disabled', walletCredits: 0 },
  { id: 'key-3', label: '旧包', keyMasked: 'vk_…e5f6', status: 'revoked', walletCredits: 0 },
];

const CREDIT_RECORDS = Array.from({ length: 45 }, (_, index) => ({
  id: `record-${index}`,
  balanceAfterCredits: 1200 + index * 1.5,
  createdAt: new Date(Date.UTC(2026, 2, 1) - index * 3_600_000).toISOString(),
  ...[
    { amountPoints: -15_000, bizType: 'agent.chat', reason: '智能体对话', taskId: `task-${index}` },
    { amountPoints: -40, bizType: 'agent.cache' },
    { amountPoints: 500_000, bizType: 'order.paid', reason: '积分充值', remark: '微信支付' },
    { amountPoints: 20_000, bizType: 'task.refund', reason: '生成失败退款' },
    { amountPoints: 0, bizType: 'admin.adjust', reason: '账户核对' },
  ][index % 5],
}));
