/** Turns the work into a playable build in the project's "build/dist" folder, from which packages are made. */
import { logicalAssetPath, type PloqSnapshot } from '#schema';
import { currentLang, translate } from '#studio/i18n/language.tsx';
import { blobToBase64 } from '#studio/platform/base64.ts';
import {
  type BuildAssetsResult,
  getProjectBridge,
  type ProjectBridge,
  type WebArchive,
} from '#studio/platform/desktopBridge.ts';
import { assertAssetsDownloaded } from '../downloads/cloudDrafts.ts';
import { packPloq } from '../bundle/archive.ts';
import { isProtectedPath, joinProjectRelativePath, normalizeNativePath } from '../files/projectPaths.ts';
import { collectLocalAssetReferences, describeBuildAssetFailures } from './assetReferences.ts';
import {
  type BootSplash,
  bootSplashRecord,
  buildResourceIndex,
  type BuildWork,
  hideBootSplash,
  prepareBuildWork,
  toBuildPayload,
} from './buildPayload.ts';
import { percentWithin, type ReportProgress } from './exportProgress.ts';
import {
  type BuildTarget,
  type DependencyReader,
  type RuntimeExtensionRiskAcknowledgement,
} from './extensionRelease.ts';
import { assertRuntimeExtensionExportRisk } from './extensionRisk.ts';
import { buildLoadingBootstrap } from './loadingPackage.ts';
import { assertLoadingScreenExportable } from './loadingScreen.ts';
import { checkAndroidPackageCancellation as assertGoingOn } from './packagingJob.ts';
import { collectFullSizePictures } from './fullSizePictures.ts';
import { collectVideoTailPads } from './videoTailPads.ts';

/**
 * Options not taken out by name at the start of the export are passed on to the media exporter,
 * including named ones such as "splash". Because of the open index signature, the type checker
 * does not report a misspelt option.
 */
export interface BuildDistOptions {
  /**
   * Defaults to "standalone-web". It takes part in the check of extension consent and in deciding
   * what the prepared work contains.
   */
  target?: BuildTarget | undefined;
  /**
   * Needed when the check of extension risk asks for consent. It is compared with the work and the
   * target before anything is written.
   */
  runtimeExtensionRiskAcknowledgement?: RuntimeExtensionRiskAcknowledgement | undefined;
  /** Leaves the player out, for packages that add one themselves. */
  skipWebPackaging?: boolean | undefined;
  /** Leaves out launchers and archive, for packages that serve the player themselves. */
  playerOnly?: boolean | undefined;
  /** Whether the packager will add an "app-config.json". If not, the player doesn't request this file. */
  hasAppConfig?: boolean | undefined;
  /**
   * Without it, no "boot-splash.json" is written and the installed page is left as it is.
   */
  splash?: BootSplash | undefined;
  /** The folder for the web archive; by default the project's "build" folder. */
  outputDirectory?: string | undefined;
  /** The packaging job. Cancelling it also cancels the export of media. */
  cancellationId?: string | undefined;
  /** All other options set how media are converted. */
  [setting: string]: unknown;
}

/**
 * The zip fields and the notes come together, and are absent when no archive was asked for.
 */
export interface BuildDistResult {
  /**
   * The folder returned by the packer if there is one, otherwise "build/dist".
   */
  targetDir: string;
  zipPath?: string;
  zipFileName?: string;
  zipSizeBytes?: number;
  notes?: string[];
  assetCount: number;
  /**
   * Empty in every result that is returned, since a single failed file makes the export throw
   * instead.
   */
  failedAssets: BuildAssetsResult['failures'];
  /** Videos that the hardware encoder could not convert. */
  hardwareFallbacks: string[];
  /**
   * Says nothing about the archive: with "playerOnly" this is true although there is no zip.
   */
  webPlayerInstalled: boolean;
}

/** An error whose message names the files that the author has to fix. */
export class BuildAssetsError extends Error {}

/**
 * The same message as that of the cancellation check, so callers see one kind of cancellation
 * whether it was noticed here or by the main process.
 */
