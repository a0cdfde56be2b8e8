/** Addresses of the creator backend and the public object storage, and messages about their outages. */
const LOOPBACK_API = 'http://127.0.0.1:3010';

/** Addresses from the environment. By default, the studio talks to a backend on this machine. */
export const VTS_API_BASE = process.env.VTS_API_BASE ?? LOOPBACK_API;
export const VTS_OSS_BASE_URL = process.env.VTS_OSS_BASE_URL ?? 'https://storage.vantoro.invalid';

export const getOssBaseUrl = (): string => VTS_OSS_BASE_URL;

export const BACKEND_START_HINT =
  '后端未启动：请运行 npm run dev，它会同时启动桌面端与 127.0.0.1:3010 上的本地后端；或将环境变量 VTS_API_BASE 指向可用的后端后重启桌面端。';

const ERRNO_HINTS: ReadonlyMap<string, string> = new Map([
  ['ECONNREFUSED', '端口无人监听，后端服务未启动或端口配置不对'],
  ['ENOTFOUND', '域名解析失败，DNS 或网络不可用'],
  ['EAI_AGAIN', 'DNS 临时解析失败，稍后重试'],
  ['ETIMEDOUT', '连接超时，后端无响应'],
  ['ECONNRESET', '连接被对端重置'],
  ['EHOSTUNREACH', '目标主机不可达'],
  ['UND_ERR_CONNECT_TIMEOUT', '建立连接超时'],
]);

const MAX_CAUSE_DEPTH = 3;

/** The code of the error itself or of one of its nested causes. */
function findErrnoCode(error: unknown, depth = 0): string | undefined {
  if (typeof error !== 'object' || error === null || depth > MAX_CAUSE_DEPTH) return undefined;
  const { code, cause } = error as { code?: unknown; cause?: unknown };
  return typeof code === 'string' && code ? code : findErrnoCode(cause, depth + 1);
}

/** One line that names the cause. */
export function describeNetworkFailure(error: unknown): string {
  const code = findErrnoCode(error);
  const message = (error instanceof Error ? error.message : typeof error === 'string' ? error : '').trim();
  if (!code) return message || '未知网络错误';
  const hint = ERRNO_HINTS.get(code);
  if (hint) return `${code}：${hint}`;
  if (!message) return code;
  return message.includes(code) ? message : `${code}：${message}`;
}

export const MAX_TRACKED_OUTAGES = 500;
const activeOutages = new Set<string>();

/** Logs an outage only once, until `clearOutage` reports its end. */
export function logOutageOnce(key: string, log: () => void): void {
  if (activeOutages.has(key)) return;
  if (activeOutages.size >= MAX_TRACKED_OUTAGES) activeOutages.clear();
  activeOutages.add(key);
  log();
}

export const clearOutage = (key: string): void => void activeOutages.delete(key);
export const isOutageActive = (key: string): boolean => activeOutages.has(key);

export type BackendProbe = { ok: true } | { ok: false; detail: string };

export async function probeBackend(base: string, timeoutMs = 3000): Promise<BackendProbe> {
  try {
    const answer = await fetch(`${base.replace(/\/+$/, '')}/healthz`, {
      headers: { Accept: 'application/json' },
      signal: AbortSignal.timeout(timeoutMs),
    });
    await answer.body?.cancel();
    return answer.ok ? { ok: true } : { ok: false, detail: `HTTP ${answer.status}` };
  } catch (error) {
    return { ok: false, detail: describeNetworkFailure(error) };
  }
}
