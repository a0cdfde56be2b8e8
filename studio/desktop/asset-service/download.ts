/**
 * Downloads assets of cloud libraries into a project. A file grows in the project's system folder and moves into place
 * only when it is complete, so that a killed studio leaves no half file among the author's media.
 */
import { createHash } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { basename, join, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { createQueues } from '../bridge/queue.ts';
import type { CloudDownloadProgress, CloudDownloadRequest, CloudDownloadResult } from '../bridge/records.ts';
import { type CloudDownload, relPathUnder } from '../project/downloadIndex.ts';
import { isPathInsideRoot, staysInProject } from '../project/projectFs.ts';
import { SYSTEM_DIR } from '../project/projectMeta.ts';
import { dropRemains, dropUnfinished, unfinishedIn } from '../project/wholeFiles.ts';
import type { WriteGuard } from '../project/writeGuard.ts';
import { extFromContentType, sanitizeBaseName, sanitizeExt } from './fileNames.ts';
import { getFollowing, httpGet, piecesOf, redirectOf } from './httpGet.ts';
import type { AssetServiceKeys } from './keys.ts';
import { findEarlierDownload, placeDownload, type Wanted } from './placing.ts';
import { InFlight, isServicePath, newRequestId, REQUEST_TIMEOUT_MS, timedOut } from './requests.ts';
import type { Turns } from './turns.ts';

const DOWNLOAD_TIMEOUT_MS = 30 * 60_000;
const CHECK_HOLDS_MS = 1000;
const REPORT_EVERY_MS = 100;
const WRITE_BYTES = 512 * 1024;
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
  /** Queues the downloads of one asset, so that a second request finds the file of the first. */
  readonly #oneAtATime = createQueues();
  readonly #sweptRoots = new Set<string>();
  /** When folders were last checked. */
  readonly #checkedAt = new Map<string, number>();

  constructor(
    private readonly keys: AssetServiceKeys,
    private readonly guard: Pick<WriteGuard, 'assertWritableProjectPath'>,
    private readonly leadToStorage: (address: string) => string,
  ) {}

  async downloadCloudAsset(
    request: Partial<CloudDownloadRequest>,
    turns: Turns,
    send: (progress: CloudDownloadProgress) => void,
  ): Promise<CloudDownloadResult> {
    const { keyId = '', path, projectRoot, destDirRelative, baseName = '', ext = '', ossKey, atOnce } = request;
    if (!isServicePath(path)) throw new Error('下载路径不合法');
    if (!projectRoot || !destDirRelative || destDirRelative.includes('..')) throw new Error('落盘目录不合法');
    const root = resolve(projectRoot);
    const destination = resolve(root, destDirRelative);
    if (!isPathInsideRoot(root, destination)) throw new Error('落盘目录超出工程范围');

    const requestId = request.requestId || newRequestId('dl');
    const report = throttled((progress) => send({ requestId, ...progress }));
    const asset = ossKey || `path:${path}`;
    const services = await this.keys.listCanvasAssetKeys();
    const service = services.find(({ id }) => id === keyId)?.baseUrl;
    const wanted = {
      root,
      // Two services may give the same ids to their assets.
      indexKey: `v4:${service} ${asset}`,
      // Older index entries don't name the service, since there was only one.
      formerKey: service === services[0]?.baseUrl ? `v3:${asset}` : undefined,
      folder: relPathUnder(root, destination),
      baseName,
      ext: sanitizeExt(ext, path),
    };
    try {
      // The time limit starts with the download's turn, in `#fetch`.
      return await this.#inFlight.run(requestId, null, (control) =>
        turns.take(atOnce || Infinity, control.signal, () =>
          this.#oneAtATime(`${root}\n${wanted.indexKey}`, () =>
            this.#obtain({ ...wanted, keyId, path, control, report }),
          ),
        ),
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

  /** Throws if the folder may not be written. This is slow, so downloads into one folder share a check for a second. */
  async #assertWritable(root: string, destination: string): Promise<void> {
    const place = `${root}\n${destination}`;
    if (performance.now() - (this.#checkedAt.get(place) ?? -Infinity) < CHECK_HOLDS_MS) return;
    await this.guard.assertWritableProjectPath(destination, '下载素材');
    if (!(await staysInProject(root, destination))) throw new Error('落盘目录超出工程范围');
    this.#checkedAt.set(place, performance.now());
  }

  async #fetch(transfer: Transfer): Promise<CloudDownload> {
    const { root, folder, baseName, control, report } = transfer;
    const timeOut = () => control.abort(timedOut());
    const limit = setTimeout(timeOut, DOWNLOAD_TIMEOUT_MS);
    const silence = setTimeout(timeOut, REQUEST_TIMEOUT_MS);
    let unfinished: string | undefined;
    let response: IncomingMessage | undefined;
    try {
      response = await getFollowing(this.leadToStorage(await this.#askSignedAddress(transfer)), control.signal);
      const { statusCode = 0, headers } = response;
      if (statusCode >= 300) throw new Error(`下载失败（${statusCode}）`);
      const totalBytes = Number(headers['content-length']) || 0;
      const ext = transfer.ext || extFromContentType(headers['content-type']);
      const fileName = sanitizeBaseName(baseName) + ext;
      unfinished = await this.#prepareFolders(root, folder);
      report(progressOf('resolving', fileName));
      const content = await writeHashed(piecesOf(response), unfinished, (completedBytes) => {
        silence.refresh();
        report(progressOf('downloading', fileName, completedBytes, totalBytes));
      });
      return await placeDownload({ ...transfer, ext }, unfinished, content);
    } finally {
      clearTimeout(limit);
      clearTimeout(silence);
      response?.destroy();
      if (unfinished && existsSync(unfinished)) await dropUnfinished(unfinished);
    }
  }

  /** Asks the service for the file's address. Its redirect isn't followed, so that only the service gets the key. */
  async #askSignedAddress({ keyId, path, control: { signal } }: Transfer): Promise<string> {
    const { baseUrl, secret } = await this.keys.resolveCanvasAssetKeyAuth(keyId);
    const response = await httpGet(baseUrl + path, signal, { authorization: `Bearer ${secret}` });
    const bodyText = await text(response).catch(() => '');
    const address = redirectOf(response, baseUrl + path);
    if (!address) throw new Error(errorOf(bodyText) || `取下载地址失败（${response.statusCode}）`);
    return address;
  }

  /** Creates the folders, and returns a path for the unfinished file. */
  async #prepareFolders(root: string, folder: string): Promise<string> {
    // A queue that goes on after its project was removed must not bring the folder back.
    if (!existsSync(root)) throw new Error(`作品文件夹不存在或无法访问: ${root}`);
    const unfinished = join(root, UNFINISHED_FOLDER);
    if (!this.#sweptRoots.has(root)) {
      await this.guard.assertWritableProjectPath(unfinished, '下载素材');
      this.#sweptRoots.add(root);
      await dropRemains(unfinished);
    }
    for (const needed of [unfinished, join(root, folder)]) mkdirSync(needed, { recursive: true });
    return unfinishedIn(unfinished);
  }
}

/** Sends at most ten reports a second, but the last one at once. */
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

/** Writes and hashes a file. Its last part is written synchronously: waiting for a file thread would take longer. */
async function writeHashed(body: AsyncIterable<Buffer>, path: string, onPiece: (size: number) => void) {
  const hash = createHash('sha256');
  let unwritten: Buffer[] = [];
  let [size, written] = [0, 0];
  for await (const piece of body) {
    hash.update(piece);
    unwritten.push(piece);
    onPiece((size += piece.length));
    if (size - written < WRITE_BYTES) continue;
    await appendFile(path, Buffer.concat(unwritten));
    [unwritten, written] = [[], size];
  }
  appendFileSync(path, Buffer.concat(unwritten));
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