const CANCELLED = 'ANDROID_PACKAGE_CANCELLED';
const toJson = (value: unknown): string => JSON.stringify(value, null, 2);

/**
 * Runs the steps in a fixed order: checks, splash, reduced work, media, data files, player,
 * archive. Each relies on the one before: the data files need the content ids of the exported
 * media, and the archive packs the finished folder. It rejects at the first step that fails and
 * does not remove what was already written.
 */
export async function exportBuildDistToFolder(
  projectRoot: string,
  snapshot: PloqSnapshot,
  report: ReportProgress = () => undefined,
  options: BuildDistOptions = {},
  signal?: AbortSignal,
): Promise<BuildDistResult> {
  // What remains in "mediaOptions" goes to the media exporter, so an option meant only for this
  // function has to be taken out here.
  const {
    target = 'standalone-web',
    runtimeExtensionRiskAcknowledgement,
    skipWebPackaging,
    playerOnly,
    ...mediaOptions
  } = options;
  // These checks come before the bridge is used, so a refused export leaves the folder untouched.
  assertGoingOn(signal);
  assertRuntimeExtensionExportRisk(snapshot, target, runtimeExtensionRiskAcknowledgement);
  assertLoadingScreenExportable(snapshot);
  assertAssetsDownloaded(projectRoot);
  const { title } = snapshot.main.meta;
  const bridge = getProjectBridge();
  const build = new BuildFolder(projectRoot, bridge, report, signal);
  if (options.splash) await build.writeSplash(options.splash);
  // The same condition decides about the archive at the end. Checking for the archive now avoids
  // converting all media only to find that it can't be made.
  if (!skipWebPackaging && !playerOnly) {
    const gettingReady = translate('export_log.getting_ready', '正在初始化导出...');
    report({ stage: 'scanning_assets', percent: 2, title: gettingReady, buildsLauncher: true });
    await bridge.checkWebZip(projectRoot, title, options.outputDirectory);
  }
  report({
    stage: 'scanning_assets',
    percent: 5,
    title: translate('export_log.looking_assets_use', '正在扫描工程素材引用...'),
    detail: translate('export_log.all_chapters_scenes', '遍历从入口可达的章节、场景、交互与主题节点'),
  });
  // From here on the reduced work counts, not the snapshot, so files that only dropped scenes use
  // are not exported.
  const work = await prepareBuildWork(snapshot, target, build.readDependency);
  const assets = await build.exportAssets(work.snapshot, mediaOptions);
  await build.writeWork(work, assets.entries, options);

  const webPlayerInstalled = !skipWebPackaging;
  // With "playerOnly" the player is still installed; the option then goes to the bridge.
  if (webPlayerInstalled) await build.installPlayer(title, work, options);
  const archive = skipWebPackaging || playerOnly ? undefined : await build.packArchive(title, options);
  // The archive is the last step: once it is there, cancelling comes too late.
  if (!archive) assertGoingOn(signal);
  const archiveNote = archive
    ? translate('export_log.all_one_file', '，总包已生成: {fileName}', { fileName: archive.fileName })
    : '';
  report({
    stage: 'done',
    percent: 100,
    title: translate('export_log.website_exported', '构建文件与 Web 静态发布包导出成功！'),
    detail: translate('export_log.assets_2', '共导出 {n} 个素材{archiveNote}', {
      n: assets.entries.length,
      archiveNote,
    }),
  });
  return {
    // "build/dist" may also hold the media of earlier exports, which should not go online.
    targetDir: archive?.folder ? normalizeNativePath(archive.folder) : build.folder,
    ...(archive && {
      zipPath: archive.zipPath,
      zipFileName: archive.fileName,
      zipSizeBytes: archive.sizeBytes,
      notes: archive.notes,
    }),
    assetCount: assets.entries.length,
    failedAssets: assets.failures,
    hardwareFallbacks: assets.hardwareFallbacks,
    webPlayerInstalled,
  };
}

