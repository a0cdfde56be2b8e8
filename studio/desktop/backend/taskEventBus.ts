import { WebSocket } from 'ws';
import { clearOutage, describeNetworkFailure, isOutageActive, logOutageOnce } from './reachability.ts';
import type { DesktopTokens } from './token.ts';
import { messageOf } from '../unknownValues.ts';

const RECONNECT_BASE_MS = 1000;
const RECONNECT_MAX_MS = 30_000;
const BUS_OUTAGE_KEY = 'taskEventBus';

type Tokens = Pick<DesktopTokens, 'ensureValidToken' | 'getCurrentToken'>;

/** Holds one connection to the backend for events of long tasks. Every event goes to every window. */
export class TaskEventBus {
  readonly #base: string;
  readonly #tokens: Tokens;
  readonly #broadcast: (event: unknown) => void;
  #socket: WebSocket | null = null;
  #reconnect: NodeJS.Timeout | null = null;
  #lastSeq = 0;
  /** The account to which the socket and the sequence numbers belong. */
  #account = '';
  #attempts = 0;
  #isStarted = false;
  /** The user has signed out, or the session is invalid: no connection is tried before the next sign-in. */
  #isSuspended = false;

  constructor(apiBase: string, tokens: Tokens, broadcast: (event: unknown) => void) {
    this.#base = apiBase.replace(/^http/, 'ws');
    this.#tokens = tokens;
    this.#broadcast = broadcast;
  }

  startTaskEventBus(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    void this.#connect();
  }

  resumeTaskEventBusForAuth(hasToken: boolean): void {
    if (!this.#isStarted) return;
    this.#isSuspended = !hasToken;
    if (hasToken && this.#socket && this.#account === this.#currentAccount()) return;
    this.#cancelReconnect();
    // Terminate rather than close: frames in flight belong to the previous user.
    this.#socket?.terminate();
    this.#socket = null;
    if (!hasToken) return;
    this.#attempts = 0;
    void this.#connect();
  }

  stop(): void {
    this.#isStarted = false;
    this.#cancelReconnect();
    this.#socket?.terminate();
  }

  /** The signed-in account. A token from the command line names no user, so the token itself tells accounts apart. */
  #currentAccount(): string {
    const token = this.#tokens.getCurrentToken();
    return token?.vtsUserId || token?.jwt || '';
  }

  async #connect(): Promise<void> {
    if (!this.#isStarted || this.#isSuspended) return;
    let token: string;
    try {
      token = await this.#tokens.ensureValidToken();
    } catch (error) {
      console.warn('[taskEventBus] 取桌面端 token 失败，稍后重连:', messageOf(error));
      return this.#scheduleReconnect();
    }
    if (!token) return this.#scheduleReconnect();
    // A sign-in or a sign-out may have come while the token was on its way.
    if (!this.#isStarted || this.#isSuspended || this.#socket) return;

    const account = this.#currentAccount();
    if (account !== this.#account) this.#lastSeq = 0;
    this.#account = account;
    const address = `${this.#base}/api/task-events?sinceSeq=${this.#lastSeq}`;
    const socket = new WebSocket(address, { headers: { Authorization: `Bearer ${token}` } });
    this.#socket = socket;
    socket.on('open', () => {
      this.#attempts = 0;
      if (!isOutageActive(BUS_OUTAGE_KEY)) return;
      clearOutage(BUS_OUTAGE_KEY);
      console.log('[taskEventBus] 任务事件总线已恢复连接');
    });
    socket.on('message', (data: Buffer) => {
      if (this.#socket === socket) this.#receive(data.toString('utf8'));
    });
    socket.on('unexpected-response', (_, response) => {
      if (response.statusCode === 401) this.#suspend();
      else this.#logFailure(new Error(`HTTP ${response.statusCode}`), address);
      socket.terminate();
    });
    socket.on('error', (error) => {
      if (!this.#isSuspended && this.#socket === socket) this.#logFailure(error, address);
    });
    socket.on('close', () => {
      if (this.#socket !== socket) return;
      this.#socket = null;
      this.#scheduleReconnect();
    });
  }

  #receive(text: string): void {
    let event: unknown;
    try {
      event = JSON.parse(text);
    } catch (error) {
      console.warn('[taskEventBus] 收到非 JSON 帧，已丢弃:', error);
      return;
    }
    const seq = (event as { seq?: unknown } | null)?.seq;
    if (typeof seq === 'number') this.#lastSeq = Math.max(this.#lastSeq, seq);
    this.#broadcast(event);
  }

  #suspend(): void {
    if (this.#isSuspended) return;
    this.#isSuspended = true;
    console.warn('[taskEventBus] 未登录或登录已失效，任务事件总线暂停（登录后自动恢复）');
  }

  #logFailure(error: Error, address: string): void {
    logOutageOnce(BUS_OUTAGE_KEY, () =>
      console.warn(`[taskEventBus] 连接错误: ${describeNetworkFailure(error)}（${address}）`),
    );
  }

  #scheduleReconnect(): void {
    if (!this.#isStarted || this.#isSuspended || this.#reconnect) return;
    const delay = Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** Math.min(this.#attempts, 5));
    this.#attempts++;
    this.#reconnect = setTimeout(() => {
      this.#reconnect = null;
      void this.#connect();
    }, delay);
    this.#reconnect.unref();
  }

  #cancelReconnect(): void {
    if (this.#reconnect) clearTimeout(this.#reconnect);
    this.#reconnect = null;
  }
}
