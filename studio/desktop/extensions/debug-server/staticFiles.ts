// Serves the files of the built player to an ordinary browser.
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream';
import { isPathInsideRoot } from '../../project/projectFs.ts';
import { PLAYER_ASSET_MIME_MAP } from '../../schemes.ts';

const utf8 = (type: string) => `${type}; charset=utf-8`;

const MIME: Readonly<Record<string, string>> = {
  ...PLAYER_ASSET_MIME_MAP,
  '.js': utf8('text/javascript'),
  '.mjs': utf8('text/javascript'),
  '.txt': utf8('text/plain'),
  '.ploq': 'application/zip',
};

function send(response: ServerResponse, status: number, type: string, text: string): void {
  response.writeHead(status, { 'Content-Type': utf8(type), 'Content-Length': Buffer.byteLength(text) }).end(text);
}

export const sendJson = (response: ServerResponse, status: number, body: unknown): void =>
  send(response, status, 'application/json', JSON.stringify(body));

/** Null for a range that is malformed or can't be met: the whole file is the answer then. */
function parseRange(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start <= end ? { start, end } : null;
}

const sizeOfFile = (path: string): Promise<number | null> =>
  stat(path).then(
    (state) => (state.isFile() ? state.size : null),
    () => null,
  );

export async function serveStatic(root: string, path: string, request: IncomingMessage, response: ServerResponse) {
  if (request.method !== 'GET') return send(response, 405, 'text/plain', 'Method Not Allowed');
  let file: string;
  try {
    file = join(root, decodeURIComponent(path));
  } catch {
    return sendJson(response, 400, { error: 'bad-path' });
  }
  if (!isPathInsideRoot(root, file)) return sendJson(response, 403, { error: 'forbidden' });
  // A path without an extension is a route of the player, which index.html handles.
  if (!extname(path) && (await sizeOfFile(file)) === null) file = join(root, 'index.html');
  const size = await sizeOfFile(file);
  if (size === null) return send(response, 404, 'text/plain', 'Not Found');

  const range = parseRange(request.headers.range, size);
  response.writeHead(range ? 206 : 200, {
    'Content-Type': MIME[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'Accept-Ranges': 'bytes',
    ...(range
      ? { 'Content-Length': range.end - range.start + 1, 'Content-Range': `bytes ${range.start}-${range.end}/${size}` }
      : { 'Content-Length': size, 'Cache-Control': 'no-cache' }),
  });
  // Errors are ignored, since a browser that seeks in a film aborts its request.
  pipeline(createReadStream(file, range ?? {}), response, () => undefined);
}
