/** Packages the work as an application for Windows or macOS. */
import { translate } from '#studio/i18n/language.tsx';
import {
  type DesktopApplication,
  type DesktopPackagingConfig,
  type DesktopPlatform,
  getProjectBridge,
} from '#studio/platform/desktopBridge.ts';
import { collectLocalAssetReferences } from './assetReferences.ts';
import { percentWithin, type ReportProgress } from './exportProgress.ts';
import { buildUnderJob, type ExportRequest, transcodeSummary } from './packagedBuild.ts';
import { type PackagingConfig, transcodeSelectionOf } from './packagingConfig.ts';
import {
  type PackagingStep,
  prepareUnderJob,
  type ReportPackaging,
  withJobProgress,
  withPackagingJob,
} from './packagingJob.ts';

/**
 * The keys are the `stage` values that the pipeline reports, so a renamed key must also change in
 * `STEP_OF_HOST_STAGE`, `reportBuild` and the direct `onProgress` calls.
 */
export const DESKTOP_PACKAGING_STEPS: PackagingStep[] = [
  { key: 'transcoding', labelKey: 'packaging.step.transcoding' },
  { key: 'pack_copy', labelKey: 'packaging.step.pack_copy' },
  { key: 'inject', labelKey: 'packaging.step.inject' },
  { key: 'branding', labelKey: 'packaging.step.branding' },
  { key: 'verify', labelKey: 'packaging.step.verify' },
];

const STEP_OF_HOST_STAGE: Record<string, string> = {
  prepare: 'pack_copy',
  inject_data: 'inject',
  apply_metadata: 'branding',
  verify: 'verify',
};

export interface DesktopPackagingOptions extends ExportRequest {
  config: PackagingConfig;
  platform: DesktopPlatform;
  /** The percent may go down, so show the highest one. */
  onProgress: ReportPackaging;
}

/**
 * Runs three stages under one job: the host prepares, the work is built, and the host packages the
 * result. Each stage is awaited, so a rejection in one keeps the later ones from starting.
 */
export function runDesktopPackagingPipeline(options: DesktopPackagingOptions): Promise<DesktopApplication> {
  const { projectRoot, config, onProgress, signal } = options;
  return withPackagingJob('desktop', signal, async (jobId) => {
    const log = {
      kind: 'info',
      text: translate('export_log.packaging_desktop', '>>> 启动桌面应用打包流水线'),
    } as const;
    onProgress({
      stage: 'transcoding',
      percent: 3,
      title: translate('export_log.converting_media_packing', '正在转码媒体并生成作品数据包...'),
      log,
    });
    const bridge = getProjectBridge();
    const hostConfig = hostConfigOf(options);
    const mediaPaths = collectLocalAssetReferences(options.snapshot);
    await prepareUnderJob({ report: onProgress, signal }, bridge.onDesktopPackageProgress, jobId, () =>
      bridge.prepareDesktopApp(projectRoot, { ...hostConfig, mediaPaths }, jobId),
    );
    // The splash comes from the shared settings, but the choices for transcoding come from the
    // desktop section.
    const settings = { splash: config.splash, skipWebPackaging: true };
    const transcode = transcodeSelectionOf(config.desktop);
    const build = await buildUnderJob(options, jobId, transcode, settings, reportBuild(onProgress));
    // The build's span ends at 48, and the host's progress below starts from 50.
    onProgress({
      stage: 'pack_copy',
      percent: 50,
      title: translate('export_log.putting_work_into', '正在复制桌面基座并注入作品数据...'),
      detail: translate('export_log.assets_4', '成功处理 {assetCount} 个素材', { assetCount: build.assetCount }),
      log: transcodeSummary(build),
    });

    // Maps the host's own 0 to 100 onto the second half of the bar: 40 becomes 50 + 20 = 70. A
    // host stage that the table lacks is reported as 'transcoding'.
    const reportHost: ReportPackaging = (event) =>
      onProgress({
        ...event,
        stage: STEP_OF_HOST_STAGE[event.stage] ?? 'transcoding',
        percent: percentWithin([50, 100], event.percent / 100),
      });
    // Takes the same `hostConfig` and `jobId` as the preparation, so both host calls work from
    // equal settings.
    const answer = await withJobProgress(bridge.onDesktopPackageProgress, jobId, reportHost, () =>
      bridge.packageDesktopApp(projectRoot, 'build/dist', hostConfig, jobId),
    );
    // The host can also report a failure in its answer, which becomes an error here. A cancelled
    // run gets a fixed code instead of a translated text, and an empty error text falls back to
    // the general message.
    if (!answer.success)
      throw new Error(
        answer.cancelled
          ? 'BUILD_EXPORT_CANCELLED'
          : answer.error || translate('export_log.desktop_app_couldnt', '桌面应用打包失败'),
      );
    // A problem with the installer is returned along with the successful result and doesn't make
    // the run fail.
    const { outputDir, executablePath, totalBytes, installerPath, installerProblem } = answer;
    return { outputDir, executablePath, totalBytes, installerPath, installerProblem };
  });
}

/**
 * Empty desktop fields fall back to the Android ones, because `||` also skips empty strings. With
 * no desktop name and the Android name "Demo", the app is called "Demo", and so is its title if
 * the work has none. `versionCode` has no such fallback. Signing and the installer are requested
 * for Windows only.
 */
function hostConfigOf({ projectRoot, snapshot, config, platform }: DesktopPackagingOptions): DesktopPackagingConfig {
  const { desktop, android } = config;
  const { certificatePath: pkcs12Path, password } = desktop.signing;
  const appName = desktop.appName || android.appName;
  return {
    platform,
    title: snapshot.main.meta.title || appName,
    appName,
    packageName: desktop.bundleId || android.packageName,
    versionName: desktop.versionName || android.versionName,
    versionCode: desktop.versionCode,
    iconPngPath: desktop.appIconAssetId ? `${projectRoot}/${desktop.appIconAssetId}` : undefined,
    signing: platform === 'win32' && pkcs12Path ? { pkcs12Path, password } : undefined,
    makeInstaller: platform === 'win32' && desktop.makeInstaller,
  };
}

/**
 * Create one reporter per build: it remembers the last file, so that repeated events about one
 * file add a single log line.
 */
function reportBuild(report: ReportPackaging): ReportProgress {
  let lastFile: string | undefined;
  return ({ stage, percent, title, detail, current, total, currentFile }) => {
    // The build fills the span from 3 to 48, so its 50 percent becomes 3 + 23 = 26.
    const step = { stage: 'transcoding', percent: percentWithin([3, 48], percent / 100) };
    if (stage !== 'exporting_assets') return report({ ...step, title, detail });
    // Events for a.mp4, a.mp4 and b.mp4 give two log lines.
    const log =
      currentFile === lastFile
        ? undefined
        : ({
            kind: 'info',
            text: translate('export_log.assets_5', '[素材优化] {currentFile}', { currentFile }),
          } as const);
    lastFile = currentFile;
    report({
      ...step,
      title: translate('export_log.converting_assets', '正在压制视频与素材优化 ({current}/{total})', {
        current,
        total,
      }),
      detail: detail || currentFile,
      log,
    });
  };
}
