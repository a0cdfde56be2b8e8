// Downloads hosts and bases from the object storage, for a studio that was installed without them.
import { stat } from 'node:fs/promises';
import { getOssBaseUrl } from '../backend/reachability.ts';
import { downloadWithProgress } from '../backend/updates/download.ts';
import { computeFileSha256 } from './mediaFiles.ts';

export interface BaseProgress {
  phase: 'manifest' | 'download' | 'verify' | 'extract';
  percent: number;
  detail?: string;
}

export interface BaseRequest {
  onProgress: (progress: BaseProgress) => void;
  signal: AbortSignal;
  /** The object storage's address. */
  storage?: string;
}

export const storageAddress = ({ storage = getOssBaseUrl() }: BaseRequest, path: string): string =>
  `${storage}/${path}`;

export function fetchManifest(request: BaseRequest, path: string, timeoutMs: number): Promise<Response> {
  // Uses a timer, since `AbortSignal.any` lets an `AbortSignal.timeout` be garbage-collected, and then it never fires.
  const late = new AbortController();
  setTimeout(() => late.abort(new Error('存储服务响应超时，请稍后重试')), timeoutMs).unref();
  return fetch(`${storageAddress(request, path)}?_t=${Date.now()}`, {
    headers: { 'Cache-Control': 'no-cache', Accept: 'application/json' },
    signal: AbortSignal.any([request.signal, late.signal]),
  });
}

export async function manifestItems<Item>(answer: Response): Promise<Partial<Item>[]> {
  const { items } = ((await answer.json()) ?? {}) as { items?: unknown };
  return Array.isArray(items) ? (items.filter(Boolean) as Partial<Item>[]) : [];
}

interface BaseFile {
  path: string;
  size?: number;
  sha256?: string;
  /** The base's name in messages. */
  name: string;
  /** Percent of the whole progress that the download takes, and the percentage that is shown during the check. */
  percents: { download: number; verify: number };
  sizeText: string;
}

/** Downloads a file and checks it against the manifest, since packages ship its code. */
export async function downloadBase(request: BaseRequest, base: BaseFile, file: string): Promise<void> {
  const { onProgress, signal } = request;
  const { name, size, sha256, percents } = base;
  const report = (percent: number) =>
    onProgress({
      phase: 'download',
      percent: Math.round(5 + (percent * percents.download) / 100),
      detail: `正在下载${name.replace(/^\w/, ' $&')} ${base.sizeText} MB（${percent}%）`,
    });
  report(0);
  const address = await downloadWithProgress(storageAddress(request, base.path), file, report, signal);
  onProgress({ phase: 'verify', percent: percents.verify, detail: '正在校验基座完整性' });
  const refuse = (reason: string) =>
    new Error(`${name}校验失败（${reason}），已丢弃下载文件。请重试；若持续失败请联系管理员。`);
  if (sha256 && (await computeFileSha256(file)) !== sha256.toLowerCase()) throw refuse('SHA-256 不匹配');
  if (size && (await stat(file)).size !== size) throw refuse('文件大小不符');
  // Without a checksum, only HTTPS protects the file from being replaced on its way.
  if (!sha256 && !address.startsWith('https:')) throw refuse('清单缺少 SHA-256');
}
