// Answers the bridge's requests once they are let in. Those about the work's content go to the active window's page.
import { setTimeout as sleep } from 'node:timers/promises';
import type { DesktopTokens } from '../backend/token.ts';
import { NO_PROJECT, OPEN_A_PROJECT, paidFeaturePayload } from '../bridge/mcp.ts';
import type { AgentSender, Fields, KnownWork, McpApiAnswer } from '../bridge/records.ts';
import type { OpenProjects } from '../project/openProjects.ts';
import type { RecentProjects } from '../project/recentProjects.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import type { StudioWindows } from '../windows.ts';
import { type ConnectorKeys, type ConnectorKeyState, KEY_SETTINGS, RESOLVE_TIMEOUT_MS } from './connectorKeys.ts';
import type { McpChannel, McpRequest, PageCalls } from './pageCalls.ts';
import type { WorkspaceRegistry } from './workspaces.ts';

export interface RouteNeeds {
  workspaces: WorkspaceRegistry;
  pages: PageCalls;
  keys: ConnectorKeys;
  windows: Pick<StudioWindows, 'whenReady'>;
  tokens: Pick<DesktopTokens, 'checkUserSession'>;
  recent: Pick<RecentProjects, 'getRecentProjectEntries'>;
  open: Pick<OpenProjects, 'pathOf'>;
}

/**
 * Routes overwrite `knownWork` while they run, and the server sends the last value back with a
 * successful answer, so one object must serve the whole request.
 */
export interface Sender {
  query: URLSearchParams;
  /** The work that the sender believes to be open. Null: it knows of none yet. Undefined: it doesn't keep track. */
  knownWork: KnownWork | null | undefined;
}

/** An answer other than success. */
export class Refusal extends Error {
  /**
   * Has the same `status` and `body` as a normal answer, so the server can send a caught refusal
   * as it is.
   */
  constructor(
    readonly status: number,
    readonly body: Fields,
  ) {
    super(`The bridge refuses with ${status}`);
  }
}

export const refusal = (status: number, error: string): Refusal => new Refusal(status, { success: false, error });

const SHORT_MS = 15_000;
const LONG_MS = 60_000;
const CHAT_MS = 90_000;
const PAID_PATHS = ['/api/agent/task', '/api/agent/chat', '/api/agent/steer'];

/** Runs a request and returns the data of its answer. Anything but success is thrown. */
export async function runRoute(needs: RouteNeeds, path: string, body: Fields, from: Sender) {
  // Comes before the project check, so a signed-out client hears about the sign-in first, even
  // with no work open. The refusal has status 200: it is thrown only to skip the route, and the
  // payload arrives as an ordinary answer.
  if (PAID_PATHS.includes(path) && !(await checkSignIn(needs)).authenticated) {
    throw new Refusal(200, paidFeaturePayload('agent.chat'));
  }
  // Reading a transcript is the one agent path that works without an open work.
  // `/api/call-core-api` isn't covered here and makes its own check.
  const needsProject =
    path === '/api/project/state' || (path.startsWith('/api/agent/') && path !== '/api/agent/transcript');
  if (needsProject && needs.workspaces.activeState().status !== 'ready') {
    throw new Refusal(409, {
      success: false,
      code: 'E_NO_ACTIVE_PROJECT',
      category: 'project',
      retryable: true,
      error: NO_PROJECT,
      nextAction: OPEN_A_PROJECT,
    });
  }
  // Looks at own properties only, so that names inherited from Object.prototype don't pass for
  // routes. An unknown path under `/api/agent/` gets this 404 only when a work is ready, and the
  // 409 above otherwise.
  if (!Object.hasOwn(ROUTES, path)) throw refusal(404, `未知端点: ${path}`);
  return ROUTES[path]!(needs, body, from);
}

/**
 * A route may return a plain value or a promise, or throw at once: `runRoute` is async, so its
 * caller sees a promise in each case.
 */
type Route = (needs: RouteNeeds, body: Fields, from: Sender) => unknown;

