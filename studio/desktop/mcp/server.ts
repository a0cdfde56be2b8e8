// The loopback server through which outside AI clients reach the studio: who is let in, and how answers are sent.
import { randomUUID, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Fields, McpBridgeInfo } from '../bridge/records.ts';
import type { Application, Channels } from '../runtime/index.ts';
import type { StudioWindows } from '../windows.ts';
import type { LaunchEntry } from './clientFiles.ts';
import { isConnectorKey, KEY_SETTINGS } from './connectorKeys.ts';
import { PageCallError, PageCalls } from './pageCalls.ts';
import { Refusal, refusal, type RouteNeeds, runRoute, type Sender } from './routes.ts';
import {
  isOfEndedProcess,
  PROTOCOL_VERSION,
  removeRuntimeInfo,
  RUNTIME_FILE_VARIABLE,
  runtimeFilePath,
  writeRuntimeInfo,
} from './runtimeFile.ts';
import { WorkspaceRegistry } from './workspaces.ts';
import { messageOf } from '../unknownValues.ts';

const MAX_BODY_BYTES = 32 * 1024 * 1024;
/** Sent by old server scripts, which can't name the work that they mean, so their edits are refused. */
const OLD_CONNECTOR_HEADER = 'x-vantoro-client';

export interface BridgeSettings extends Pick<RouteNeeds, 'keys' | 'tokens' | 'recent' | 'open'> {
  runtime: { app: Pick<Application, 'userDataFolder' | 'version'>; channels: Channels };
  windows: Pick<StudioWindows, 'whenReady' | 'lastFocusedWindow' | 'allWindows'>;
  serverScriptPath: string;
}

export class McpBridgeServerManager {
  readonly workspaces: WorkspaceRegistry;
  readonly #appInstanceId = randomUUID();
  readonly #runtimeFile: string;
  readonly #needs: RouteNeeds;
  #running: { server: Server; port: number; token: string } | null = null;
  #starting: Promise<void> | null = null;

  constructor(private readonly settings: BridgeSettings) {
    const { runtime, windows } = settings;
    this.workspaces = new WorkspaceRegistry(windows);
    this.#runtimeFile = runtimeFilePath(runtime.app.userDataFolder);
    this.#needs = { ...settings, workspaces: this.workspaces, pages: new PageCalls(runtime.channels, windows) };
  }

