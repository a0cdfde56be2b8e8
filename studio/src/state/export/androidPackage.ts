/** Registers the work with the backend and packages it as an Android app. */
import { inspectBillingKeyNeed } from '#core';
import type { PloqSnapshot } from '#schema';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { joined, translate } from '#studio/i18n/language.tsx';
import { type AndroidBaseVariant, getProjectBridge, type PackagingLogLine } from '#studio/platform/desktopBridge.ts';
import { percentWithin, type ReportProgress } from './exportProgress.ts';
import { buildUnderJob, type ExportRequest, transcodeSummary } from './packagedBuild.ts';
import { type AndroidSigning, type PackagingConfig, transcodeSelectionOf } from './packagingConfig.ts';
import {
  checkAndroidPackageCancellation,
  type PackagingStep,
  prepareUnderJob,
  type ReportPackaging,
  withJobProgress,
  withPackagingJob,
} from './packagingJob.ts';
import { resolveBuildTranscodeOptions } from './recipes.ts';

export const ANDROID_PACKAGING_STEPS: PackagingStep[] = [
  { key: 'transcoding', labelKey: 'packaging.step.transcoding' },
  { key: 'pack_bundle', labelKey: 'packaging.step.pack_bundle' },
  { key: 'inject_base', labelKey: 'packaging.step.inject_base' },
  { key: 'patch_axml', labelKey: 'packaging.step.patch_axml' },
  { key: 'sign_apk', labelKey: 'packaging.step.sign_apk' },
];

export interface AndroidPackagingOptions extends ExportRequest {
  config: PackagingConfig;
  authorUserId: string;
  baseVariant: AndroidBaseVariant;
  onProgress: ReportPackaging;
}

export const OWN_KEYSTORE = '.HV/certs/release.keystore';

export const usesPickedKeystore = ({ mode, keystorePath }: AndroidSigning): boolean =>
  mode !== 'debug' && Boolean(keystorePath) && keystorePath !== OWN_KEYSTORE;

const info = (text: string): PackagingLogLine => ({ kind: 'info', text });

/** Returns the path of the finished package. */
export function runAndroidPackagingPipeline(options: AndroidPackagingOptions): Promise<string> {
  const { projectRoot, config, baseVariant, onProgress, signal } = options;
  return withPackagingJob('android', signal, async (jobId) => {
    const bridge = getProjectBridge();
    await prepareUnderJob({ report: onProgress, signal }, bridge.onAndroidPackageProgress, jobId, () =>
      bridge.prepareAndroidApk(projectRoot, { ...config.android, baseVariant }, jobId),
    );
    const projectKey = await register(options);
    await build(options, jobId);

    const appConfig = appConfigOf(options, projectKey);
    checkAndroidPackageCancellation(signal);
    const turn =
      appConfig.screenOrientation === 'landscape'
        ? translate('export_log.landscape', '横屏 (sensorLandscape)')
        : translate('export_log.portrait', '竖屏 (sensorPortrait)');
    onProgress({
      stage: 'pack_bundle',
      percent: 60,
      title: translate('export_log.writing_apps_settings', '正在生成应用环境配置...'),
      detail: translate('export_log.screen_orientation', '屏幕方向: 智能{turn}', { turn }),
      log: info(translate('export_log.screen_orientation_2', '已锁定屏幕方向: {turn}', { turn })),
    });
    const answer = await withJobProgress(bridge.onAndroidPackageProgress, jobId, onProgress, () =>
      bridge.packageAndroidApk(projectRoot, 'build/dist', { ...config.android, baseVariant, appConfig }, jobId),
    );
    if (!answer.success)
      throw new Error(
        answer.error || translate('export_log.android_package_couldnt', 'Android 基座物理注入与签名失败'),
      );
    if (usesPickedKeystore(config.android.signing)) {
      onProgress({
        stage: 'sign_apk',
        percent: 99,
        title: translate('export_log.about_signing', '签名提示'),
        log: {
          kind: 'warn',
          text: translate(
            'packaging.signing.picked_note',
            '所选证书文件仅作记录：安装包仍由工程自己的证书（.HV/certs）签名。',
          ),
        },
      });
    }
    return answer.finalApkPath;
  });
}

/** Registers the app with the backend. Returns the key that pays for its voice service, if one is chosen. */
async function register({ config, onProgress, signal }: AndroidPackagingOptions): Promise<string | undefined> {
  const { appName, packageName, versionCode, versionName } = config.android;
  onProgress({
    stage: 'transcoding',
    percent: 2,
    title: translate('export_log.registering_work_account', '正在向云端校验创作者身份并登记作品...'),
    detail: translate('export_log.package_name', '应用包名: {packageName}', { packageName }),
    log: info(
      translate('export_log.registering', '>>> 正在向云端登记打包作品: {appName} ({packageName})', {
        appName,
        packageName,
      }),
    ),
  });
  const billingKeyId = config.billingKeyId ?? null;
  const asked = fetch(`${API_BASE}/api/creator/packages/register`, {
    method: 'POST',
    credentials: 'include',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ appName, packageName, versionCode, versionName, platform: 'android', billingKeyId }),
  });
  // The request itself can't be aborted, so cancelling only ends the wait for its answer.
  const whenCancelled = new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(new Error())));
  const response = await Promise.race([asked, whenCancelled]).finally(() => checkAndroidPackageCancellation(signal));
  const answer = (await response.json().catch(() => ({}))) as {
    success?: boolean;
    message?: string;
    projectKey?: string;
  };
  if (!response.ok)
    throw new Error(
      translate('export_log.server_refused_register', '云端登记被拒绝: {message}', {
        message: answer.message || `HTTP ${response.status}`,
      }),
    );
  if (answer.success !== true)
    throw new Error(translate('export_log.server_couldnt_register', '服务端未能完成作品登记'));

  const billing = answer.projectKey
    ? translate('export_log.billing_key', '，计费秘钥已绑定')
    : translate('export_log.without_billing_key', '；未选择计费秘钥，该包的大模型语音会在运行期降级为普通选项');
  const log = {
    kind: 'success',
    text: translate('export_log.registered_work_registered', '[登记成功] 作品已在云端登记{billing}', { billing }),
  } as const;
  onProgress({
    stage: 'transcoding',
    percent: 4,
    title: translate('export_log.work_registered', '作品云端登记成功'),
    log,
  });
  return answer.projectKey || undefined;
}