const ROUTES: Record<string, Route> = {
  '/api/status': describeStudio,
  '/api/auth/status': checkSignIn,
  '/api/auth/wait-login': (needs, { timeoutMs }) => waitForLogin(needs, within(timeoutMs, 1000, 120_000) ?? 60_000),
  '/api/auth/open-login': openLogin,
  '/api/projects/list': async ({ recent }) => ({ projects: await recent.getRecentProjectEntries() }),
  '/api/workspace/state': ({ workspaces }) => workspaces.activeState(),
  '/api/projects/create': createProject,
  '/api/projects/open': openProject,
  '/api/project/state': (needs, _, from) => {
    // Set in the same tick in which `ask` picks the window, so both refer to the same moment even
    // if the focus moves while the page answers.
    from.knownWork = needs.workspaces.knownAfter(from.knownWork);
    return ask(needs, 'vts:mcp-project-state', {}, SHORT_MS);
  },
  '/api/tools': (needs) => ask(needs, 'vts:mcp-get-tools', {}, SHORT_MS),
  '/api/call-core-api': callCoreApi,
  '/api/agent/task': (needs, body) => {
    const prompt = text(body.prompt);
    if (!prompt) throw refusal(400, '缺少 prompt 参数');
    // `||` turns 0 and '' into undefined, so they give the default of 120 instead of the minimum.
    // Other numbers are clamped: 5000 becomes 600, and the page then has 600,000 ms to reply.
    const timeoutSeconds = within(body.timeoutSeconds || undefined, 1, 600) ?? 120;
    // Only a literal `false` turns waiting off; a missing value or the string 'false' leaves it
    // on.
    const task = { prompt, mode: text(body.mode) || 'agent', wait: body.wait !== false, timeoutSeconds };
    return ask(needs, 'vts:mcp-agent-task', { ...task, ...originOf(body) }, timeoutSeconds * 1000);
  },
  '/api/agent/chat': (needs, body) => {
    const message = text(body.message);
    if (!message) throw refusal(400, '缺少 message 参数');
    const systemPersona = text(body.systemPersona) || undefined;
    return ask(needs, 'vts:mcp-agent-chat', { message, systemPersona, ...originOf(body) }, CHAT_MS);
  },
  '/api/agent/steer': (needs, body) => {
    const steering = { taskId: text(body.taskId), instruction: text(body.instruction) };
    if (!steering.taskId || !steering.instruction) throw refusal(400, '缺少 taskId 或 instruction 参数');
    return ask(needs, 'vts:mcp-agent-steer', steering, SHORT_MS);
  },
  '/api/agent/transcript': (needs, _, { query }) =>
    ask(needs, 'vts:mcp-agent-transcript', { sessionId: query.get('sessionId') || undefined }, SHORT_MS),
};

function ask<Channel extends McpChannel>(
  { pages, workspaces }: RouteNeeds,
  channel: Channel,
  request: McpRequest<Channel>,
  timeoutMs: number,
): Promise<unknown> {
  // The active window is read at the time of the call. If there is none, `invokeRenderer` rejects.
  return pages.invokeRenderer(workspaces.activeWindow, channel, request, timeoutMs);
}

/**
 * Anything but a string or number becomes '', so one test for emptiness covers missing and
 * mistyped fields alike. The number 0 becomes '0', which passes that test.
 */
const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? `${value}` : '');

function within(value: unknown, min: number, max: number): number | undefined {
  // Number(null) would be 0 and then be raised to `min`, so null is made NaN first and counts as
  // not given. With the limits 1000 and 120,000, 500 gives 1000, while 'abc' gives undefined and
  // the caller's default applies.
  const number = Number(value ?? NaN);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : undefined;
}

/**
 * A sender without a name is dropped, even if it has a type.
 */
function originOf(body: Fields): { sessionId?: string; sender?: AgentSender } {
  const { type, name } = (body.sender ?? {}) as Fields;
  const sender = text(name) ? { type: text(type) || 'external_agent', name: text(name) } : undefined;
  return { sessionId: text(body.sessionId) || undefined, sender };
}

// Works

/** Calls a tool operation. The page refuses to change the open work if `knownWork` is another one. */
async function callCoreApi(needs: RouteNeeds, { apiId, params }: Fields, from: Sender) {
  const { workspaces } = needs;
  if (!text(apiId)) throw refusal(400, '缺少 apiId 参数');
  if (workspaces.activeState().status !== 'ready') throw refusal(409, NO_PROJECT);
  // The MCP server script always says what its client knows, and plain programs never do.
  const isWhole = from.knownWork === undefined;
  // A plain program is taken to mean the work that is open now. Null is passed on unchanged, so
  // the page can tell that this client hasn't learned of a work yet.
  const knownWork = from.knownWork === undefined ? workspaces.knownAfter(null) : from.knownWork;
  const request = { apiId: text(apiId), params: params ?? {}, knownWork, isWhole };
  const answer = (await ask(needs, 'vts:mcp-call-api', request, LONG_MS)) as McpApiAnswer;
  // The page decides what the client knows after the call, since the operation itself may have
  // changed the open work.
  from.knownWork = answer.knownWork;
  return answer.data;
}

async function createProject(needs: RouteNeeds, body: Fields, from: Sender): Promise<unknown> {
  const window = idleWindow(needs, '正在创建或打开另一部作品，请稍后重试');
  const title = text(body.title) || '未命名作品';
  const created = await needs.workspaces.whileOpening(window, () =>
    ask(needs, 'vts:mcp-create-project', { title }, LONG_MS),
  );
  // Names the window picked at the start, since the user may have focused another one while the
  // work was being created.
  from.knownWork = needs.workspaces.knownAfter(from.knownWork, window);
  return created;
}

