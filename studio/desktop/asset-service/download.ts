/**
 * Brings one asset of a cloud library into a project. It is written in the project's system folder and gets its name only
 * when it is whole, so that a studio which is killed leaves no half file among the author's media.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { StorageFetch } from '../backend/objectStorage.ts';
import { createQueues } from '../bridge/queue.ts';
import type { CloudDownloadProgress, CloudDownloadRequest, CloudDownloadResult } from '../bridge/records.ts';
import { type CloudDownload, relPathUnder } from '../project/downloadIndex.ts';
import { isPathInsideRoot, staysInProject } from '../project/projectFs.ts';
import { SYSTEM_DIR } from '../project/projectMeta.ts';
import type { WriteGuard } from '../project/writeGuard.ts';
import { extFromContentType, sanitizeBaseName, sanitizeExt } from './fileNames.ts';
import type { AssetServiceKeys } from './keys.ts';
import { findEarlierDownload, placeDownload, type Wanted } from './placing.ts';
import { InFlight, isServicePath, newRequestId, REQUEST_TIMEOUT_MS, timedOut } from './requests.ts';

const DOWNLOAD_TIMEOUT_MS = 30 * 60_000;
const CHECK_HOLDS_MS = 1000;
const REPORT_EVERY_MS = 100;
const UNFINISHED_FOLDER = join(SYSTEM_DIR, 'downloading');

type Report = (progress: Omit<CloudDownloadProgress, 'requestId'>) => void;

interface Transfer extends Wanted {
  keyId: string;
  path: string;
  control: AbortController;
  report: Report;
}

export class CloudAssetDownloads {
  readonly #inFlight = new InFlight();
  /** An asset that is asked for twice arrives once: the second download finds the first one's file. */
  readonly #oneAtATime = createQueues();
  readonly #sweptRoots = new Set<string>();
  #lastChecked = { place: '', at: 0 };

  constructor(
    private readonly keys: AssetServiceKeys,
    private readonly guard: Pick<WriteGuard, 'assertWritableProjectPath'>,
    private readonly fetchFile: StorageFetch,
  ) {}

  async downloadCloudAsset(
    request: Partial<CloudDownloadRequest>,
    send: (progress: CloudDownloadProgress) => void,
  ): Promise<CloudDownloadResult> {
    const { keyId = '', path, projectRoot, destDirRelative, baseName = '', ext = '', ossKey } = request;
    if (!isServicePath(path)) throw new Error('下载路径不合法');
    if (!projectRoot || !destDirRelative || destDirRelative.includes('..')) throw new Error('落盘目录不合法');
    const root = resolve(projectRoot);
    const destination = resolve(root, destDirRelative);
    if (!isPathInsideRoot(root, destination)) throw new Error('落盘目录超出工程范围');

    const requestId = request.requestId || newRequestId('dl');
    const report = throttled((progress) => send({ requestId, ...progress }));
    const indexKey = `v3:${ossKey || `path:${path}`}`;
    const wanted = { root, indexKey, folder: relPathUnder(root, destination), baseName, ext: sanitizeExt(ext, path) };
    try {
      return await this.#inFlight.run(requestId, DOWNLOAD_TIMEOUT_MS, (control) =>
        this.#oneAtATime(`${root}\n${indexKey}`, () => this.#obtain({ ...wanted, keyId, path, control, report })),
      );
    } catch (error) {
      const { message } = error as Error;
      report({ ...progressOf(message === '已取消' ? 'cancelled' : 'error', baseName), error: message });
      throw error;
    }
  }

  abortCloudAssetDownload(requestId: string): void {
    this.#inFlight.abort(requestId);
  }

  async #obtain(transfer: Transfer): Promise<CloudDownloadResult> {
    const { root, folder, report } = transfer;
    await this.#assertWritable(root, join(root, folder));
    const earlier = await findEarlierDownload(transfer);
    const { relPath, size } = earlier ?? (await this.#fetch(transfer));
    report({ ...progressOf('done', basename(relPath), size, size), percent: 100 });
    return { relativePath: relPath, absolutePath: join(root, relPath), bytes: size, ...(earlier && { skipped: true }) };
  }

  /** The check takes longer than a small file does, so those that follow each other into one folder share it. */
  async #assertWritable(root: string, destination: string): Promise<void> {
    const place = `${root}\n${destination}`;
    if (this.#lastChecked.place === place && performance.now() - this.#lastChecked.at < CHECK_HOLDS_MS) return;
    await this.guard.assertWritableProjectPath(destination, '下载素材');
    if (!(await staysInProject(root, destination))) throw new Error('落盘目录超出工程范围');
    this.#lastChecked = { place, at: performance.now() };
  }

  async #fetch(transfer: Transfer): Promise<CloudDownload> {
    const { root, folder, baseName, control, report } = transfer;
    const silence = setTimeout(() => control.abort(timedOut()), REQUEST_TIMEOUT_MS);
    let unfinished: string | undefined;
    try {
      const response = await this.fetchFile(await this.#askSignedAddress(transfer), { signal: control.signal });
      if (!response.ok || !response.body) throw new Error(`下载失败（${response.status}）`);
      const totalBytes = Number(response.headers.get('content-length')) || 0;
      const ext = transfer.ext || extFromContentType(response.headers.get('content-type'));
      const fileName = sanitizeBaseName(baseName) + ext;
      unfinished = await this.#prepareFolders(root, folder);
      report(progressOf('resolving', fileName));
      const content = await writeHashed(response.body, unfinished, (completedBytes) => {
        silence.refresh();
        report(progressOf('downloading', fileName, completedBytes, totalBytes));
      });
      return await placeDownload({ ...transfer, ext }, unfinished, content);
    } finally {
      clearTimeout(silence);
      if (unfinished && existsSync(unfinished)) await rm(unfinished, { force: true });
    }
  }

  /** The service redirects to the file. The redirect is not followed: the key is for the service alone. */
  async #askSignedAddress({ keyId, path, control: { signal } }: Transfer): Promise<string> {
    const { baseUrl, secret } = await this.keys.resolveCanvasAssetKeyAuth(keyId);
    const headers = { authorization: `Bearer ${secret}` };
    const response = await fetch(baseUrl + path, { headers, redirect: 'manual', signal });
    const text = await response.text().catch(() => '');
    const location = response.headers.get('location');
    if (location && response.status >= 300 && response.status < 400) return new URL(location, baseUrl + path).href;
    throw new Error(errorOf(text) || `取下载地址失败（${response.status}）`);
  }

  /** Gives the file to write into. What an earlier run left unfinished goes first. */
  async #prepareFolders(root: string, folder: string): Promise<string> {
    // A queue that goes on after its project was removed must not bring the folder back.
    if (!existsSync(root)) throw new Error(`作品文件夹不存在或无法访问: ${root}`);
    const unfinished = join(root, UNFINISHED_FOLDER);
    if (!this.#sweptRoots.has(root)) {
      await this.guard.assertWritableProjectPath(unfinished, '下载素材');
      if (!this.#sweptRoots.has(root)) rmSync(unfinished, { recursive: true, force: true });
      this.#sweptRoots.add(root);
    }
    for (const needed of [unfinished, join(root, folder)]) mkdirSync(needed, { recursive: true });
    return join(unfinished, newRequestId('part'));
  }
}

