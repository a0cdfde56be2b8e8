// The pages' loopback server. It answers the custom addresses and carries the bridge, but only for this run's own
// pages: requests need a secret header that the browser's interception adds, and sockets need a window's ticket.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream';
import type { WebSocket, WebSocketServer } from 'ws';
import type { SchemeHandler, WebGuard } from './index.ts';
import type { Session } from './pipeClient.ts';

/** Origin of the studio's own pages. Stable, so that page storage survives restarts; no server listens there. */
export const PAGE_ORIGIN = 'http://studio.localhost';
/** The scheme name under which the studio's own pages are answered. */
const PAGE_SCHEME = 'page';
const KEY_HEADER = 'x-runtime-key';
const WEB = ['http://*', 'https://*'].map((urlPattern) => ({ urlPattern }));

export interface InterceptedPage {
  windowId: number;
  /** The page's main frame. */
  frameId: string;
  /** Asked for every document that the page or a frame in it is about to show. */
  mayShow(address: string, frameId: string): boolean;
}

export class Loopback {
  private readonly key = randomBytes(32);
  private readonly handlers = new Map<string, SchemeHandler>();
  private readonly leads = new Map<string, string>();
  /** Whether a window's pages may load an address of the web. */
  mayLoad: WebGuard = async () => true;
  /** The window of each frame that has asked the web for anything. For outside pages, the author isn't asked. */
  readonly askers = new Map<string, number | 'outside'>();
  private readonly tickets = new Map<string, (socket: WebSocket) => void>();
  private readonly server = createServer((request, response) => void this.answer(request, response));
  private sockets: WebSocketServer | undefined;
  private port = 0;

  async listen(): Promise<void> {
    this.server.on('upgrade', (request, socket, head) => {
      const connected = this.tickets.get(request.url ?? '');
      // The page may go before its socket is taken over.
      socket.on('error', () => socket.destroy());
      if (!connected || request.headers.origin !== PAGE_ORIGIN) socket.destroy();
      else void this.socketServer().then((sockets) => sockets.handleUpgrade(request, socket, head, connected));
    });
    this.server.listen(0, '127.0.0.1');
    await once(this.server, 'listening');
    this.port = (this.server.address() as AddressInfo).port;
    setImmediate(() => void this.socketServer());
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
    for (const socket of this.sockets?.clients ?? []) socket.terminate();
  }

  handle(scheme: string, handler: SchemeHandler): void {
    if (this.handlers.has(scheme)) throw new Error(`A handler for '${scheme}:' is already registered`);
    this.handlers.set(scheme, handler);
  }

  lead(prefix: string, target: string): void {
    this.leads.set(prefix, target);
  }

  /** The custom schemes, without the studio's own pages. */
  get schemes(): string[] {
    return [...this.handlers.keys()].filter((name) => name !== PAGE_SCHEME);
  }

  /** Forbids frames to use WebSockets and WebRTC, which can't be held back until the author allows their host. */
  private get framePolicy(): string {
    return `connect-src http: https: data: blob: ${this.schemes.map((name) => `${name}:`).join(' ')}; webrtc 'block'`;
  }

  /** The address that connects one window's page. It acts as a credential: the page's own scripts can't read it. */
  ticket(connected: (socket: WebSocket) => void): string {
    const path = `/${randomBytes(32).toString('hex')}`;
    this.tickets.set(path, connected);
    return `ws://127.0.0.1:${this.port}${path}`;
  }

  revoke(address: string): void {
    this.tickets.delete(new URL(address).pathname);
  }

  isOurs(address: string): boolean {
    return this.pathOf(address) !== null;
  }

