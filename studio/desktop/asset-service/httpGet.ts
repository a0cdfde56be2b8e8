/** Downloads without `fetch`, which takes much more processor time for many small files. */
import { get as getPlain, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import { get as getSecure } from 'node:https';
import { pipeline, type Readable } from 'node:stream';
import { createUnzip } from 'node:zlib';

const MAX_REDIRECTS = 20;

/** Sends a request and follows no redirect. The caller must read the answer to its end, or destroy it. */
export function httpGet(address: string, signal: AbortSignal, headers?: OutgoingHttpHeaders): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const get = /^https:/i.test(address) ? getSecure : getPlain;
    get(address, { headers, signal }, resolve).on('error', (cause) => reject(connectionFailed(cause)));
  });
}

export async function getFollowing(
  address: string,
  signal: AbortSignal,
  left = MAX_REDIRECTS,
): Promise<IncomingMessage> {
  const answer = await httpGet(address, signal);
  const next = left > 0 && redirectOf(answer, address);
  if (!next) return answer;
  answer.destroy();
  return getFollowing(next, signal, left - 1);
}

export const redirectOf = ({ statusCode = 0, headers: { location } }: IncomingMessage, asked: string): string | null =>
  location && statusCode >= 300 && statusCode < 400 ? new URL(location, asked).href : null;

/** Reads a body and decompresses it, since a storage may send compressed files without being asked. */
export async function* piecesOf(answer: IncomingMessage): AsyncGenerator<Buffer> {
  const isCompressed = /^(gzip|deflate)$/i.test(answer.headers['content-encoding'] ?? '');
  // Errors are ignored here, since `yield*` below throws them.
  const body: Readable = isCompressed ? pipeline(answer, createUnzip(), () => {}) : answer;
  try {
    yield* body;
  } catch (cause) {
    throw connectionFailed(cause);
  }
}

export const connectionFailed = (cause?: unknown): Error => new Error('无法连接素材服务，请检查网络', { cause });
