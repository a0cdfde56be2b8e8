// Fetches manifests from the backend and media from the storage. Media are hashed while they stream to the disk.
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { StorageFetch } from '../backend/objectStorage.ts';
import { type TemplateManifest, type TemplateManifestAsset, validateTemplateManifest } from './manifest.ts';
import { TEMPLATE_ASSET_CONCURRENCY, TEMPLATE_MANIFEST_LIMIT } from './rules.ts';

export const CANCELLED = '模板下载已取消或超时';
/** A connection without data for so long is given up, even if the operation has time left. */
export const STALL_MS = 60_000;
const FAILURES = {
  manifest: {
    unreachable: '获取模版清单失败（网络请求失败）',
    refused: (status: number) => `获取模版清单失败（HTTP ${status}）`,
  },
  asset: {
    unreachable: '下载模版素材失败（网络请求失败）',
    refused: (status: number) => `下载模版素材失败（HTTP ${status}）`,
  },
};

export type RemoteAsset = Omit<TemplateManifestAsset, 'contentType'>;

type OnBytes = (count: number) => void;

export class TemplateSource {
  constructor(
    private readonly fetch: StorageFetch,
    private readonly getBackendBaseUrl: () => string,
    private readonly totalLimit: number,
    private readonly onAddresses: (addresses: string[]) => Promise<void>,
  ) {}

  /** Fetches a manifest, with a ticket if the template waits for review. The author's sign-in is never sent. */
  async fetchManifest(id: string, ticket: string | undefined, cancel: AbortSignal): Promise<TemplateManifest> {
    const base = this.getBackendBaseUrl().replace(/\/+$/, '');
    const url = `${base}/api/${ticket ? 'template-review-download' : 'templates'}/${encodeURIComponent(id)}/manifest`;
    const headers = ticket ? { Authorization: `Bearer ${ticket}` } : {};
    const body = await untilStalled(cancel, async (signal, onData) =>
      readManifest(await this.request(url, signal, 'manifest', headers), signal, onData),
    );
    const manifest = validateTemplateManifest(body, id, this.totalLimit);
    await this.onAddresses(Object.values(manifest.assets).map(({ downloadUrl }) => downloadUrl));
    return manifest;
  }

  /** Downloads a file to `target`, which must not exist yet. */
  downloadAsset(asset: RemoteAsset, target: string, cancel: AbortSignal, onBytes: OnBytes) {
    return untilStalled(cancel, (signal, onData) =>
      this.streamAsset(asset, target, signal, (count) => {
        onData();
        onBytes(count);
      }),
    );
  }

  private async streamAsset(
    { downloadUrl, size, sha256 }: RemoteAsset,
    target: string,
    cancel: AbortSignal,
    onBytes: OnBytes,
  ): Promise<void> {
    const { body, headers } = await this.request(downloadUrl, cancel, 'asset');
    const length = headers.get('content-length') ?? String(size);
    if (!body || !/^\d+$/.test(length) || Number(length) !== size) {
      await body?.cancel();
      throw new Error('模板素材响应大小不符');
    }
    const hash = createHash('sha256');
    let received = 0;
    try {
      const file = await open(target, 'wx');
      try {
        for await (const chunk of chunksOf(body, cancel)) {
          received += chunk.length;
          if (received > size) throw new RangeError('More bytes than the manifest says');
          hash.update(chunk);
          await file.appendFile(chunk);
          onBytes(chunk.length);
        }
      } finally {
        await file.close();
      }
    } catch (cause) {
      await Promise.allSettled([body.cancel()]);
      throw new Error(cancel.aborted ? CANCELLED : '模板素材流式下载失败或大小超限', { cause });
    }
    if (received !== size || hash.digest('hex') !== sha256) throw new Error('模板素材 SHA-256 或精确大小校验失败');
  }

  private async request(url: string, cancel: AbortSignal, stage: keyof typeof FAILURES, headers = {}) {
    const response = await this.fetch(url, { signal: cancel, headers, redirect: 'error' }).catch((cause: unknown) => {
      throw new Error(cancel.aborted ? CANCELLED : FAILURES[stage].unreachable, { cause });
    });
    if (response.status === 200 && !response.redirected) return response;
    await response.body?.cancel();
    throw new Error(FAILURES[stage].refused(response.status));
  }
}

/** Returns a body's chunks. The signal is passed again, since `fetch` may lose it to a garbage collection and hang. */
const chunksOf = (body: unknown, signal: AbortSignal): AsyncIterable<Uint8Array> =>
  Readable.fromWeb(body as ReadableStream, { signal });

/** Runs `work` with a signal that also fires when it has reported no data for too long. */
async function untilStalled<T>(cancel: AbortSignal, work: (signal: AbortSignal, onData: () => void) => Promise<T>) {
  const stall = new AbortController();
  const timer = setTimeout(() => stall.abort(), STALL_MS);
  try {
    return await work(AbortSignal.any([cancel, stall.signal]), () => timer.refresh());
  } finally {
    clearTimeout(timer);
  }
}

async function readManifest({ body }: Response, cancel: AbortSignal, onData: () => void): Promise<unknown> {
  if (!body) throw new Error('模板 manifest 响应为空');
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of chunksOf(body, cancel)) {
      cancel.throwIfAborted();
      onData();
      size += chunk.length;
      if (size > TEMPLATE_MANIFEST_LIMIT) break;
      chunks.push(chunk);
    }
  } catch (cause) {
    throw new Error('模板 manifest 读取失败或超时', { cause });
  }
  if (size > TEMPLATE_MANIFEST_LIMIT) throw new Error('模板 manifest 响应大小超限');
  try {
    return JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } catch {
    // Without the cause: the parser's message would quote the answer.
    throw new Error('模板 manifest 不是合法 JSON');
  }
}

/** Runs `work` for a few items at once. The first failure cancels the others, and is thrown when all have ended. */
export async function runConcurrent<Item>(
  items: Iterable<Item>,
  cancel: AbortController,
  work: (item: Item) => Promise<void>,
): Promise<void> {
  const waiting = [...items].values();
  const failures: unknown[] = [];
  const worker = async () => {
    try {
      for (const item of waiting) {
        cancel.signal.throwIfAborted();
        await work(item);
      }
    } catch (error) {
      failures.push(error);
      cancel.abort();
    }
  };
  await Promise.all(Array.from({ length: TEMPLATE_ASSET_CONCURRENCY }, worker));
  if (failures.length > 0) throw failures[0];
  cancel.signal.throwIfAborted();
}
