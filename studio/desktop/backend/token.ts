import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DesktopToken } from '../bridge/records.ts';
import { writePrivateFile } from '../project/strictWrite.ts';
import { type ArgvAuthCode, type ArgvToken, dropSignInArgs, parseArgvAuthCode, parseArgvToken } from './launchArgs.ts';
import {
  BACKEND_START_HINT,
  clearOutage,
  describeNetworkFailure,
  logOutageOnce,
  VTS_API_BASE,
} from './reachability.ts';

/** A token about to expire counts as gone, so that no call is sent with one that ends on the way. */
const TOKEN_TTL_BUFFER_MS = 120_000;
const SESSION_OUTAGE_KEY = 'desktopAuth:/api/auth/me';
const WEEK_SECONDS = 604_800;

/** The operating system's credential encryption. */
export interface CredentialSafe {
  readonly isAvailable: boolean;
  encrypt(text: string): Uint8Array;
  decrypt(data: Uint8Array): string;
}

export interface UserSession {
  authenticated: boolean;
  isAdmin: boolean;
  reason?: string;
}

/** What a single sign-on left for the backend to exchange. */
export interface CodeExchange extends ArgvAuthCode {
  /** Where the code was sent to; none for a code of the command line. */
  redirectUri?: string;
}

export interface SignInReply {
  success?: boolean;
  token?: string;
  expiresAt?: number;
  message?: string;
  user?: { userId: string; nickname?: string; username?: string; avatarUrl?: string; isAdmin?: boolean };
}

/** The only holder of the signed-in user's bearer token. */
export class DesktopTokens {
  readonly #folder: string;
  readonly #secrets: CredentialSafe;
  readonly #base: string;
  readonly #argv: string[];
  readonly #onExpired: () => void;
  readonly #launchedAt = Date.now();
  #current: DesktopToken | null = null;
  #bootstrap: Promise<DesktopToken | null> | null = null;

  /** `onExpired` hears of a session that has run out with no other in its place. */
  constructor(
    userDataFolder: string,
    secrets: CredentialSafe,
    { apiBase = VTS_API_BASE, argv = process.argv, onExpired = () => {} } = {},
  ) {
    this.#folder = userDataFolder;
    this.#secrets = secrets;
    this.#base = apiBase;
    this.#argv = argv;
    this.#onExpired = onExpired;
  }

  /** The held token, also when it has expired. */
  getCurrentToken(): DesktopToken | null {
    return this.#current;
  }

