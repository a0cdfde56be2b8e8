/*
 * Runs an HTTP and WebSocket server on the loopback address that answers like the creator backend,
 * with its state in memory. A request goes to the object storage, to a fault switch, or into the
 * call log; from there a fault set for its path answers it, or a route does after the sign-in
 * check. The route modules are merged into one table and share the user, the billing keys and the
 * storage, so a change made through one shows in the others. Task events are numbered and kept, so
 * that a client that reconnects can catch up.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { accountRoutes, DEV_SIGN_IN } from './account.ts';
import { agentModel, type ScriptedReply } from './agentModel.ts';
import { assetServiceRoutes, DEV_ASSET_KEY } from './assetService.ts';
import { billingRoutes, startingBillingKeys } from './billing.ts';
import { connectorKeyRoutes } from './connectorKeys.ts';
import { imageTaskRoutes } from './imageTasks.ts';
import { marketplaceRoutes } from './marketplace.ts';
import { packageRoutes } from './packages.ts';
import { type ApiCall, type Answer, DEV_TOKEN, type Routes, routes as everyRoute, USER } from './routes.ts';
import { shortcutRoutes } from './shortcuts.ts';
import { DevStorage, STORAGE_FAULTS, STORAGE_PATH, type StorageFault } from './storage.ts';
import { DevTemplates, OPEN_TEMPLATE_PATHS } from './templates.ts';
import { videoAnalysisRoutes } from './videoAnalysis.ts';

export { DEV_ASSET_KEY, DEV_SIGN_IN, DEV_TOKEN, STORAGE_FAULTS };

/** How the backend misbehaves when it is told to. */
export type Fault = '401' | '402' | '503' | 'html' | 'silence';
export const FAULTS: readonly Fault[] = ['401', '402', '503', 'html', 'silence'];

export interface DevBackend {
  url: string;
  /** Every call that came in, oldest first. */
  calls: ApiCall[];
  storage: DevStorage;
  templates: DevTemplates;
  /** Paths that begin with the prefix misbehave until the fault is taken back with null. */
  setFault(fault: Fault | null, pathPrefix?: string): void;
  /** Answers a path in place of, or beside, the standing ones. */
  answer(route: `${'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'} /${string}`, answer: Routes[string]): void;
  /** What the agent's model says next, hosted or local. */
  scriptAgent(replies: ScriptedReply[]): void;
  /** Images that were sent before have to be sent again. */
  forgetImages(): void;
  pushTaskEvent(event: { topic: string; type: string; payload: unknown }): void;
  close(): Promise<void>;
}

/** A stand-in of the creator backend on this machine: for development and for tests. */
export async function startDevBackend({ port = 0 } = {}): Promise<DevBackend> {
  const calls: ApiCall[] = [];
  // Faults by path prefix. Setting one prefix again replaces its fault.
  const faults = new Map<string, Fault>();
  const storage = new DevStorage();
  const templates = new DevTemplates(storage);
  // A copy, because the routes change the user; two backends in one process would otherwise share
  // credits and nickname.
  const user = { ...USER };
  const billingKeys = startingBillingKeys();
  const model = agentModel(user);
  // Later spreads win where two modules name the same route. pushTaskEvent is handed over before
  // sockets and events below exist, so a module may call it only while answering, not while
  // building its routes.
  const routes: Routes = {
    ...everyRoute,
    ...accountRoutes(user),
    ...billingRoutes(user, billingKeys),
    ...packageRoutes(billingKeys),
    ...assetServiceRoutes(storage),
    ...model.routes,
    ...templates.routes,
    ...connectorKeyRoutes(),
    ...shortcutRoutes(user),
    ...marketplaceRoutes(storage),
    ...videoAnalysisRoutes,
    ...imageTaskRoutes(pushTaskEvent),
  };
  const sockets = new WebSocketServer({ noServer: true });
  const events: { seq: number; topic: string; type: string; payload: unknown }[] = [];

  function pushTaskEvent(event: Parameters<DevBackend['pushTaskEvent']>[0]): void {
    // Numbers start at 1 and have no gaps, since events are only ever appended. The replay for
    // reconnecting clients relies on this.
    const numbered = { seq: events.length + 1, ...event };
    events.push(numbered);
    for (const client of sockets.clients) client.send(JSON.stringify(numbered));
  }

  const setFault: DevBackend['setFault'] = (fault, pathPrefix = '/api/') => {
    if (fault) faults.set(pathPrefix, fault);
    else faults.delete(pathPrefix);
  };
  const server = createServer((request, response) => {
    // Whatever a route or the JSON parser throws ends here as a 500 with the error's text. Once a
    // stream has begun the status is already out, so the text is only appended.
    void respond(request, response).catch((error: unknown) => {
      if (!response.headersSent) response.writeHead(500);
      response.end(String(error));
    });
  });

  async function respond(request: IncomingMessage, response: ServerResponse) {
    // The storage has to come before readCall: it reads the upload from the request itself, and a
    // body can be consumed only once.
    if (request.url?.startsWith(STORAGE_PATH)) return storage.respond(request, response);
    const call = await readCall(request);
    if (call.method === 'POST' && call.path === '/dev/storage-fault') {
      const { fault, key } = call.json as { fault: StorageFault | null; key?: string };
      storage.setFault(fault, key);
      return send(response, { body: { success: true } });
    }
    if (call.method === 'POST' && call.path === '/dev/fault') {
      const { fault, path } = call.json as { fault: Fault | null; path?: string };
      setFault(fault, path);
      return send(response, { body: { success: true } });
    }
    // Storage traffic and the two fault switches have returned by now and stay out of the log.
    // Calls that meet a fault, a missing route or a missing sign-in are still in it.
    calls.push(call);
    // Among several matching prefixes the one that was set first decides, not the longest.
    const fault = [...faults].find(([prefix]) => call.path.startsWith(prefix))?.[1];
    if (fault) return misbehave(response, fault);
    const route = routes[`${call.method} ${call.path}`] ?? byPrefix(routes, call);
    if (!route) return send(response, failed(404, 'NOT_FOUND', '没有这个接口'));
    const isOpen = OPEN_PATHS.some((path) => call.path.startsWith(path));
    if (!isOpen && !isSignedIn(request)) return send(response, failed(401, 'UNAUTHORIZED', '未登录'));
    return send(response, await route(call));
  }

  // WebSocket upgrades bypass respond, so path and token are checked here, and the refusal is
  // written by hand because there is no response object.
  server.on('upgrade', (request, socket, head) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    if (pathname !== '/api/task-events' || !isSignedIn(request)) {
      socket.end('HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, socket, head, (client: WebSocket) => {
      // A missing sinceSeq becomes 0 and brings every event. With sinceSeq=3 and five events, the
      // client gets 4 and 5, then whatever is pushed later.
      const since = Number(searchParams.get('sinceSeq'));
      for (const event of events) if (event.seq > since) client.send(JSON.stringify(event));
    });
  });

  // A port that is already taken rejects the start instead of raising an unhandled error event.
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    calls,
    storage,
    templates,
    setFault,
    // Writes into the live table, so the answer holds from the next call on and replaces a
    // standing route of the same name.
    answer: (route, answer) => void (routes[route] = answer),
    scriptAgent: model.script,
    forgetImages: model.forgetImages,
    pushTaskEvent,
    close: () =>
      new Promise((resolve) => {
        // Upgraded sockets no longer belong to the HTTP server's own connections, so
        // closeAllConnections misses them, and close would wait for them.
        for (const client of sockets.clients) client.terminate();
        server.close(() => resolve());
        // Ends calls that are still open, such as those left hanging by the "silence" fault;
        // otherwise close would not resolve.
        server.closeAllConnections();
      }),
  };
}