async function openProject(needs: RouteNeeds, body: Fields, from: Sender): Promise<unknown> {
  // Spells the path as the open work does, so that the same folder isn't opened again.
  const projectRoot = text(body.projectRoot) && (await needs.open.pathOf(text(body.projectRoot)));
  // Window and state are read after the path lookup, because the focus may have moved during that
  // `await`.
  const window = idleWindow(needs, '作品正在打开，请稍后重试');
  const workspace = needs.workspaces.activeState();
  const other = needs.workspaces.findOtherWindow(projectRoot);
  // Asks the page only if the work is open nowhere. If it is already the active one, its state is
  // returned as it stands; if another window has it, that window is shown instead.
  if (projectRoot !== workspace.projectRoot && !other) {
    const request = { projectRoot, title: text(body.title) };
    const opened = await needs.workspaces.whileOpening(window, () =>
      ask(needs, 'vts:mcp-open-project', request, LONG_MS),
    );
    from.knownWork = needs.workspaces.knownAfter(from.knownWork, window);
    return opened;
  }
  from.knownWork = needs.workspaces.knownAfter(from.knownWork, other ?? window);
  return other ? leadTo(other) : workspace;
}

/** Shows the window and throws, so that the client checks which work has the focus: its next call goes there. */
async function leadTo(window: DesktopWindow): Promise<never> {
  await window.show();
  throw new Error(
    '该作品已在另一个窗口中打开，Studio 已尝试切换过去。请用 vantoro_studio_getStatus 核对；若当前仍不是这部作品，请用户切换到那个窗口',
  );
}

/**
 * Gives a window that isn't null, or throws. A work that is still opening blocks a second one from
 * being started.
 */
function idleWindow({ workspaces }: RouteNeeds, whenBusy: string): DesktopWindow {
  if (workspaces.activeState().status === 'opening') throw new Error(whenBusy);
  if (!workspaces.activeWindow) throw new Error('Studio 窗口不可用');
  return workspaces.activeWindow;
}

// Account

async function checkSignIn({ tokens, keys }: RouteNeeds) {
  // `reason` defaults to null because JSON.stringify would leave out an undefined field.
  const { authenticated, reason = null } = await tokens.checkUserSession(AbortSignal.timeout(RESOLVE_TIMEOUT_MS));
  const ownSource = authenticated ? 'session' : 'none';
  // A valid key takes precedence in `authSource` but doesn't change `authenticated`, so a client
  // can see 'connector_key' together with `authenticated: false`.
  return { authenticated, authSource: keys.getConnectorKeyState().valid ? 'connector_key' : ownSource, reason };
}

async function waitForLogin(needs: RouteNeeds, timeoutMs: number) {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const { authenticated, reason } = await checkSignIn(needs);
    // The sign-in is checked before the deadline, so a login found by the last check still counts.
    // Running out of time is a normal answer with `timedOut: true`. With a timeout of 1000 ms
    // there are usually two checks, one at the start and one after the sleep.
    if (authenticated || Date.now() >= deadline) return { authenticated, reason, timedOut: !authenticated };
    await sleep(1000);
  }
}

async function openLogin({ workspaces, windows }: RouteNeeds) {
  const window = workspaces.activeWindow;
  if (window) {
    // Waits for the page, as a message sent while it loads could be lost. The answer doesn't wait
    // for the user to sign in: `opened` says only that there was a window to use.
    windows.whenReady(window, () => window.send('auth:open-login'));
    await window.show();
  }
  return { opened: window !== null, requiresUserAction: window !== null };
}

async function describeStudio(needs: RouteNeeds, _: Fields, from: Sender) {
  const signIn = await checkSignIn(needs);
  // Read after the sign-in check, which may take seconds, so that `workspace` and `knownWork`
  // describe the same moment.
  const workspace = needs.workspaces.activeState();
  from.knownWork = needs.workspaces.knownAfter(from.knownWork);
  const isAtHome = workspace.status === 'home';
  return {
    connector: describeConnector(needs.keys.getConnectorKeyState()),
    studio: { running: true, ...signIn },
    workspace,
    phase: isAtHome ? 'no_project' : workspace.status,
    waitingFor: isAtHome ? 'project_selection' : null,
    paidFeatures: { loginRequired: !signIn.authenticated },
    nextAction: isAtHome ? { tool: 'vantoro_projects_listRecent' } : null,
    message: signIn.authenticated ? 'Studio 已登录。' : '本地创作可用；AI 智能体等付费能力需要 Studio 账号登录。',
  };
}

/**
 * The order matters: a valid key first, then no key checked yet, and last a key that failed. The
 * last case covers both a rejected key and one that couldn't be verified, which `code` tells
 * apart.
 */
function describeConnector({ present, valid, code, keyPrefix, identity, message }: ConnectorKeyState) {
  if (valid) return { authorizationRequired: false, keyConfigured: true, keyPrefix, account: identity };
  if (!present) {
    const hint = `如需让 MCP 识别账号权益，请在 Studio「${KEY_SETTINGS}」生成密钥并填入客户端配置`;
    return { authorizationRequired: false, keyConfigured: false, hint };
  }
  return {
    authorizationRequired: true,
    keyConfigured: true,
    code,
    keyPrefix,
    message,
    localToolsAvailable: true,
    nextAction: `Studio ${KEY_SETTINGS} → 重新生成并复制`,
  };
}