  async start(): Promise<void> {
    if (!this.#running) this.#starting ??= this.#listen().finally(() => (this.#starting = null));
    await this.#starting;
  }

  /** Stops the server. The runtime file is deleted before the first `await`, so this works while the process exits. */
  async stop(): Promise<void> {
    removeRuntimeInfo(this.#runtimeFile, ({ appInstanceId }) => appInstanceId === this.#appInstanceId);
    this.#needs.pages.failAll('Bridge 服务正在关闭');
    const server = this.#running?.server;
    this.#running = null;
    if (!server) return;
    const closed = once(server.close(), 'close');
    // The connections close later, so that the calls that have just failed still get their answers.
    setImmediate(() => server.closeAllConnections());
    await closed;
  }

  getBridgeInfo(): McpBridgeInfo {
    const { command, args, env } = this.buildStdioConfig();
    return {
      active: this.#running !== null,
      port: this.#running?.port ?? 0,
      token: this.#running?.token ?? null,
      projectRoot: this.workspaces.activeState().projectRoot,
      serverScriptPath: args[0],
      launchCommand: command,
      launchEnv: env,
    };
  }

  /** Clients often have no "node" on their path, so they are given the one that runs the studio. */
  buildStdioConfig(): LaunchEntry {
    const env = { [RUNTIME_FILE_VARIABLE]: this.#runtimeFile };
    return { command: process.execPath, args: [this.settings.serverScriptPath], env };
  }

  async #listen(): Promise<void> {
    removeRuntimeInfo(this.#runtimeFile, isOfEndedProcess);
    const server = createServer((request, response) => void this.#respond(request, response));
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const { port } = server.address() as AddressInfo;
    const token = randomUUID();
    this.#running = { server, port, token };
    await writeRuntimeInfo(this.#runtimeFile, {
      protocolVersion: PROTOCOL_VERSION,
      pid: process.pid,
      port,
      token,
      appInstanceId: this.#appInstanceId,
      createdAt: Date.now(),
    });
    console.log(`[mcpBridge] 应用级服务已启动: http://127.0.0.1:${port} (PID: ${process.pid})`);
  }

  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { status, body } = await this.#answer(request).catch(describeFailure);
    response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' }).end(JSON.stringify(body));
  }

  async #answer(request: IncomingMessage): Promise<{ status: number; body?: Fields }> {
    const { method, url = '/' } = request;
    if (isFromWebPage(request)) throw refusal(403, 'Bridge 只接受本机程序的请求');
    if (method === 'OPTIONS') return { status: 204 };
    const authorized = this.#authorize(request);
    if (method === 'GET' && url === '/health') return { status: 200, body: await this.#health(authorized) };
    await authorized;
    const [path = ''] = url.split('?');
    const query = new URLSearchParams(url.slice(path.length));
    const { knownWork, ...body } = await readBody(request);
    const isOutdated = OLD_CONNECTOR_HEADER in request.headers;
    const from: Sender = { query, knownWork: isOutdated ? null : (knownWork as Sender['knownWork']) };
    const data = await runRoute(this.#needs, path, body, from);
    return { status: 200, body: { success: true, data, knownWork: from.knownWork } };
  }

  /** Any user of the machine can ask, so only those with the token or a valid key learn which work is open. */
  async #health(authorized: Promise<void>): Promise<Fields> {
    const workspace = await authorized.then(
      () => this.workspaces.activeState(),
      () => undefined,
    );
    return {
      status: 'ok',
      protocolVersion: PROTOCOL_VERSION,
      appInstanceId: this.#appInstanceId,
      workspace,
      pid: process.pid,
      version: this.settings.runtime.app.version,
    };
  }

  async #authorize({ headersDistinct: headers }: IncomingMessage): Promise<void> {
    const { keys } = this.settings;
    const bearer = headers.authorization?.[0]?.replace(/^bearer\s*/i, '').trim();
    const token = headers['x-vantoro-bridge-token']?.[0] || bearer || '';
    const hasRunToken = this.#running !== null && isSameSecret(token, this.#running.token);
    const key = [headers['x-vantoro-connector-key']?.[0], token].find(isConnectorKey);
    const verifying = key ? keys.verifyConnectorKey(key) : undefined;
    // The token of this start is enough. Only while no key has been checked yet, the call waits for the check of its
    // own key, so that the status can report it.
    if (hasRunToken && keys.getConnectorKeyState().present) return;
    const verdict = await verifying;
    if (hasRunToken || verdict?.valid) return;
    throw new Refusal(401, {
      success: false,
      code: verdict?.code ?? 'E_BRIDGE_UNAUTHORIZED',
      category: 'connector_key',
      retryable: true,
      message: verdict?.message ?? '未授权的 Bridge 请求：缺少本机 runtime token，也没有可用的 MCP 密钥',
      nextAction: `在 Studio「${KEY_SETTINGS}」生成密钥，并在外部智能体的 MCP 配置中重新填写`,
    });
  }
}

/**
 * Whether a web page sends the request. Most say so by `Origin`. A page whose domain was pointed at 127.0.0.1 (DNS
 * rebinding) may not, but its `Host` header names that domain, which "localhost" can't be.
 */
function isFromWebPage({ headers, socket }: IncomingMessage): boolean {
  const own = [`127.0.0.1:${socket.localPort}`, `localhost:${socket.localPort}`];
  return headers.origin !== undefined || !own.includes(headers.host ?? '');
}

function isSameSecret(given: string, secret: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}

async function readBody(request: IncomingMessage): Promise<Fields> {
  const chunks: Buffer[] = [];
  let size = 0;
  // The body is read to its end even when it is too large, or the client would never get the answer.
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size <= MAX_BODY_BYTES) chunks.push(chunk);
  }
  if (size > MAX_BODY_BYTES) throw refusal(413, '请求体过大（上限 32 MiB）');
  try {
    return size === 0 ? {} : ((JSON.parse(Buffer.concat(chunks).toString()) as Fields | null) ?? {});
  } catch {
    throw refusal(400, '无效的 JSON 请求体');
  }
}

function describeFailure(error: unknown): { status: number; body: Fields } {
  if (error instanceof Refusal) return error;
  const code = error instanceof PageCallError ? error.code : undefined;
  return { status: 500, body: { success: false, code, error: messageOf(error) } };
}