/** What a signed-out page or a page process that is gone may call. */
const OPEN_PATHS = [
  '/healthz',
  '/dev/',
  '/v1/',
  '/api/auth/oidc/',
  '/api/auth/captcha',
  '/api/auth/login',
  '/api/auth/otp/',
  '/api/auth/wechat/auth-url',
  '/api/auth/wechat/exchange',
  '/api/app/update/',
  '/api/connector/keys/resolve',
  '/api/connector/keys/session',
  '/api/player/',
  '/api/telemetry/',
  ...OPEN_TEMPLATE_PATHS,
];

const isSignedIn = (request: IncomingMessage) => request.headers.authorization === `Bearer ${DEV_TOKEN}`;

const failed = (status: number, code: string, message: string): Answer => ({
  status,
  body: { success: false, code, message },
});

/** A route that ends in "/*" answers everything below it; the longest wins. */
function byPrefix(routes: Routes, call: ApiCall): Routes[string] | undefined {
  const [longest] = Object.keys(routes)
    .filter((route) => route.endsWith('/*') && `${call.method} ${call.path}`.startsWith(route.slice(0, -1)))
    .toSorted((a, b) => b.length - a.length);
  return longest === undefined ? undefined : routes[longest];
}

async function readCall(request: IncomingMessage): Promise<ApiCall> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  const body = Buffer.concat(chunks);
  const { pathname, search, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
  // Without a body or a JSON content type json stays undefined, and routes that need the raw bytes
  // take body.
  const isJson = body.length > 0 && request.headers['content-type']?.includes('json');
  const json: unknown = isJson ? JSON.parse(body.toString('utf8')) : undefined;
  // For a repeated name the last value wins here; search still has them all.
  const query = Object.fromEntries(searchParams);
  return { method: request.method ?? 'GET', path: pathname, query, search, headers: request.headers, body, json };
}

function misbehave(response: ServerResponse, fault: Fault): void {
  // The response is neither written nor ended, so the caller waits until its own timeout or until
  // the backend closes.
  if (fault === 'silence') return;
  if (fault === 'html') {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<!doctype html><title>Gateway</title>');
    return;
  }
  const answers = {
    '401': failed(401, 'SESSION_REPLACED', '账号已在其他设备登录'),
    '402': {
      status: 402,
      body: { success: false, code: 'INSUFFICIENT_CREDITS', message: '积分不足', requiredCredits: 5 },
    },
    '503': failed(503, 'UNAVAILABLE', '服务暂不可用'),
  };
  void send(response, answers[fault]);
}

/**
 * A stream goes out as server-sent events: { a: 1 } becomes the line "data: {"a":1}" and a blank
 * line. Bytes skip that framing, so a route can send broken or split events on purpose. The
 * answer's own headers come last and override the default type.
 */
async function send(response: ServerResponse, { status = 200, headers, body, stream }: Answer): Promise<void> {
  if (stream) {
    response.writeHead(status, { 'content-type': 'text/event-stream', ...headers });
    for await (const data of stream)
      response.write(
        data instanceof Uint8Array ? data : `data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`,
      );
    response.end();
    return;
  }
  const isRaw = body instanceof Uint8Array || typeof body === 'string';
  response.writeHead(status, { ...(isRaw ? {} : { 'content-type': 'application/json' }), ...headers });
  // An answer without a body, such as a 204, stringifies to undefined, and end then sends nothing.
  response.end(isRaw ? body : JSON.stringify(body));
}
