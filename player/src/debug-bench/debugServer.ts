/** This page's connection to the studio's debug server, which sends the open work and a log. */
import type { PloqSnapshot } from '#schema';

export interface LogEntry {
  ts: number;
  level: string;
  source: string;
  message: string;
}

export interface BenchListener {
  onStory(snapshot: PloqSnapshot): void;
  /** An empty message says that the trouble is over. */
  onTrouble(message: string): void;
  /** Gets the latest log entries, the newest last. */
  onLog(entries: readonly LogEntry[]): void;
}

const KEPT_ENTRIES = 200;
const NO_SERVER = '连不上 Studio 的调试服务器，请确认 Studio 正在运行。';
const TROUBLES: Record<number, string> = {
  401: '调试地址已失效：Studio 每次启动都会更换令牌，请重新获取地址。',
  503: 'Studio 里还没有打开作品。',
};

export class DebugServer {
  readonly #token: string;
  readonly #listener: BenchListener;
  #entries: LogEntry[] = [];
  #revision: string | undefined;
  #readings = 0;

  constructor(token: string, listener: BenchListener) {
    this.#token = token;
    this.#listener = listener;
    const events = new EventSource(`/api/events?${new URLSearchParams({ token })}`);
    for (const name of ['hello', 'story', 'extensions', 'error'])
      events.addEventListener(name, () => void this.#read());
    events.addEventListener('log', ({ data }) => this.#keep([...this.#entries, JSON.parse(data) as LogEntry]));
    events.addEventListener('hello', () => void this.#readLog());
  }

  async #ask<T>(path: string, body?: object): Promise<T> {
    const request = body && { method: 'POST', body: JSON.stringify(body) };
    const answer = await fetch(`/api/${path}`, { ...request, headers: { 'x-debug-token': this.#token } }).catch(() => {
      throw new Error(NO_SERVER);
    });
    if (!answer.ok) throw new Error(TROUBLES[answer.status] ?? `调试服务器拒绝了请求（${answer.status}）`);
    return (await answer.json()) as T;
  }

  async #read(): Promise<void> {
    const turn = ++this.#readings;
    try {
      const { snapshot, revision } = await this.#ask<{ snapshot: PloqSnapshot; revision: string }>('story');
      if (turn !== this.#readings) return;
      if (revision !== this.#revision) this.#listener.onStory(snapshot);
      this.#revision = revision;
      this.#listener.onTrouble('');
    } catch (error) {
      if (turn === this.#readings) this.#listener.onTrouble((error as Error).message);
    }
  }

  /** Reads the server's latest log entries, and keeps newer ones that arrived during the request. */
  async #readLog(): Promise<void> {
    const recent = await this.#ask<LogEntry[]>('events/recent').catch(this.#complain);
    if (recent) this.#keep([...recent, ...this.#entries.filter(({ ts }) => ts > (recent.at(-1)?.ts ?? 0))]);
  }

  #keep(entries: LogEntry[]): void {
    this.#entries = entries.slice(-KEPT_ENTRIES);
    this.#listener.onLog(this.#entries);
  }

  /** Shows an error on the page. On the console it would be posted to the server, fail again, and repeat forever. */
  readonly #complain = ({ message }: Error): void => this.#listener.onTrouble(message);

  /** Sends a line to the server. The server sends it back to every open bench, and only then is it shown. */
  log(level: string, source: string, message: string): void {
    if (message) this.#ask('log', { level, source, message }).catch(this.#complain);
  }
}
