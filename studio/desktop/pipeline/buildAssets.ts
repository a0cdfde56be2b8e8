// Puts the media that a story uses into `build/dist/assets`, named after their content.
import { constants } from 'node:fs';
import { copyFile, link, mkdir, readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { mediaKindOf } from '../bridge/mediaKinds.ts';
import type { BuildAssetsResult, BuildMediaOptions } from '../bridge/records.ts';
import { dropOwn } from '../project/authorFiles.ts';
import type { LogDiskOp } from '../project/diskOpLog.ts';
import { realPath } from '../project/projectFs.ts';
import { moveFileAtomicStrict } from '../project/strictWrite.ts';
import { dropUnfinished, unfinishedIn } from '../project/wholeFiles.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import {
  type BuildManifest,
  type BuiltAsset,
  cleanOrphanAssets,
  cleanupLegacyBuildCache,
  computeOptimizationCacheKey,
  distFolder,
  readBuildManifest,
  writeBuildManifest,
} from './buildCache.ts';
import { type BuildCancelToken, createBuildCancellation, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import { getFfmpegPath } from './ffmpegProgram.ts';
import { cacheFolderOf, digestSource } from './mediaArtifacts.ts';
import { computeFileSha256, getNonEmptyMediaFileSize } from './mediaFiles.ts';
import { type PackagingJobLease } from './packagingJobs.ts';
import { asItIs, type PrepareBuildMedia } from './prepareBuildMedia.ts';
import { isShippableSource } from './shippedFiles.ts';
import { messageOf } from '../unknownValues.ts';

/** Takes the window's packaging job for the export, so that cancelling the job cancels the export too. */
export type AcquirePackagingJob = (windowId: number, jobId: string) => PackagingJobLease;

export interface BuildAssetsNeeds {
  log: LogDiskOp;
  acquirePackagingJob: AcquirePackagingJob;
  prepare: PrepareBuildMedia;
}

/** Matches the error messages of Node and of ffmpeg. */
const DISK_FULL = /no space left on device/i;
const NO_ENDING = '文件名没有扩展名（如 .mp4），请重命名后再导出';
const PLAYLIST = '播放列表（.m3u8）引用的视频分段不会随作品导出，请改用 .mp4 等单个视频文件';

let buildAssetsRunning = false;

export async function exportBuildDistAssets(
  projectRoot: string,
  relativePaths: string[],
  options: BuildMediaOptions,
  from: DesktopWindow | null,
  needs: BuildAssetsNeeds,
): Promise<BuildAssetsResult> {
  if (buildAssetsRunning) throw new Error('已有素材构建正在执行，请等待完成后重试');
  buildAssetsRunning = true;
  try {
    const jobId = options.cancellationId;
    if (jobId && !from) throw new Error('Android packaging cancellation requires sender');
    const job = jobId && from ? needs.acquirePackagingJob(from.id, jobId) : null;
    const cancellation = createBuildCancellation(job?.signal);
    try {
      return await new AssetExport(projectRoot, options, from, cancellation.cancelToken, needs).run(relativePaths);
    } finally {
      cancellation.dispose();
      job?.release();
    }
  } finally {
    buildAssetsRunning = false;
  }
}

class AssetExport {
  readonly #result: BuildAssetsResult = { entries: [], failures: [], hardwareFallbacks: [], cancelled: false };
  #distDir = '';
  #assetsDir = '';
  #previous: BuildManifest = {};
  #manifest: BuildManifest = {};

  constructor(
    private readonly projectRoot: string,
    private readonly options: BuildMediaOptions,
    private readonly from: DesktopWindow | null,
    private readonly cancelToken: BuildCancelToken,
    private readonly needs: BuildAssetsNeeds,
  ) {}

  async run(relativePaths: string[]): Promise<BuildAssetsResult> {
    const result = this.#result;
    if (this.cancelToken.isCancelled) return { ...result, cancelled: true };
    // Throws if the cache folder is a link, so that this is reported once and not for each file.
    await cacheFolderOf(this.projectRoot);
    this.#distDir = await distFolder(this.projectRoot);
    this.#assetsDir = join(this.#distDir, 'assets');
    await mkdir(this.#assetsDir, { recursive: true });
    // Older studios wrote the author's billing key into this file while they made an Android package.
    await dropOwn(this.projectRoot, 'build/dist/app-config.json');
    void cleanupLegacyBuildCache(this.projectRoot, this.needs.log);
    this.#previous = await readBuildManifest(this.#distDir);
    // The author hears of a missing film at once, not when all others are converted.
    for (const relativePath of relativePaths) {
      await this.#assertUsable(relativePath).catch((error: unknown) =>
        result.failures.push({ relativePath, error: messageOf(error) }),
      );
    }
    if (result.failures.length > 0) return result;
    if (relativePaths.some((path) => ['video', 'audio'].includes(mediaKindOf(path)))) getFfmpegPath();

    const details: string[] = [];
    let shown = 0;
    const notifierOf = (index: number) => (detail: string) => {
      details[index] = detail;
      if (index !== shown || !this.from || this.from.isDestroyed || this.cancelToken.isCancelled) return;
      const progress = { current: index + 1, total: relativePaths.length, currentFile: relativePaths[index]! };
      const phase = 'transcoding_and_optimizing';
      this.from.send('project:export-build-dist-progress', { ...progress, phase, detail });
    };
    const films = [...relativePaths.keys()].filter((index) => mediaKindOf(relativePaths[index]!) === 'video');
    for (const [index, relativePath] of relativePaths.entries()) {
      shown = index;
      const notify = notifierOf(index);
      if (details[index]) notify(details[index]);
      try {
        this.#stopWhenCancelled();
        const next = index === 0 || films.includes(index) ? films.find((film) => film > index) : undefined;
        const convertNext = () => {
          // What fails is tried again at its turn, and told of then.
          if (next) this.#convertAhead(relativePaths[next]!, notifierOf(next)).catch(() => (details[next] = ''));
        };
        result.entries.push({ relativePath, ...(await this.#place(relativePath, notify, convertNext)) });
      } catch (error) {
        const message = messageOf(error);
        if (message === TRANSCODE_CANCELLED || this.cancelToken.isCancelled) return { ...result, cancelled: true };
        // On a full disk further conversions would fail too.
        if (DISK_FULL.test(message)) throw new Error('ENOSPC: no space left on device, write', { cause: error });
        result.failures.push({ relativePath, error: message });
      }
    }
    if (this.cancelToken.isCancelled) return { ...result, cancelled: true };
    // Unused files are cleared away only after a success, so that a second try finds all earlier results.
    if (result.failures.length === 0) await this.#finish();
    return result;
  }

  #stopWhenCancelled(): void {
    if (this.cancelToken.isCancelled) throw new Error(TRANSCODE_CANCELLED);
  }

  /** Stops waiting for `work` on a cancel. A conversion goes on, and the next export finds its result. */
  #unlessCancelled<T>(work: Promise<T>): Promise<T> {
    const whenCancelled = new Promise<never>((_, reject) =>
      this.cancelToken.onCancel(() => reject(new Error(TRANSCODE_CANCELLED))),
    );
    return Promise.race([work, whenCancelled]);
  }

  async #assertUsable(relativePath: string): Promise<void> {
    // Without an extension, a player can't tell what kind of file this is.
    if (extname(relativePath) === '') throw new Error(NO_ENDING);
    const source = join(this.projectRoot, relativePath);
    // For a missing file, this throws the system's own error.
    await stat(source);
    if (!(await isShippableSource(this.projectRoot, source))) {
      throw new Error('作品文件夹以外和系统目录中的文件不能导出');
    }
    await getNonEmptyMediaFileSize(source);
    // A playlist whose pieces have web addresses plays in the export too.
    const namesFiles = /\.m3u8$/i.test(relativePath) && /^(?!#|https?:)\S/im.test(await readFile(source, 'utf8'));
    if (namesFiles) throw new Error(PLAYLIST);
  }

  /** Finds out how a file is converted, and whether an earlier build has placed the result. */
  async #plan(relativePath: string) {
    const source = join(this.projectRoot, relativePath);
    const media = await this.needs.prepare(source, relativePath, this.options, this.cancelToken);
    const sourceSha256 = await digestSource(this.projectRoot, source, this.cancelToken);
    const key = computeOptimizationCacheKey(sourceSha256, media.cacheOptions);
    const known = this.#manifest[key] ?? this.#previous[key];
    return { source, media, sourceSha256, key, known: known && (await this.#isIntact(known)) ? known : undefined };
  }

  /**
   * Has the next film converted into the cache, where `#place` finds it. One encoder leaves a part of the processor
   * idle, so two films at a time are quicker.
   */
  async #convertAhead(relativePath: string, notify: (message: string) => void): Promise<void> {
    const { media, known } = await this.#plan(relativePath);
    if (!known && !this.cancelToken.isCancelled) await media.process(this.projectRoot, notify);
  }

  async #place(relativePath: string, notify: (message: string) => void, convertNext: () => void): Promise<BuiltAsset> {
    const { source, media, sourceSha256, key, known } = await this.#plan(relativePath);
    // Equal films share one conversion. Its progress shows only if the present film has begun it.
    convertNext();
    if (known) {
      notify(`[缓存复用] 增量构建保持最新: ${relativePath}`);
      this.#manifest[key] = known;
      return known;
    }
    this.#stopWhenCancelled();
    const temporary = unfinishedIn(this.#assetsDir);
    try {
      const artifact = await this.#unlessCancelled(media.process(this.projectRoot, notify));
      this.#stopWhenCancelled();
      let asset: BuiltAsset;
      if (artifact) {
        await copyFile(artifact.path, temporary, constants.COPYFILE_FICLONE);
        if (artifact.result.usedEncoder.includes('fallback')) {
          this.#result.hardwareFallbacks.push(relativePath);
          notify(`[硬件回退] ${relativePath} 的缓存产物使用 CPU 软件编码 (libx264)`);
        }
        asset = await describe(temporary, media.targetExt, `转码产物为空: ${relativePath}`);
        this.#stopWhenCancelled();
      } else {
        const { size } = await stat(source);
        asset = { resourceId: sourceSha256, fileName: sourceSha256 + media.rawExt, size };
        this.#stopWhenCancelled();
        // A hard link saves the disk a copy of large media. If the source is itself a link, its target is used.
        await link(await realPath(source), temporary).catch(() => copyFile(source, temporary));
      }
      // The old file may be a hard link to the author's own, so it is replaced and never written into.
      await moveFileAtomicStrict(temporary, join(this.#assetsDir, asset.fileName));
      this.#manifest[key] = asset;
      return asset;
    } finally {
      await dropUnfinished(temporary);
    }
  }

  async #isIntact({ fileName, size }: BuiltAsset): Promise<boolean> {
    const state = await stat(join(this.#assetsDir, String(fileName))).catch(() => null);
    return Boolean(state?.isFile()) && state?.size === size && size > 0;
  }

  /**
   * Keeps the conversions of earlier builds, since the author may return to the earlier settings. Originals that are no
   * longer used are deleted: they are quickly placed again.
   */
  async #finish(): Promise<void> {
    for (const [key, asset] of Object.entries(this.#previous)) {
      const isOriginal = key === computeOptimizationCacheKey(asset.resourceId, asItIs(extname(String(asset.fileName))));
      if (!isOriginal && !(key in this.#manifest) && (await this.#isIntact(asset))) this.#manifest[key] = asset;
    }
    await writeBuildManifest(this.#distDir, this.#manifest);
    const names = new Set(Object.values(this.#manifest).map(({ fileName }) => fileName));
    await cleanOrphanAssets(this.projectRoot, names, this.needs.log);
  }
}

async function describe(path: string, ending: string, emptyMessage: string): Promise<BuiltAsset> {
  const state = await stat(path);
  if (!state.isFile() || state.size === 0) throw new Error(emptyMessage);
  const resourceId = await computeFileSha256(path);
  return { resourceId, fileName: resourceId + ending, size: state.size };
}