/**
 * Holds what the steps of one export share: the folder, the bridge, the progress report and the
 * signal. A new one is made for each export. The methods check the signal around slow calls,
 * because a cancellation shows itself only when someone looks.
 */
class BuildFolder {
  readonly folder: string;

  constructor(
    private readonly projectRoot: string,
    private readonly bridge: ProjectBridge,
    private readonly report: ReportProgress,
    private readonly signal: AbortSignal | undefined,
  ) {
    this.folder = normalizeNativePath(`${projectRoot}/build/dist`);
  }

  /**
   * An arrow function in a field, since it is handed over as a bare function and still needs
   * "this". An extension without a source directory gives null, as a dependency that can't be
   * found may do.
   */
  readonly readDependency: DependencyReader = async ({ source }, path) => {
    if (!source.directory) return null;
    const file = joinProjectRelativePath(this.projectRoot, `${source.directory}/${path}`);
    return this.bridge.readTextFileIfExists(normalizeNativePath(file));
  };

  /**
   * Converts the media and returns their entries only if every file succeeded. It writes none of
   * the data files, so a failure here leaves those of an earlier build as they were.
   */
  async exportAssets(work: PloqSnapshot, options: Record<string, unknown>): Promise<BuildAssetsResult> {
    const paths = collectLocalAssetReferences(work);
    this.report({
      stage: 'scanning_assets',
      percent: 10,
      title: translate('export_log.assets_use', '已收集 {n} 个资源引用', { n: paths.length }),
      detail:
        paths.length > 0
          ? translate('export_log.they_copied_under', '准备进行 SHA-256 内容寻址与素材扁平化拷贝')
          : translate('export_log.work_uses_no', '工程内无本地素材引用，直接生成数据包'),
      current: 0,
      total: paths.length,
    });
    // The share done is placed in the range from 10 to 70: 3 of 12 files gives 0.25 of that range.
    // A total of 0 is replaced by 1, which avoids a division by zero.
    const unsubscribe = this.bridge.onExportBuildDistProgress(({ current, total, currentFile, detail }) =>
      this.report({
        stage: 'exporting_assets',
        percent: paths.length > 0 ? percentWithin([10, 70], current / (total || 1)) : 70,
        title:
          detail ||
          translate('export_log.converting_copying_assets', '正在优化与导出素材 ({current}/{total})', {
            current,
            total,
          }),
        detail: currentFile,
        current,
        total,
        currentFile,
      }),
    );
    try {
      assertGoingOn(this.signal);
      // The two computed lists come after the spread, so a setting of the same name can't override
      // them.
      const result = await this.bridge.exportBuildDistAssets(this.projectRoot, paths, {
        ...options,
        videoTailPads: collectVideoTailPads(work),
        fullSizePictures: collectFullSizePictures(work),
      });
      // Comes before the result is looked at: files that failed because of the cancellation should
      // not be reported as broken.
      assertGoingOn(this.signal);
      // The main process can also report a cancellation by itself. Without a signal, the caller
      // has no packaging job to cancel, so the message is a different one.
      if (result.cancelled) throw new Error(this.signal ? CANCELLED : 'BUILD_EXPORT_CANCELLED');
      if (result.failures.length > 0) throw new BuildAssetsError(describeBuildAssetFailures(work, result.failures));
      return result;
    } finally {
      // Runs on success, failure and cancellation alike. Otherwise the listener would go on
      // reporting during the next export.
      unsubscribe();
    }
  }

