// Checks an account's long-lived keys. With a valid key, clients may call the bridge, and the studio may use the
// account.
import { VTS_API_BASE } from '../backend/reachability.ts';
import type { DesktopTokens } from '../backend/token.ts';
import type { ApiRequestPayload } from '../bridge/records.ts';

const VALID_CACHE_MS = 300_000;
const INVALID_CACHE_MS = 60_000;
const UNVERIFIED_CACHE_MS = 120_000;
const SESSION_RETRY_MS = 600_000;
export const RESOLVE_TIMEOUT_MS = 4000;

export const KEY_SETTINGS = '设置 → 外部智能体 (MCP) → MCP 密钥';

interface Identity {
  userId: string;
  nickname?: string;
  isAdmin?: boolean;
}

export interface ConnectorKeyState {
  /** False until a key has been checked. */
  present: boolean;
  valid: boolean;
  code: 'E_CONNECTOR_KEY_INVALID' | 'E_CONNECTOR_KEY_UNVERIFIED' | null;
  keyPrefix?: string;
  identity?: Identity;
  message?: string;
}

export const isConnectorKey = (value: unknown): value is string =>
  typeof value === 'string' && /^vts_ck_[\w-]{43}$/.test(value);

/** Whether a page's request to the backend revokes a key. */
export const isKeyRevocation = ({ url, method }: ApiRequestPayload): boolean =>
  method === 'DELETE' && new URL(url).pathname.startsWith('/api/connector/keys/');

/** What is shown in place of a key. */
const preview = (key: string): string => key.slice(0, 15);

const invalid = (key: string): ConnectorKeyState => ({
  present: true,
  valid: false,
  code: 'E_CONNECTOR_KEY_INVALID',
  keyPrefix: preview(key),
  message: `MCP 密钥无效或已吊销，请在 Studio「${KEY_SETTINGS}」重新生成`,
});

function lifetimeOf({ code }: ConnectorKeyState): number {
  if (code === null) return VALID_CACHE_MS;
  return code === 'E_CONNECTOR_KEY_INVALID' ? INVALID_CACHE_MS : UNVERIFIED_CACHE_MS;
}

const NO_KEY: ConnectorKeyState = { present: false, valid: false, code: null };

type Tokens = Pick<DesktopTokens, 'bootstrapToken' | 'applyConnectorSession'>;

export class ConnectorKeys {
  #state = NO_KEY;
  #cached: { key: string; until: number; verdict: ConnectorKeyState } | undefined;
  readonly #underWay = new Map<string, Promise<ConnectorKeyState>>();
  #lastSession: { key: string; at: number } | undefined;

  constructor(
    private readonly tokens: Tokens,
    private readonly apiBase = VTS_API_BASE,
  ) {}

  getConnectorKeyState(): ConnectorKeyState {
    return this.#state;
  }

  /** Never throws: a backend out of reach is a result too. */
  async verifyConnectorKey(key: string): Promise<ConnectorKeyState> {
    const verdict = await this.#verdictOfBackend(key);
    // The accounts are compared each time, since the author may have signed in after the key was resolved.
    const signedIn = verdict.identity && (await this.#signedInAccount());
    this.#state = signedIn && signedIn.vtsUserId !== verdict.identity?.userId ? invalid(key) : verdict;
    return this.#state;
  }

  /** Forgets what the backend said of keys, since a page has asked to revoke one. */
  forgetVerdicts(): void {
    this.#state = NO_KEY;
    this.#cached = undefined;
    this.#underWay.clear();
  }

  #signedInAccount() {
    return this.tokens.bootstrapToken().catch(() => null);
  }

  async #verdictOfBackend(key: string): Promise<ConnectorKeyState> {
    if (this.#cached?.key === key && Date.now() < this.#cached.until) return this.#cached.verdict;
    const began = Date.now();
    const asked: Promise<ConnectorKeyState> =
      this.#underWay.get(key) ??
      this.#resolve(key).then((verdict) => {
        if (this.#underWay.get(key) !== asked) return verdict;
        this.#cached = { key, verdict, until: began + lifetimeOf(verdict) };
        this.#underWay.delete(key);
        return verdict;
      });
    this.#underWay.set(key, asked);
    return asked;
  }

  async #resolve(key: string): Promise<ConnectorKeyState> {
    try {
      const { valid, identity } = await this.#post<{ valid: boolean; identity: Identity }>('resolve', key);
      if (!valid || !identity) return invalid(key);
      await this.#ensureConnectorSession(key, identity);
      return { present: true, valid: true, code: null, keyPrefix: preview(key), identity };
    } catch {
      const message = `暂时无法校验 MCP 密钥（${this.apiBase} 不可达），本机创作能力不受影响`;
      return { ...invalid(key), code: 'E_CONNECTOR_KEY_UNVERIFIED', message };
    }
  }

  async #ensureConnectorSession(key: string, { userId, nickname = '', isAdmin }: Identity): Promise<void> {
    if (await this.#signedInAccount()) return;
    if (this.#lastSession?.key === key && Date.now() - this.#lastSession.at < SESSION_RETRY_MS) return;
    this.#lastSession = { key, at: Date.now() };
    // Local work needs no session, so the key stays valid without one.
    const session = await this.#post<{ token: string; expiresAt: number }>('session', key).catch(() => null);
    if (!session?.token || !session.expiresAt) return;
    const { token: jwt, expiresAt } = session;
    this.tokens.applyConnectorSession({ jwt, expiresAt, vtsUserId: userId, nickname, isAdmin });
  }

  /** Posts a key. The answer is empty if the backend refuses; this throws only if the backend doesn't answer. */
  async #post<Answer>(action: 'resolve' | 'session', key: string): Promise<Partial<Answer>> {
    const response = await fetch(`${this.apiBase}/api/connector/keys/${action}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify({ key }),
      signal: AbortSignal.timeout(RESOLVE_TIMEOUT_MS),
    });
    const answer = (await response.json().catch(() => null)) as (Answer & { success?: boolean }) | null;
    return response.status === 200 && answer?.success ? answer : {};
  }
}
