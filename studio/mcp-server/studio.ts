// Finds the running studio and calls its bridge. Port and token change with each run, so each call reads them anew.
import type { KnownWork } from '#desktop/bridge/records.ts';
import { PROTOCOL_VERSION, readRuntimeInfo, type RuntimeInfo } from '#desktop/mcp/runtimeFile.ts';

const HEALTH_TIMEOUT_MS = 2000;
/** Less than the 60 seconds after which clients give up, so that they still learn why. */
export const CALL_TIMEOUT_MS = 57_000;

export interface BridgeAnswer extends Record<string, unknown> {
  success: boolean;
  data?: unknown;
}

const NOT_RUNNING = {
  success: false,
  code: 'E_STUDIO_NOT_RUNNING',
  retryable: true,
  error: 'Vantoro.AI Studio 未运行：请让用户先启动 Studio，然后重试。',
};

const unanswered = (code: string, reason: string): BridgeAnswer => ({
  success: false,
  code,
  retryable: false,
  error: `${reason}。操作仍可能已经生效：请先用读取类工具核对，不要直接重复调用。`,
});

export class StudioConnection {
  /** The work that the client means. It is kept here, since the studio may be restarted with another one. */
  #knownWork: KnownWork | null = null;
  #trusted: RuntimeInfo | null = null;

  constructor(
    private readonly runtimeFile: string,
    private readonly connectorKey?: string,
  ) {}

  /** Finds the running studio. A killed one may have left the file, whose port may belong to another program now. */
  async find(): Promise<RuntimeInfo | null> {
    const info = readRuntimeInfo(this.runtimeFile);
    if (info && info.token === this.#trusted?.token) return info;
    this.#trusted = info && (await answersAsItself(info)) ? info : null;
    return this.#trusted;
  }

  /** Makes a call, and never repeats it: without an answer, it may still have changed the work. */
  async call(path: string, body: object = {}, timeoutMs = CALL_TIMEOUT_MS): Promise<BridgeAnswer> {
    const studio = await this.find();
    if (!studio) return NOT_RUNNING;
    const signal = AbortSignal.timeout(timeoutMs);
    try {
      const response = await fetch(addressOf(studio, path), {
        method: 'POST',
        headers: {
          'Content-Type': 'application/json',
          'X-Vantoro-Bridge-Token': studio.token,
          ...(this.connectorKey && { 'X-Vantoro-Connector-Key': this.connectorKey }),
        },
        body: JSON.stringify({ ...body, knownWork: this.#knownWork }),
        signal,
      });
      const { knownWork, ...answer } = (await response.json()) as BridgeAnswer & { knownWork?: KnownWork | null };
      this.#knownWork = knownWork ?? this.#knownWork;
      return answer as BridgeAnswer;
    } catch (error) {
      if (signal.aborted) return unanswered('E_STUDIO_TIMEOUT', `Studio 未在 ${timeoutMs / 1000} 秒内应答`);
      this.#trusted = null;
      const wasRefused = (error as { cause?: { code?: string } }).cause?.code === 'ECONNREFUSED';
      return wasRefused ? NOT_RUNNING : unanswered('E_STUDIO_DISCONNECTED', '与 Studio 的连接中断');
    }
  }
}

const addressOf = ({ port }: RuntimeInfo, path: string): string => `http://127.0.0.1:${Number(port)}${path}`;

async function answersAsItself(info: RuntimeInfo): Promise<boolean> {
  try {
    const response = await fetch(addressOf(info, '/health'), { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    const { appInstanceId, protocolVersion } = (await response.json()) as Partial<RuntimeInfo>;
    return appInstanceId === info.appInstanceId && protocolVersion === PROTOCOL_VERSION;
  } catch {
    return false;
  }
}