  async ensureValidToken(): Promise<string> {
    const token = isValid(this.#current) ? this.#current : await this.bootstrapToken();
    return token?.jwt ?? '';
  }

  async bootstrapToken(): Promise<DesktopToken | null> {
    if (isValid(this.#current)) return this.#current;
    this.#bootstrap ??= this.#runBootstrap().finally(() => void (this.#bootstrap = null));
    return this.#bootstrap;
  }

  async #runBootstrap(): Promise<DesktopToken | null> {
    const before = this.#current;
    const given = parseArgvToken(this.#argv);
    // Taken again, a launch's token that has run out since would go on passing for a session.
    if (given && isValid(given, this.#launchedAt) && !isValid(given)) this.#forgetLaunchData();
    const launched = await this.#adoptLaunchData(this.#argv);
    if (launched) return launched;
    const saved = await this.loadCachedToken();
    // The user has signed in or out meanwhile.
    if (this.#current !== before) return this.#current;
    this.#current = saved && isValid(saved.token) ? saved.token : null;
    if (before && !this.#current) this.#onExpired();
    // Saved in the clear by a machine without credential encryption, which may have come since.
    if (this.#current && saved?.wasClear) await this.persistToken(this.#current).catch(() => undefined);
    return this.#current;
  }

  /** Sign-in data of this launch, or of a later one that handed over its arguments. */
  async refreshCurrentToken(argv?: string[]): Promise<DesktopToken | null> {
    return (argv && (await this.#adoptLaunchData(argv))) ?? this.bootstrapToken();
  }

  async #adoptLaunchData(argv: string[]): Promise<DesktopToken | null> {
    const code = parseArgvAuthCode(argv);
    const exchanged = code && (await this.exchangeOidcAuthCode(code));
    if (exchanged) return exchanged;
    const given = parseArgvToken(argv);
    if (!given) return null;
    this.#current = argvTokenToDesktopToken(given);
    await this.persistToken(this.#current);
    return this.#current;
  }

  async setCurrentToken(token: DesktopToken): Promise<void> {
    this.#forgetLaunchData();
    this.#current = token;
    await this.persistToken(token);
  }

  /** A session that an outside client opened: never in place of the user's own, and gone with the process. */
  applyConnectorSession(token: DesktopToken): void {
    if (!isValid(this.#current)) this.#current = token;
  }

  async clearCurrentToken(): Promise<void> {
    this.#forgetLaunchData();
    this.#current = null;
    await rm(this.tokenCachePath(), { force: true }).catch(() => undefined);
  }

  /** For the request that ends the session: the user has signed out, however late the backend answers. */
  async takeToken(): Promise<string> {
    const token = await this.ensureValidToken();
    await this.clearCurrentToken();
    return token;
  }

  /** Launch arguments must not undo a manual sign-in or sign-out, in this run or after a restart. */
  #forgetLaunchData(): void {
    dropSignInArgs(this.#argv);
  }

  async exchangeOidcAuthCode(code: ArgvAuthCode): Promise<DesktopToken | null> {
    try {
      const answer = await postCodeExchange(this.#base, code);
      if (!answer.ok) {
        console.warn('[desktopAuth] OIDC 兑换接口返回 HTTP', answer.status);
        return null;
      }
      const reply = (await answer.json()) as SignInReply;
      const token = tokenFromReply(reply);
      if (!token) {
        console.warn('[desktopAuth] OIDC 授权码兑换未通过:', reply.message);
        return null;
      }
      this.#current = token;
      await this.persistToken(token);
      return token;
    } catch (error) {
      console.warn('[desktopAuth] OIDC 授权码兑换网络请求异常:', error);
      return null;
    }
  }

  tokenCachePath(): string {
    return join(this.#folder, 'desktop-token.json');
  }

  async persistToken({ jwt, expiresAt, vtsUserId, nickname, avatarUrl, isAdmin }: DesktopToken): Promise<void> {
    const secret = this.#secrets.isAvailable
      ? { jwtEnc: Buffer.from(this.#secrets.encrypt(jwt)).toString('base64') }
      : { jwt };
    const record = { ...secret, expiresAt, vtsUserId, nickname, avatarUrl, isAdmin };
    await writePrivateFile(this.tokenCachePath(), `${JSON.stringify(record, null, 2)}\n`);
  }

  /** Anything that cannot be read or decrypted counts as no saved session. */
  async loadCachedToken(): Promise<{ token: DesktopToken; wasClear: boolean } | null> {
    try {
      const { jwtEnc, jwt, ...record } = JSON.parse(await readFile(this.tokenCachePath(), 'utf8')) as Partial<
        DesktopToken & { jwtEnc: string }
      >;
      const isEncrypted = typeof jwtEnc === 'string' && this.#secrets.isAvailable;
      const secret = isEncrypted ? this.#secrets.decrypt(Buffer.from(jwtEnc, 'base64')) : jwt;
      if (typeof secret !== 'string' || !secret || typeof record.expiresAt !== 'number') return null;
      return {
        token: { vtsUserId: '', nickname: '', ...record, expiresAt: record.expiresAt, jwt: secret },
        wasClear: !isEncrypted,
      };
    } catch {
      return null;
    }
  }

  async checkUserSession(signal?: AbortSignal): Promise<UserSession> {
    const refused = (reason: string): UserSession => ({ authenticated: false, isAdmin: false, reason });
    const address = `${this.#base}/api/auth/me`;
    const unreachable = refused(`无法连接鉴权服务器（${this.#base}）`);
    const token = await this.ensureValidToken();
    if (!token) return refused('用户未登录');
    try {
      const answer = await fetch(address, {
        headers: { Authorization: `Bearer ${token}`, Accept: 'application/json' },
        signal,
      });
      clearOutage(SESSION_OUTAGE_KEY);
      if (answer.status === 401) return refused('会话失效或未授权');
      if (!answer.ok) return refused(`鉴权服务器返回 HTTP ${answer.status}`);
      const { success, user } = (await answer.json()) as SignInReply;
      return success && user ? { authenticated: true, isAdmin: Boolean(user.isAdmin) } : unreachable;
    } catch (error) {
      logOutageOnce(SESSION_OUTAGE_KEY, () =>
        console.warn(`[desktopAuth] 会话校验失败（${address}）:`, describeNetworkFailure(error), BACKEND_START_HINT),
      );
      return unreachable;
    }
  }
}

function argvTokenToDesktopToken({ jwt, expiresAt }: ArgvToken): DesktopToken {
  return { jwt, expiresAt, vtsUserId: '', nickname: '' };
}

export function postCodeExchange(apiBase: string, exchange: CodeExchange): Promise<Response> {
  return fetch(`${apiBase}/api/auth/oidc/exchange`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(exchange),
  });
}

/** Null when the backend has refused the sign-in. */
export function tokenFromReply({ success, token, user, expiresAt }: SignInReply): DesktopToken | null {
  if (!success || !token || !user) return null;
  return {
    jwt: token,
    expiresAt: expiresAt || Math.floor(Date.now() / 1000) + WEEK_SECONDS,
    vtsUserId: user.userId,
    nickname: user.nickname || user.username || '',
    avatarUrl: user.avatarUrl,
    isAdmin: Boolean(user.isAdmin),
  };
}

function isValid<Token extends ArgvToken>(token: Token | null, time = Date.now()): token is Token {
  return token !== null && token.expiresAt * 1000 > time + TOKEN_TTL_BUFFER_MS;
}
