// The object storage. Its addresses look like the real one's, https and signed; a studio that runs from its sources leads
// them to "/dev/storage/" of this backend (studio/desktop/backend/objectStorage.ts).
import { createHmac, randomBytes } from 'node:crypto';
import { createReadStream, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';

export const STORAGE_PATH = '/dev/storage/';
const ORIGIN = `https://dev.oss-local.${process.env.VTS_OSS_DOMAIN ?? 'aliyuncs.com'}`;
const VALID_SECONDS = 12 * 3600;

/** "wrong-digest": other bytes of the same length. "stall": half of the bytes, then nothing. */
export const STORAGE_FAULTS = ['wrong-digest', 'redirect', 'stall', 'expired'] as const;
export type StorageFault = (typeof STORAGE_FAULTS)[number];

/** Bytes, or a file on this machine, which is never read into memory. */
export type StoredObject = Uint8Array | { file: string };

export class DevStorage {
  /** By key, which is the address's path without its first slash. */
  readonly objects = new Map<string, StoredObject>();
  /** "GET key" or "PUT key" of every request, oldest first. */
  readonly requests: string[] = [];
  private readonly faults = new Map<string, StorageFault>();
  private readonly secret = randomBytes(16);

  sign(method: 'GET' | 'PUT', key: string, validSeconds = VALID_SECONDS): string {
    const Expires = String(Math.floor(Date.now() / 1000) + validSeconds);
    const query = { OSSAccessKeyId: 'dev', Expires, Signature: this.signature(method, key, Expires) };
    return `${ORIGIN}/${encodeURI(key)}?${new URLSearchParams(query).toString()}`;
  }

  /** Keys that begin with the prefix misbehave until the fault is taken back with null. */
  setFault(fault: StorageFault | null, keyPrefix = ''): void {
    if (fault) this.faults.set(keyPrefix, fault);
    else this.faults.delete(keyPrefix);
  }

  async respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    const key = decodeURI(pathname.slice(STORAGE_PATH.length));
    const method = request.method === 'PUT' ? 'PUT' : 'GET';
    const fault = [...this.faults].find(([prefix]) => key.startsWith(prefix))?.[1];
    const expires = searchParams.get('Expires') ?? '';
    const isSigned = searchParams.get('Signature') === this.signature(method, key, expires);
    this.requests.push(`${method} ${key}`);
    response.setHeader('access-control-allow-origin', '*');
    if (!isSigned || fault === 'expired' || Number(expires) * 1000 < Date.now()) response.writeHead(403).end();
    else if (fault === 'redirect') response.writeHead(302, { location: '/healthz' }).end();
    else if (method === 'GET') await this.serve(key, request, response, fault);
    else if (fault !== 'stall') {
      const bytes = await buffer(request);
      this.objects.set(key, fault === 'wrong-digest' ? spoil(bytes) : bytes);
      response.end();
    }
  }

  private async serve(key: string, request: IncomingMessage, response: ServerResponse, fault?: StorageFault) {
    const object = this.objects.get(key);
    if (!object) return void response.writeHead(404).end();
    const size = 'file' in object ? statSync(object.file).size : object.length;
    // Films are played from here, and seek.
    const [range, from, to] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? [];
    const [start, end] = [Number(from ?? 0), to ? Math.min(Number(to) + 1, size) : size];
    response.writeHead(range ? 206 : 200, {
      'content-length': end - start,
      'accept-ranges': 'bytes',
      'cache-control': 'no-store',
      ...(range && { 'content-range': `bytes ${start}-${end - 1}/${size}` }),
    });
    const last = fault === 'stall' ? Math.ceil((start + end) / 2) : end;
    const bytes: Readable =
      'file' in object
        ? createReadStream(object.file, { start, end: last - 1 })
        : Readable.from([object.subarray(start, last)]);
    const sent = fault === 'wrong-digest' ? bytes.map(spoil) : bytes;
    // A player that seeks drops its request in the middle.
    await pipeline(sent, response, { end: fault !== 'stall' }).catch(() => response.destroy());
  }

  private signature(method: string, key: string, expires: string): string {
    return createHmac('sha1', this.secret).update([method, expires, key].join('\n')).digest('base64');
  }
}

const spoil = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 1);