  /**
   * Replaces the references, packs the bundle and writes the data files. Packing is finished
   * before the first write, so an error in it can't leave a new index beside an old bundle.
   */
  async writeWork(
    { snapshot, exportOptions }: BuildWork,
    assets: BuildAssetsResult['entries'],
    { hasAppConfig }: BuildDistOptions,
  ): Promise<void> {
    this.report({
      stage: 'remapping_index',
      percent: 75,
      title: translate('export_log.writing_list_assets', '正在重映射资源索引并生成 index.json...'),
      detail: translate('export_log.assets_exported', '成功导出 {n} 个素材，生成 SHA-256 清单', { n: assets.length }),
    });
    const payload = toBuildPayload(snapshot, assets);
    const bundle = await this.#pack(payload);
    this.report({
      stage: 'writing_disk',
      percent: 93,
      title: translate('export_log.writing_works_data', '正在转换二进制数据并写入目标目录...'),
      detail: this.folder,
    });
    assertGoingOn(this.signal);
    // The bridge takes binary content as base64 text. The conversion takes a while for large
    // works, hence a check on each side of it.
    const bundleText = await blobToBase64(bundle);
    assertGoingOn(this.signal);
    await this.bridge.writeBinaryFile(this.#path('bundle.ploq'), bundleText);
    await this.#write('index.json', toJson(buildResourceIndex(assets)));
    // Names the parts that go into "bundle.json". A new top-level part of the work has to be added
    // here to get there, while the bundle receives the whole payload.
    const { main, variables, markdown, chapters, resources, runtimeExtensions, officialExtensions } = payload;
    const story = { main, variables, markdown, chapters, resources, runtimeExtensions, officialExtensions };
    // If "hasAppConfig" is undefined, JSON.stringify leaves the key out.
    await this.#write(
      'bundle.json',
      toJson({ ...story, exportOptions: { ...exportOptions, language: currentLang(), hasAppConfig } }),
    );
    await this.#write('loading-screen.json', JSON.stringify(buildLoadingBootstrap(payload, assets)));
    // Each write checks only before it starts, so this catches a cancellation during the last one.
    assertGoingOn(this.signal);
  }

