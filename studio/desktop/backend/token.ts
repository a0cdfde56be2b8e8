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

/** A token this close to its end counts as expired, so that it doesn't expire during a call. */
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

/** A sign-in code that the backend exchanges for a token. */
export interface CodeExchange extends ArgvAuthCode {
  /** The address that received the code. A code from the command line has none. */
  redirectUri?: string;
}

export interface SignInReply {
  success?: boolean;
  token?: string;
  expiresAt?: number;
  message?: string;
  user?: { userId: string; nickname?: string; username?: string; avatarUrl?: string; isAdmin?: boolean };
}

/** Holds the signed-in user's bearer token. */
export class DesktopTokens {
  readonly #folder: string;
  readonly #secrets: CredentialSafe;
  readonly #base: string;
  readonly #argv: string[];
  readonly #onExpired: () => void;
  readonly #launchedAt = Date.now();
  #current: DesktopToken | null = null;
  #bootstrap: Promise<DesktopToken | null> | null = null;

  /** `onExpired` is called when the session has expired and no other one replaces it. */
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

  /** The current token, even if it has expired. */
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
    // This launch's token has expired since the start. It must not be adopted again as a session.
    if (given && isValid(given, this.#launchedAt) && !isValid(given)) this.#forgetLaunchData();
    const launched = await this.#adoptLaunchData(this.#argv);
    if (launched) return launched;
    const saved = await this.loadCachedToken();
    // The user has signed in or out meanwhile.
    if (this.#current !== before) return this.#current;
    this.#current = saved && isValid(saved.token) ? saved.token : null;
    if (before && !this.#current) this.#onExpired();
    // Encrypts a token that was saved in the clear, if the machine has credential encryption by now.
    if (this.#current && saved?.wasClear) await this.persistToken(this.#current).catch(() => undefined);
    return this.#current;
  }

  /** Takes over sign-in data from the arguments of a later launch. Without any, the present or saved token is used. */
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

  /** Takes the session of an outside client. It never replaces the user's own valid one, and isn't saved. */
  applyConnectorSession(token: DesktopToken): void {
    if (!isValid(this.#current)) this.#current = token;
  }

  async clearCurrentToken(): Promise<void> {
    this.#forgetLaunchData();
    this.#current = null;
    await rm(this.tokenCachePath(), { force: true }).catch(() => undefined);
  }

  /** Signs the user out at once, and returns the token for the request that tells the backend. */
  async takeToken(): Promise<string> {
    const token = await this.ensureValidToken();
    await this.clearCurrentToken();
    return token;
  }

  /** Removes sign-in data from the launch arguments, which would later undo a manual sign-in or sign-out. */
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

  /** Reads the saved token. Null if it can't be read or decrypted. */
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
