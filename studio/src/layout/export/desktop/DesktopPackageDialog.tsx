/*
 * Packages a work as a Windows or macOS desktop app and reports how that went. The dialog brings
 * together the snapshot of the work, the packaging config with its `patch`, and a run object that
 * the shell and the action buttons share. `start` gives the run a job that calls the packaging
 * pipeline and turns its answer into a title, a detail text and log lines. Edits on both tabs go
 * through `patch` into the same config, so the overview shows what the form has changed.
 */
import { Apple, Monitor, Package } from 'lucide-react';
import { useCallback, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { type DesktopPlatform, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { DESKTOP_PACKAGING_STEPS, runDesktopPackagingPipeline } from '#studio/state/export/desktopPackage.ts';
import { type DesktopSection, transcodeSelectionOf } from '#studio/state/export/packagingConfig.ts';
import { saveSharedTranscodeRecipe } from '#studio/state/export/recipes.ts';
import { ExtensionLoadingNote } from '../ExtensionLoadingNote.tsx';
import { PackageActions, PackagingDialogShell, type SetupTab } from '../PackagingDialogShell.tsx';
import { Card, Fact, LockNote, PackagingSplashSection, ToDetails, TranscodeCard } from '../sections.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { type ExportDialogProps, useExportedWork, usePackagingConfig } from '../usePackagingConfig.ts';
import { cancelledPackage, success, usePackagingRun } from '../usePackagingRun.ts';
import { DesktopPackageForm } from './DesktopPackageForm.tsx';

/**
 * Indexed directly by `platform`, so each `DesktopPlatform` needs an entry: without one, the
 * destructuring in the dialog has nothing to read.
 */
const PLATFORM_META = {
  win32: { name: 'Windows', ending: '.exe', icon: <Monitor /> },
  darwin: { name: 'macOS', ending: '.app', icon: <Apple /> },
};

export function DesktopPackageDialog(props: ExportDialogProps & { platform?: DesktopPlatform }) {
  const { t } = useLanguage();
  const { projectRoot, platform = 'win32', onCancel } = props;
  const snapshot = useExportedWork(props);
  const { name, ending, icon } = PLATFORM_META[platform];
  const run = usePackagingRun();
  const { config, patch } = usePackagingConfig(props, snapshot);
  const [tab, setTab] = useState<SetupTab>('overview');
  // Holds the usual build folder until a run has finished, then the folder which the pipeline
  // reports. The open button therefore leads to where the output really went.
  const [outputDir, setOutputDir] = useState(`${projectRoot}/build`);
  // Kept apart from the run's result, because a package without an installer still counts as done.
  // The banner then explains what kept the installer from being made.
  const [installerProblem, setInstallerProblem] = useState<string>();
  // The callback changes only with `platform`. An inline function would be new in each render and
  // could make `useAnswer` ask again each time. Until the answer is there, `host` is undefined,
  // and the download notice waits for a definite `available === false`.
  const host = useAnswer(useCallback(() => getProjectBridge().inspectPlayerHost(platform), [platform])).value;
  // React needs the same hooks in each render, so this early return has to stay below all of them.
  // A new hook belongs above it.
  if (!config) return null;

  const { desktop } = config;
  // Covers the desktop section only. The splash lies beside it in the config and is patched under
  // its own key.
  const edit = (fields: Partial<DesktopSection>) => patch('desktop', fields);
  // Serves the link on the overview as well as the settings button of the run's actions. That is
  // why it resets the run besides switching the tab.
  const showDetails = () => {
    setTab('config');
    run.reset();
  };
  // Used for the first start and for a retry. The job works with the `config` and `snapshot` of
  // the render in which it was started, so values from later renders don't reach a running export.
  // A retry from a newer render takes the newer ones.
  const start = () =>
    run.start({
      neverStepsBack: true,
      cancelled: cancelledPackage(
        t('packaging.desktop.cancelled_detail', '任务已停止，未发布新的产物；已完成的素材缓存可供下次复用。'),
      ),
      failed: (message) => ({
        log: { kind: 'error', text: t('export_log.packaging_failed_2', '打包失败：{message}', { message }) },
      }),
      async run(onProgress, signal) {
        // Not awaited on purpose of order: packaging neither waits for the recipe to be saved nor
        // fails if saving does. It is saved before the pipeline starts, so a cancelled run shares
        // its transcode selection too.
        void saveSharedTranscodeRecipe(projectRoot, transcodeSelectionOf(desktop));
        const made = await runDesktopPackagingPipeline({ projectRoot, snapshot, config, platform, onProgress, signal });
        // A list of one path or none lets the detail and the logs spread it without a branch. With
        // an installer the detail has two lines, the folder and the installer; without one it has
        // only the folder.
        const installers = made.installerPath ? [made.installerPath] : [];
        setOutputDir(made.outputDir);
        // Set after each finished pipeline, also with undefined, so that a good run removes the
        // banner of an earlier one.
        setInstallerProblem(made.installerProblem);
        return {
          title: made.installerProblem
            ? t('packaging.desktop.done_without_installer', '应用已生成，但没有安装包')
            : t('packaging.desktop.done', '打包完成'),
          detail: [
            made.outputDir,
            ...installers.map((path) => t('packaging.desktop.installer_path', '安装包: {path}', { path })),
          ].join('\n'),
          logs: [
            t('export_log.written', '产物已输出：{outputDir}', { outputDir: made.outputDir }),
            ...installers.map((path) => t('export_log.installer', '安装包：{path}', { path })),
          ].map(success),
        };
      },
    });

  const actions = (
    <PackageActions
      run={run}
      openLabel={t('packaging.desktop.open_folder', '打开产物目录')}
      onOpen={() => void showFolder(outputDir)}
      onRetry={start}
      onSettings={showDetails}
      onClose={onCancel}
    >
      <StudioButton variant="primary" onClick={start}>
        <Package />
        {t('packaging.desktop.start', '打包 {name} 应用', { name })}
      </StudioButton>
    </PackageActions>
  );
  return (
    <PackagingDialogShell
      icon={icon}
      title={t('packaging.desktop.title', '打包为 {name} 桌面应用 ({ending})', { name, ending })}
      run={run}
      steps={DESKTOP_PACKAGING_STEPS}
      tabs={{ value: tab, onChange: setTab }}
      result={installerProblem && <Banner tone="err" text={translateReport(installerProblem)} />}
      actions={actions}
      onClose={onCancel}
    >
      <LockNote snapshot={snapshot} />
      <ExtensionLoadingNote snapshot={snapshot} target="standalone-web" />
      {tab === 'overview' ? (
        <>
          {host?.available === false && (
            <Card>
              {t(
                'packaging.desktop.host_notice',
                '首次打包将自动下载桌面基座（约 100 MB），下载后缓存复用，之后打包无需再下载。从源码运行的 Studio 装有 Go 时会自行构建基座。',
              )}
            </Card>
          )}
          <DesktopPackageOverviewCard desktop={desktop} platform={platform} />
          <TranscodeCard
            section={desktop}
            aside={platform === 'darwin' ? t('packaging.desktop.mac_aside', '（macOS 产物在 Mac 上分发）') : ''}
            note={t(
              'packaging.desktop.quality_note',
              '桌面端直接读取本地视频，档位只影响文件体积与清晰度，不影响播放流畅度。',
            )}
            onChange={edit}
          />
          <ToDetails
            hint={t('packaging.desktop.settings_hint', '需要修改图标、签名证书或安装包选项？')}
            label={t('packaging.dialog.edit_settings', '修改详细参数与证书配置')}
            onClick={showDetails}
          />
        </>
      ) : (
        <>
          <DesktopPackageForm
            {...{ projectRoot, desktop, platform }}
            workTitle={snapshot.main.meta.title}
            onChange={edit}
          />
          <PackagingSplashSection splash={config.splash} onChange={(fields) => patch('splash', fields)} />
        </>
      )}
    </PackagingDialogShell>
  );
}

/**
 * Sums up the desktop settings without editing them. Certificate and installer count for Windows
 * only: with `darwin` and `makeInstaller` true, the output still reads as a plain folder, just as
 * the form hides both options there.
 */
function DesktopPackageOverviewCard({ desktop, platform }: { desktop: DesktopSection; platform: DesktopPlatform }) {
  const { t } = useLanguage();
  const isWindows = platform === 'win32';
  // Looks only at whether a path is set. The file is not opened and the password not tried, so the
  // text says that a certificate is configured, not that it works.
  const certificate = desktop.signing.certificatePath
    ? t('packaging.desktop.signed', '已配置签名证书')
    : t('packaging.desktop.unsigned', '未配置（首次启动会触发 SmartScreen）');
  return (
    <Card>
      <Fact label={t('packaging.android.app_name', '软件名称')}>
        <strong>{desktop.appName || t('packaging.desktop.untitled', '未命名')}</strong>
      </Fact>
      <Fact label={t('packaging.android.package_name', '应用包名')} code>
        {desktop.bundleId}
      </Fact>
      <Fact label={t('packaging.android.version', '版本信息')}>{desktop.versionName}</Fact>
      <Fact label={t('packaging.desktop.player', '播放器引擎')}>
        {t('packaging.desktop.player_builtin', 'Studio 自带播放器（出包时注入）')}
      </Fact>
      <Fact label={t('packaging.android.signing_mode', '签名模式')}>
        {isWindows ? certificate : t('packaging.desktop.mac_signing', 'macOS 构建机签名与公证')}
      </Fact>
      <Fact label={t('packaging.desktop.output', '产物形态')}>
        {isWindows && desktop.makeInstaller
          ? t('packaging.desktop.output_installer', '可分发目录 + setup.exe 安装包')
          : t('packaging.desktop.output_folder', '可分发目录')}
      </Fact>
    </Card>
  );
}
