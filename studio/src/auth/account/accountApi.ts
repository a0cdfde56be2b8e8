import { translate } from '#studio/i18n/language.tsx';
import { API_BASE } from '../fetchProxy.ts';
import type { AuthUser } from '../session/context.ts';

/** A captcha: the backend's image of some digits, which the user must type before a sign-in code is sent. */
export interface CaptchaChallenge {
  captchaId: string;
  svg: string;
  expiresIn: number;
}

export interface AccountSecurity {
  username?: string;
  phone?: string;
  phoneBound: boolean;
  email?: string;
  emailBound: boolean;
  hasPassword: boolean;
  wechatBound: boolean;
  canChangeUsername: boolean;
}

interface Outcome {
  success?: boolean;
  /** Written for the user. */
  message?: string;
}

export interface LoginResponse extends Outcome {
  user?: AuthUser;
  token?: string;
  /** Unix seconds. */
  expiresAt?: number;
}

export interface OtpSent extends Outcome {
  /** The number or address that the code was sent to, partly hidden by the backend. */
  maskedTarget?: string;
  /** Set on a refusal: the seconds until another code can be sent. */
  retryAfterSeconds?: number;
}

export interface WechatAddress extends Outcome {
  authUrl?: string;
  redirectUri?: string;
}

/** The backend's answer, which may be a refusal. `data` is empty when the answer isn't JSON. */
export interface PostResult<Data> {
  ok: boolean;
  status: number;
  data: Data;
}

/** Posts JSON to the backend. A refusal is a normal result: the promise rejects only when no answer comes. */
async function postJson<Data extends Outcome = Outcome>(path: string, body: object): Promise<PostResult<Data>> {
  const response = await fetch(`${API_BASE}/api/auth/${path}`, {
    method: 'POST',
    credentials: 'include',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
  const data = ((await response.json().catch(() => null)) ?? {}) as Data;
  return { ok: response.ok, status: response.status, data };
}

async function getJson<Data extends Outcome>(path: string): Promise<Partial<Data>> {
  const response = await fetch(`${API_BASE}/api/auth/${path}`, { credentials: 'include' });
  const answer = ((await response.json().catch(() => null)) ?? {}) as Data;
  return response.ok && answer.success === true ? answer : ({ message: answer.message } as Partial<Data>);
}

export async function fetchCaptcha(): Promise<CaptchaChallenge> {
  const { captchaId, svg, expiresIn, message } = await getJson<Outcome & CaptchaChallenge>('captcha');
  if (!captchaId || !svg) throw new Error(message || translate('auth.captcha_failed', '图形验证码加载失败'));
  return { captchaId, svg, expiresIn: expiresIn ?? 0 };
}

export async function fetchAccountSecurity(): Promise<AccountSecurity> {
  const { security, message } = await getJson<Outcome & { security?: AccountSecurity }>('account/security');
  if (!security) throw new Error(message || translate('account.load_failed', '账号信息加载失败'));
  return security;
}

export const loginWithPassword = (username: string, password: string) =>
  postJson<LoginResponse>('login', { username, password });

export const sendLoginOtp = (request: { account: string; captchaId: string; captchaText: string }) =>
  postJson<OtpSent>('otp/send', request);

export const loginWithOtp = (account: string, code: string) => postJson<LoginResponse>('otp/login', { account, code });

export const sendBindOtp = (account: string) => postJson<OtpSent>('account/bind/send', { account });

export const bindAccount = (account: string, code: string) => postJson('account/bind', { account, code });

export const updatePassword = (newPassword: string, oldPassword?: string) =>
  postJson('account/password', { newPassword, ...(oldPassword && { oldPassword }) });

export const updateUsername = (username: string) => postJson('account/username', { username });

export const getWechatLoginUrl = () => postJson<WechatAddress>('wechat/auth-url', {});

export const loginWithWechat = (code: string, state: string) =>
  postJson<LoginResponse>('wechat/exchange', { code, state });

export const getWechatBindUrl = () => postJson<WechatAddress>('wechat/bind-url', {});

export const bindWechatAccount = (code: string, state: string) => postJson('wechat/bind', { code, state });

export const unbindWechatAccount = () => postJson('wechat/unbind', {});