  async #pack(payload: PloqSnapshot): Promise<Blob> {
    this.report({
      stage: 'packaging_bundle',
      percent: 80,
      title: translate('export_log.packing_work', '正在编译压缩作品数据包 (bundle.ploq)...'),
      detail: translate('export_log.chapters_main_json', '打包 chapters、main.json 与 variables'),
    });
    assertGoingOn(this.signal);
    // The check throws from within the progress callback. It is made again after the report, as
    // the receiver of the event may itself cancel. At 50 percent, the share 0.5 is placed in the
    // range from 80 to 92.
    return packPloq(payload, ({ percent, currentFile }) => {
      assertGoingOn(this.signal);
      this.report({
        stage: 'packaging_bundle',
        percent: percentWithin([80, 92], percent / 100),
        title: translate('export_log.packing_bundle_ploq', '正在编译压缩 bundle.ploq ({percent}%)', {
          percent: Math.round(percent),
        }),
        detail: currentFile ? translate('export_log.writing', '写入: {currentFile}', { currentFile }) : undefined,
      });
      assertGoingOn(this.signal);
    });
  }

  /** Writes the splash screen. Comes before the conversion of media, so that a missing picture is reported at once. */
  async writeSplash(splash: BootSplash): Promise<void> {
    // Empty for the other modes, and for a custom splash without a picture. Neither counts as an
    // error; only a picture that was named but can't be used does.
    const source = splash.mode === 'custom' && splash.customAssetId ? logicalAssetPath(splash.customAssetId) : '';
    // Settings from elsewhere could name the project's signing keys, or a file outside it. Neither may be published.
    const picture = source && !isProtectedPath(source) ? await this.#readSplash(source) : null;
    if (source && picture === null) {
      throw new BuildAssetsError(
        translate(
          'export_log.splash_missing',
          '启动画面的图片「{file}」不存在或无法读取。请重新选择图片，或改用默认启动画面。',
          { file: source },
        ),
      );
    }
    // The name is fixed whatever the source was called, so the record and the page need not know
    // the original name. A converted photo is stored under it too.
    if (picture !== null) await this.bridge.writeBinaryFile(this.#path('splash-custom.png'), picture);
    await this.#write(
      'boot-splash.json',
      toJson(bootSplashRecord(splash, picture === null ? null : 'splash-custom.png')),
    );
  }

  /** Reads the splash picture. A JPEG is replaced by a converted copy, since a photo may tell where it was taken. */
  async #readSplash(source: string): Promise<string | null> {
    const at = (path: string) => normalizeNativePath(`${this.projectRoot}/${path}`);
    // Matches ".jpg" and ".jpeg" in any case, such as "A.JPG". Other formats are copied as they
    // are.
    if (!/\.jpe?g$/i.test(source)) return this.bridge.readBinaryFileIfExists(at(source), this.projectRoot);
    const size = { width: 1920, quality: 90 };
    const { thumbnailRelativePath } = await this.bridge.getOrGenerateThumbnail(this.projectRoot, source, size);
    // If no copy could be made the answer is null and the export stops. The original photo is
    // never used in its place.
    return thumbnailRelativePath ? this.bridge.readBinaryFileIfExists(at(thumbnailRelativePath)) : null;
  }

  /**
   * Copies the player into the folder after the data files are written. "keepDirs" and "entryDirs"
   * come from the prepared work and tell the bridge about the folders of this build.
   */
  async installPlayer(title: string, work: BuildWork, { splash, playerOnly }: BuildDistOptions): Promise<void> {
    this.report({
      stage: 'writing_disk',
      percent: 96,
      title: translate('export_log.adding_player', '正在装配完整 Web 播放器与部署文件...'),
      detail: translate('export_log.player_know_studio', '与 Studio 试玩同源的完整播放器、一键启动脚本与部署指引'),
    });
    const { keepDirs, entryDirs } = work;
    const failure = translate('export_log.player_couldnt_added', '装配 Web 播放器失败，导出未完成。');
    await this.#runStep(failure, () =>
      this.bridge.installWebPlayerShell(this.folder, title, { keepDirs, entryDirs, playerOnly }),
    );
    // Must follow the installation, which puts the page there. An earlier change would be
    // overwritten.
    if (splash?.mode === 'none') await this.#removeSplashFromPage();
  }

  async #removeSplashFromPage(): Promise<void> {
    const page = await this.bridge.readTextFileIfExists(this.#path('index.html'));
    if (!page) return;
    const changed = hideBootSplash(page);
    // Writes only if something changed, so a page without the splash element is not touched.
    if (changed !== page) await this.bridge.writeTextFile(this.#path('index.html'), changed);
  }

  async packArchive(title: string, { outputDirectory, cancellationId }: BuildDistOptions): Promise<WebArchive> {
    this.report({
      stage: 'writing_disk',
      percent: 98,
      title: translate('export_log.making_one_file', '正在打包独立作品总包 (.zip)...'),
      detail: translate('export_log.videos_player_together', '将视频素材与离线播放器封装为单文件发布包'),
    });
    // Wrapped in a function so that the signal is checked before packing begins. The job's id goes
    // along for the main process, which can't see the signal.
    const pack = () => this.bridge.packageWebZip(this.projectRoot, this.folder, title, outputDirectory, cancellationId);
    return this.#runStep(translate('export_log.single_file_couldnt', '生成 Web 作品总包失败，导出未完成。'), pack);
  }

  /** Runs a step. If it fails after the author has cancelled, it counts as cancelled. */
  async #runStep<T extends { success: boolean }>(failure: string, run: () => Promise<T>): Promise<T> {
    assertGoingOn(this.signal);
    try {
      const answer = await run();
      // Thrown inside the try block on purpose: an answer without success then also passes the
      // check for cancellation below.
      if (!answer.success) throw new Error(failure);
      // Returned without another check, so a step that succeeded counts even if the author
      // cancelled meanwhile. The archive relies on this.
      return answer;
    } catch (error) {
      // Throws the cancellation if there was one; otherwise the original error goes on unchanged.
      assertGoingOn(this.signal);
      throw error;
    }
  }

  #path(name: string): string {
    return normalizeNativePath(`${this.folder}/${name}`);
  }

  /**
   * Checks before each file, so a cancellation stops between two files and never within one.
   */
  async #write(name: string, text: string): Promise<void> {
    assertGoingOn(this.signal);
    await this.bridge.writeTextFile(this.#path(name), text);
  }
}
