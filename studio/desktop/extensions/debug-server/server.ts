// The loopback server of the debug bench. Any program on this computer gets the player page, but the open work and the
// log need the token.
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { DebugServerInfo, PublishedStory } from '../../bridge/extensions.ts';
import { errorCode } from '../../project/strictWrite.ts';
import { sendJson, serveStatic } from './staticFiles.ts';

const DEFAULT_PORT = 5188;
/**
 * The last port that is tried. A higher starting port gets a single attempt.
 */
const MAX_PORT = 5299;
const RECENT_LIMIT = 200;
const LOG_BODY_LIMIT = 256 * 1024;
const HEARTBEAT_MS = 25_000;

export interface DebugServerOptions {
  /** The folder of the built player. */
  distDir: string;
  /**
   * Called anew for every request of the story. Null becomes a 503.
   */
  getStory: () => Promise<PublishedStory | null>;
  /** The port that is tried first. */
  port?: number;
}

export interface DebugServer extends DebugServerInfo {
  emitStory(revision: string): void;
  stop(): Promise<void>;
}

interface LogEntry {
  ts: number;
  level: string;
  source: string;
  message: string;
  detail?: unknown;
}

/**
 * `JSON.stringify` escapes line breaks, so the data stays on one line, as the event format needs.
 * The empty line ends the event.
 */
const eventText = (name: string, data: unknown) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`;

export async function startExtDebugServer(options: DebugServerOptions): Promise<DebugServer> {
  const token = randomBytes(16).toString('hex');
  const streams = new Set<ServerResponse>();
  let recent: LogEntry[] = [];
  const tellAll = (text: string) => streams.forEach((stream) => stream.write(text));

  // The key joins method and path, so a known path with another method gets a 404. The token has
  // been checked before a route runs.
  const routes: Record<string, (response: ServerResponse, request: IncomingMessage) => unknown> = {
    async 'GET /api/story'(response) {
      const story = await options.getStory();
      sendJson(response, story ? 200 : 503, story ?? { error: 'no-story' });
    },
    'GET /api/events'(response) {
      response.writeHead(200, {
        'Content-Type': 'text/event-stream; charset=utf-8',
        'Cache-Control': 'no-cache, no-transform',
        Connection: 'keep-alive',
        'X-Accel-Buffering': 'no',
      });
      // Written before the response joins `streams`, so it is the first event. It also sends the
      // headers at once, without waiting for news.
      response.write(eventText('hello', { ts: Date.now() }));
      streams.add(response.on('close', () => streams.delete(response)));
    },
    'GET /api/events/recent': (response) => sendJson(response, 200, recent),
    async 'POST /api/log'(response, request) {
      const entry = parseLogEntry(await readBody(request, LOG_BODY_LIMIT));
      if ('error' in entry) return sendJson(response, 400, entry);
      // With 200 entries stored, the next one pushes out the oldest.
      recent = [...recent, entry].slice(-RECENT_LIMIT);
      tellAll(eventText('log', entry));
      sendJson(response, 200, { ok: true });
    },
  };

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    // Against DNS rebinding: a website whose domain was pointed at 127.0.0.1 sends that domain as host.
    if (!/^(?:127\.0\.0\.1|localhost):\d+$/.test(request.headers.host ?? '')) {
      return sendJson(response, 403, { error: 'forbidden' });
    }
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    // Comes before the token check, so the page's scripts and media load without a token.
    if (!pathname.startsWith('/api/')) return serveStatic(options.distDir, pathname, request, response);
    // The `EventSource` of browsers can't set headers, so the token may come in the query, which
    // takes precedence even when it is empty.
    const given = searchParams.get('token') ?? request.headersDistinct['x-debug-token']?.[0] ?? '';
    // `timingSafeEqual` throws on unequal lengths, so both sides are hashed to 32 bytes first.
    if (!timingSafeEqual(digestOf(given), digestOf(token))) return sendJson(response, 401, { error: 'unauthorized' });
    const route = routes[`${request.method} ${pathname}`];
    return route ? route(response, request) : sendJson(response, 404, { error: 'not-found' });
  };

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      console.error('[ext-debug-server] 请求处理失败:', error);
      // Once the headers are out, the status can't change any more, so the response can only be
      // ended.
      if (response.headersSent) response.end();
      else sendJson(response, 500, { error: 'internal' });
    });
  });
  const port = await listenOnFirstFreePort(server, options.port ?? DEFAULT_PORT);
  // A line that starts with a colon is a comment, which browsers skip; it keeps idle connections
  // in use. `unref` lets the process exit despite the timer.
  const heartbeat = setInterval(() => tellAll(': ping\n\n'), HEARTBEAT_MS).unref();

  return {
    port,
    token,
    url: `http://127.0.0.1:${port}/?token=${token}`,
    emitStory: (revision) => tellAll(eventText('story', { revision })),
    async stop() {
      clearInterval(heartbeat);
      // "close" is emitted only when no connection is left, and event streams don't end by
      // themselves. `closeAllConnections` then closes the remaining ones, such as those kept
      // alive.
      for (const stream of streams) stream.end();
      streams.clear();
      server.close().closeAllConnections();
      await once(server, 'close');
    },
  };
}

const digestOf = (text: string) => createHash('sha256').update(text).digest();

async function listenOnFirstFreePort(server: Server, first: number): Promise<number> {
  // Ends only by returning or throwing. When 5188 is in use, `once` rejects with EADDRINUSE and
  // the same server tries 5189; any other error is thrown at once.
  for (let port = first; ; port++) {
    try {
      await once(server.listen(port, '127.0.0.1').unref(), 'listening');
      // Read back from the server, since for port 0 the system chose the number.
      return (server.address() as AddressInfo).port;
    } catch (error) {
      if (errorCode(error) !== 'EADDRINUSE' || port >= MAX_PORT) throw error;
    }
  }
}

async function readBody(request: IncomingMessage, limit: number): Promise<string> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    // Checked while the pieces arrive, so an oversized body is dropped before it has been
    // collected in full.
    if (size > limit) {
      request.destroy();
      throw new Error('body too large');
    }
    pieces.push(piece);
  }
  // Decoded as a whole, since a character of several bytes may be split between two pieces.
  return Buffer.concat(pieces).toString('utf8');
}

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value) || fallback;

function parseLogEntry(body: string): LogEntry | { error: string } {
  let posted: Partial<Record<keyof LogEntry, unknown>> | null;
  try {
    // An empty body counts as `{}`, so it is answered with `message-required` and not with
    // `invalid-json`.
    posted = JSON.parse(body || '{}') as typeof posted;
  } catch {
    return { error: 'invalid-json' };
  }
  // The body `null` is valid JSON but can't be destructured. Numbers and strings can, and then
  // fail for want of a message.
  const { level, source, message, detail } = posted ?? {};
  if (typeof message !== 'string' || !message) return { error: 'message-required' };
  return { ts: Date.now(), level: textOr(level, 'info'), source: textOr(source, 'debug'), message, detail };
}