  /**
   * Redirects a page's requests for our addresses to this server; the page sees neither port nor key. Never do this for
   * the browser as a whole: pages that are not ours would then be answered as well.
   */
  async intercept(session: Session, page: InterceptedPage): Promise<void> {
    session.on('Fetch.requestPaused', ({ requestId, request, frameId, resourceType }) => {
      if (resourceType === 'Document' && !page.mayShow(request.url, frameId)) {
        session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      const path = this.pathOf(request.url);
      if (path === null) {
        this.askers.set(frameId, page.windowId);
        const lead = [...this.leads].find(([prefix]) => request.url.startsWith(prefix));
        session.tell('Fetch.continueRequest', { requestId, url: lead && request.url.replace(...lead) });
        return;
      }
      const headers = Object.entries(request.headers).map(([name, value]) => ({ name, value }));
      headers.push({ name: KEY_HEADER, value: this.key.toString('hex') });
      const asker = `${page.windowId}/${frameId === page.frameId ? 'page' : 'frame'}`;
      const url = `http://127.0.0.1:${this.port}/${asker}${path}`;
      session.tell('Fetch.continueRequest', { requestId, url, headers });
    });
    const ours = this.schemes.map((scheme) => `${scheme}://*`);
    await session.send('Fetch.enable', {
      patterns: [...WEB, ...ours.map((urlPattern) => ({ urlPattern })), { urlPattern: '*', resourceType: 'Document' }],
    });
  }

  /**
   * Holds requests to the web until the author has allowed their host. They wait in the browser's session, since those
   * in a page's session would be sent when the page closes. Requests of unknown frames are refused.
   */
  async guardWeb(browser: Session): Promise<void> {
    browser.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
      const pass = (isAllowed: boolean) => {
        if (isAllowed) browser.tell('Fetch.continueRequest', { requestId });
        else browser.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      };
      const asker = this.askers.get(frameId);
      if (asker === 'outside' || request.url.startsWith(`http://127.0.0.1:${this.port}/`)) pass(true);
      else if (asker === undefined) pass(false);
      else void this.isAllowed(request.url, asker).then(pass);
    });
    await browser.send('Fetch.enable', { patterns: WEB });
  }

  /** Whether a window's pages and frames may ask the web for this address, or have it opened. */
  async isAllowed(address: string, windowId: number): Promise<boolean> {
    if (!/^https?:/i.test(address)) return true;
    return this.mayLoad(address, windowId).catch((error: unknown) => {
      console.warn('[runtime] asking whether a page may load an address failed:', error);
      return false;
    });
  }

  /** Maps "vantoro-local://local/a" and "http://local.vantoro-local.localhost/a" to "/vantoro-local/local/a". */
  private pathOf(address: string): string | null {
    if (address.startsWith(`${PAGE_ORIGIN}/`)) return `/${PAGE_SCHEME}/studio${address.slice(PAGE_ORIGIN.length)}`;
    const custom = address.replace(/^http:\/\/([\w-]+)\.([\w-]+)\.localhost(?=\/|$)/, '$2://$1');
    const [, scheme = '', host = '', rest = ''] = /^([\w-]+):\/\/([\w-]+)(\/.*|$)/.exec(custom) ?? [];
    return scheme !== PAGE_SCHEME && this.handlers.has(scheme) ? `/${scheme}/${host}${rest || '/'}` : null;
  }

  /** Loads the library while the browser starts: earlier it would delay that start, later the first page's requests. */
  private async socketServer(): Promise<WebSocketServer> {
    const ws = await import('ws');
    return (this.sockets ??= new ws.WebSocketServer({ noServer: true, maxPayload: 2 ** 30, perMessageDeflate: false }));
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const given = Buffer.from(String(request.headers[KEY_HEADER] ?? ''), 'hex');
    if (given.length !== this.key.length || !timingSafeEqual(given, this.key)) {
      response.writeHead(403).end();
      return;
    }
    const [, id, asker, scheme = '', rest = ''] = /^\/(\d+)\/(\w+)\/([^/]+)\/(.*)$/.exec(request.url ?? '') ?? [];
    try {
      const address = `${scheme}://${rest}`;
      const headers = request.headers as Record<string, string>;
      const handler = this.handlers.get(scheme);
      const from = { windowId: Number(id), isFrame: asker === 'frame' };
      const answer = (await handler?.({ address, method: request.method ?? 'GET', headers, ...from })) ?? {
        status: 404,
      };
      const policy = scheme !== PAGE_SCHEME && { 'Content-Security-Policy': this.framePolicy };
      // Media must not fill the disk cache.
      response.writeHead(answer.status, { 'Cache-Control': 'no-store', ...policy, ...answer.headers });
      const { body } = answer;
      if (typeof body === 'object' && 'pipe' in body) pipeline(body, response, ignoreLeftStream);
      else response.end(body);
    } catch (error) {
      console.warn('[runtime] answering a page request failed:', error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    }
  }
}

/** Ignores a stream's error, which is usual when a page closes or seeks in a film. */
function ignoreLeftStream(): void {}