/** A page draws progress a few times a second, and of a small file only its end. An end goes out at once. */
function throttled(send: Report): Report {
  let timer: NodeJS.Timeout | undefined;
  let latest: Parameters<Report>[0];
  const flush = () => {
    clearTimeout(timer);
    timer = undefined;
    send(latest);
  };
  return (progress) => {
    latest = progress;
    if (progress.phase === 'resolving' || progress.phase === 'downloading')
      timer ??= setTimeout(flush, REPORT_EVERY_MS);
    else flush();
  };
}

async function writeHashed(body: ReadableStream<Uint8Array>, path: string, onPiece: (size: number) => void) {
  const hash = createHash('sha256');
  const file = await open(path, 'wx');
  let size = 0;
  try {
    for await (const piece of body) {
      await file.writeFile(piece);
      hash.update(piece);
      onPiece((size += piece.length));
    }
  } finally {
    await file.close();
  }
  return { size, sha256: hash.digest('hex') };
}

function progressOf(phase: CloudDownloadProgress['phase'], fileName: string, completedBytes = 0, totalBytes = 0) {
  const percent = totalBytes ? Math.min(100, Math.round((completedBytes / totalBytes) * 100)) : 0;
  return { phase, fileName, totalBytes, completedBytes, percent };
}

function errorOf(bodyText: string): string {
  try {
    const { error } = JSON.parse(bodyText) as { error?: unknown };
    return typeof error === 'string' ? error : '';
  } catch {
    return '';
  }
}