async function build(options: AndroidPackagingOptions, jobId: string): Promise<void> {
  const { config, onProgress } = options;
  const { appName, packageName } = config.android;
  const transcode = transcodeSelectionOf(config.android);
  onProgress({
    stage: 'transcoding',
    percent: 5,
    title: translate('export_log.getting_ready_convert', '正在初始化 GPU 硬件加速转码流水线...'),
    detail: translate('export_log.h_key_frame', '锁定 GOP 1s、H.264 与 faststart 规范，防范视频 Seek 黑屏与卡顿'),
    log: info(translate('export_log.packaging_android', '>>> 启动 Android 互动影游打包流水线')),
  });
  onProgress({
    stage: 'transcoding',
    percent: 8,
    title: translate('export_log.looking_assets_those', '正在扫描全案媒体资产并检索增量构建缓存...'),
    log: info(
      translate('export_log.app_videos', '目标应用: {appName} ({packageName})，转码预设: {preset}', {
        appName,
        packageName,
        preset: resolveBuildTranscodeOptions(transcode).preset,
      }),
    ),
  });
  const settings = { splash: config.splash, playerOnly: true, hasAppConfig: true };
  const result = await buildUnderJob(options, jobId, transcode, settings, reportBuild(onProgress));
  onProgress({
    stage: 'pack_bundle',
    percent: 55,
    title: translate('export_log.assets_converted_packing', '已完成素材转码与标准索引重映射，生成数据包...'),
    detail: translate('export_log.assets_written_build', '成功处理 {assetCount} 个素材，输出至 build/dist/', {
      assetCount: result.assetCount,
    }),
    log: transcodeSummary(result),
  });
}

function reportBuild(report: ReportPackaging): ReportProgress {
  let lastFile: string | undefined;
  return ({ stage, percent, title, detail, current, total, currentFile }) => {
    if (stage === 'scanning_assets') {
      report({ stage: 'transcoding', percent: percentWithin([0, 15], percent / 100), title, detail });
    } else if (stage === 'exporting_assets') {
      const begun =
        currentFile === lastFile
          ? undefined
          : info(
              translate('export_log.assets_3', '[素材优化] ({current}/{total}) {currentFile}', {
                current,
                total,
                currentFile,
              }),
            );
      lastFile = currentFile;
      report({
        stage: 'transcoding',
        percent: percentWithin([15, 50], percent / 100),
        title: translate('export_log.converting_assets', '正在压制视频与素材优化 ({current}/{total})', {
          current,
          total,
        }),
        detail: detail || currentFile,
        log: title.includes('[硬件回退]') ? { kind: 'warn', text: title } : begun,
      });
    }
  };
}

function appConfigOf({ snapshot, config, authorUserId }: AndroidPackagingOptions, projectKey?: string) {
  const { appName, packageName, versionName, versionCode, screenOrientation, fullscreen } = config.android;
  const { mode, durationSeconds, customAssetId } = config.splash;
  const ownOrientation = snapshot.main.meta.screenOrientation ?? 'portrait';
  return {
    appName,
    packageName,
    versionName,
    versionCode,
    screenOrientation: screenOrientation === 'auto' ? ownOrientation : screenOrientation,
    fullscreen,
    authorUserId,
    projectKey,
    apiBase: import.meta.env.VTS_API_BASE as string,
    splash: { mode, durationSeconds, hasCustomImage: mode === 'custom' && Boolean(customAssetId) },
  };
}

/** Returns the question to ask when a work uses the voice service and no billing key is chosen. */
export function billingKeyWarning(snapshot: PloqSnapshot, billingKeyId: string | undefined): string | undefined {
  const need = billingKeyId ? undefined : inspectBillingKeyNeed(snapshot);
  if (!need?.used) return undefined;
  const uses = need.reasons.map((reason) =>
    'nodeIds' in reason
      ? translate('export_log.interactions_use_speech', '{n} 个交互节点启用了官方语音', { n: reason.nodeIds.length })
      : translate('export_log.extensions_use_speech', '{n} 个扩展声明了官方语音识别能力', {
          n: reason.extensionIds.length,
        }),
  );
  const outcome = translate(
    'export_log.without_billing_key_spoken',
    '未选择计费秘钥，打包后大模型语音将降级为普通选项（作品仍可正常游玩）。',
  );
  return translate('export_log.package_all_same', '检测到{names}。\n\n{outcome}\n\n仍然继续打包？', {
    names: joined(uses, '；'),
    outcome,
  });
}
