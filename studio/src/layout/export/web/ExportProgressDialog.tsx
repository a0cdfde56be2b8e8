/*
 * Shows the dialog for exporting a website build or a project bundle, and drives the export behind
 * it. Both variants hand a task to usePackagingRun, which keeps the status, progress and log that
 * the dialog shell and the buttons read. The website variant first loads the packaging settings
 * and the transcoding recipe, lets the user edit them on two tabs, and exports when asked. The
 * bundle variant starts by itself after mounting. A task reports progress through its callback and
 * returns the final update, while the path of the written file is kept in the component's own
 * state.
 */
import { FolderOpen, HardDrive, Package, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import type { BuildDistResult } from '#studio/state/export/buildDist.ts';
import { exportPloqToBuildFolder } from '#studio/state/export/exportBundle.ts';
import { buildUnderJob } from '#studio/state/export/packagedBuild.ts';
import { checkAndroidPackageCancellation, withPackagingJob } from '#studio/state/export/packagingJob.ts';
import {
  DEFAULT_TRANSCODE_SELECTION,
  loadSharedTranscodeRecipe,
  saveSharedTranscodeRecipe,
} from '#studio/state/export/recipes.ts';
import { normalizeNativePath } from '#studio/state/files/projectPaths.ts';
import { PackagingDialogShell, type SetupTab } from '../PackagingDialogShell.tsx';
import { Card, Fact, PackagingSplashSection } from '../sections.tsx';
import { type ExportDialogProps, useExportedWork, usePackagingConfig } from '../usePackagingConfig.ts';
import { type PackagingRun, success, usePackagingRun } from '../usePackagingRun.ts';
import { ExportSetupSection, type WebChoices, WebExportOverview, WebsiteResult } from './webCards.tsx';
import { BUILD_DIST_STEPS, info, PLOQ_STEPS, progressUpdate, unfinished, websiteDone } from './webRuns.ts';

/**
 * Each mode is a component of its own, so their hooks stay apart: the bundle export doesn't load
 * settings it has no use for.
 */
export function ExportProgressDialog({ mode, ...props }: ExportDialogProps & { mode: 'build_dist' | 'ploq_bundle' }) {
  return mode === 'build_dist' ? <WebsiteExport {...props} /> : <BundleExport {...props} />;
}

/**
 * A rejected request becomes a notice instead of reaching the caller, so a finished export stays a
 * success even if its folder can't be shown.
 */
const reveal = (path = '') =>
  void getProjectBridge()
    .revealInFileManager(path)
    .catch((error: Error) => notify('error', error));

function WebsiteExport(props: ExportDialogProps) {
  const { t } = useLanguage();
  const { projectRoot, onCancel } = props;
  // Follows edits made while the dialog is open. A run uses the snapshot of the render in which it
  // was started, so later edits don't get into it.
  const snapshot = useExportedWork(props);
  const run = usePackagingRun();
  const { config, patch } = usePackagingConfig(props, snapshot);
  const [tab, setTab] = useState<SetupTab>('overview');
  const [result, setResult] = useState<BuildDistResult>();
  const [choices, setChoices] = useState<WebChoices>();
  // An effect event, so that the effect below can call the latest onCancel without loading the
  // recipe again whenever the parent passes a new function.
  const stop = useEffectEvent((error: Error) => {
    notify('error', error);
    onCancel();
  });
  // A project without a shared recipe gets the default selection. The folder starts as the
  // project's own: the root /work/tale gives /work/tale/build, which is then normalized.
  useEffect(() => {
    loadSharedTranscodeRecipe(projectRoot).then(
      (shared) =>
        setChoices({
          target: 'standalone-web',
          transcode: shared ?? DEFAULT_TRANSCODE_SELECTION,
          directory: normalizeNativePath(`${projectRoot}/build`),
        }),
      stop,
    );
  }, [projectRoot]);
  // Settings and recipe load independently, and nothing is shown until both are there. Hooks must
  // stay above this line, since React needs the same ones to run at each render.
  if (!config || !choices) return null;

  const { target, transcode, directory } = choices;
  // Merges into the latest choices, not those of this render, so two changes in a row don't undo
  // each other.
  const change = (fields: Partial<WebChoices>) => setChoices((latest) => latest && { ...latest, ...fields });
  const start = () =>
    run.start({
      ...unfinished(),
      // run.start lays the returned update over status 'done' and 100 percent. If this throws, it
      // shows the cancelled or failed update from unfinished() instead.
      async run(report, signal) {
        report({
          title: t('export_log.getting_ready', '正在初始化导出...'),
          log: info(t('export_log.exporting_build_dist', '开始导出构建文件 (build/dist/)...')),
        });
        // Not awaited, so the export neither waits for the recipe to be saved nor fails with it.
        void saveSharedTranscodeRecipe(projectRoot, transcode);
        // The user may have emptied the folder field, in which case the build goes to the
        // project's build folder.
        const options = { target, splash: config.splash, outputDirectory: directory || `${projectRoot}/build` };
        // The wrapper supplies the job id that the build runs under. Both get the run's signal,
        // through which run.cancel reaches them.
        const built = await withPackagingJob('desktop', signal, (jobId) =>
          buildUnderJob({ projectRoot, snapshot, signal }, jobId, transcode, options, (event) =>
            report(progressUpdate(event)),
          ),
        );
        // Stored before the final update, so the archive path is there when the buttons begin to
        // offer it.
        setResult(built);
        reveal(built.zipPath);
        return websiteDone(built, target);
      },
    });
  // Returns to the 'ready' state and the first tab. The choices are left alone, so the user can
  // correct one of them and export again.
  const startOver = () => {
    setTab('overview');
    run.reset();
  };

  return (
    <PackagingDialogShell
      icon={<HardDrive />}
      title={t('webExport.title', '导出构建文件与 Web 发布包 (build/dist)')}
      run={run}
      steps={BUILD_DIST_STEPS}
      tabs={{ value: tab, onChange: setTab }}
      result={result && <WebsiteResult result={result} target={target} />}
      actions={<Actions run={run} path={result?.zipPath} onStart={start} onStartOver={startOver} onClose={onCancel} />}
      onClose={onCancel}
    >
      {tab === 'overview' ? (
        <WebExportOverview
          {...{ snapshot, choices }}
          splash={config.splash}
          onChange={change}
          onEdit={() => setTab('config')}
        />
      ) : (
        <>
          <ExportSetupSection projectRoot={projectRoot} choices={choices} onChange={change} />
          <PackagingSplashSection splash={config.splash} onChange={(fields) => patch('splash', fields)} />
        </>
      )}
    </PackagingDialogShell>
  );
}

/** Exports the story as one file. Begins at once, since there are no settings. */
function BundleExport({ projectRoot, snapshot, onCancel }: ExportDialogProps) {
  const { t } = useLanguage();
  const run = usePackagingRun();
  const [path, setPath] = useState<string>();
  const start = () =>
    run.start({
      ...unfinished(),
      async run(report, signal) {
        report({
          title: t('export_log.getting_ready', '正在初始化导出...'),
          log: info(t('export_log.exporting_project_package', '开始导出作品工程包 (.ploq)...')),
        });
        // The exporter isn't given the signal, so a cancel is noticed at its next progress event.
        // The 'done' event skips the check: a cancel that comes so late leaves the export a
        // success.
        const written = await exportPloqToBuildFolder(projectRoot, snapshot, (event) => {
          if (event.stage !== 'done') checkAndroidPackageCancellation(signal);
          report(progressUpdate(event));
        });
        setPath(written);
        return {
          title: t('webExport.bundle_done', '工程包导出完成'),
          detail: t('webExport.bundle_detail', '已写入: {path}', { path: written }),
          log: success(t('export_log.exported', '导出成功！文件路径: {written}', { written })),
        };
      },
    });
  // Lets the effect, which depends on nothing, call the start function of the latest render.
  const begin = useEffectEvent(start);
  useEffect(() => {
    // React's strict mode mounts components twice in development. The timer keeps the first mount from starting an
    // export.
    const timer = setTimeout(() => void begin());
    // Also drops the pending start if the dialog closes before the timer fires.
    return () => clearTimeout(timer);
  }, []);

  // The actions are left out while the run is 'ready', which here is the short time before the
  // timer fires. Otherwise the website's start button would show up for an export that starts by
  // itself.
  return (
    <PackagingDialogShell
      icon={<Package />}
      title={t('webExport.bundle_title', '导出作品工程包 (.ploq)')}
      run={run}
      steps={PLOQ_STEPS}
      result={
        <Card>
          <Fact label={t('webExport.result_path', '产物路径')} code>
            {path}
          </Fact>
          <Fact label={t('webExport.bundle_content', '包含内容')} tone="warn">
            {t('webExport.story_alone', '只含剧情，不含素材；完整移交请复制作品文件夹')}{' '}
            <StudioButton size="compact" onClick={() => reveal(projectRoot)}>
              <FolderOpen />
              {t('webExport.show_work_folder', '显示作品文件夹')}
            </StudioButton>
          </Fact>
        </Card>
      }
      actions={
        run.status !== 'ready' && (
          <Actions run={run} path={path} onStart={start} onStartOver={start} onClose={onCancel} />
        )
      }
      onClose={onCancel}
    >
      {null}
    </PackagingDialogShell>
  );
}

interface ActionsProps {
  run: PackagingRun;
  /** The path of the finished file. */
  path: string | undefined;
  onStart: () => void;
  /**
   * Offered after a run that didn't succeed. The website goes back to its settings, while the
   * bundle, which has none, exports again at once.
   */
  onStartOver: () => void;
  onClose: () => void;
}

function Actions({ run, path, onStart, onStartOver, onClose }: ActionsProps) {
  const { t } = useLanguage();
  // After a cancel this branch stays until the task settles, with the button in its loading state.
  // A further cancel does nothing, as run.cancel returns early once the signal is aborted.
  if (run.status === 'running') {
    return (
      <StudioButton
        variant="danger"
        loading={run.cancelling}
        // Ignores the second click of a double click on the start button, which was in the same place.
        onClick={onFirstClick(() => run.cancel(t('webExport.cancelling', '正在中断并清理导出进程...')))}
      >
        {!run.cancelling && <X />}
        {t('webExport.cancel', '取消导出')}
      </StudioButton>
    );
  }
  // Only the website gets here, since the bundle shows no buttons in this state.
  if (run.status === 'ready') {
    return (
      <>
        <StudioButton onClick={onClose}>{t('common.cancel', '取消')}</StudioButton>
        <StudioButton variant="primary" onClick={onStart}>
          {t('webExport.start', '开始导出构建')}
        </StudioButton>
      </>
    );
  }
  // A cancelled export arrives here as 'error' too, because unfinished() gives its cancelled
  // update that status. It therefore gets the same buttons as a failed one.
  const isDone = run.status === 'done';
  return (
    <>
      <StudioButton variant="primary" onClick={isDone ? () => reveal(path) : onStartOver}>
        {isDone && <FolderOpen />}
        {isDone ? t('webExport.reveal', '打开所在文件夹') : t('webExport.start_over', '重新设置')}
      </StudioButton>
      <StudioButton autoFocus onClick={onClose}>
        {isDone ? t('common.finish', '完成') : t('common.close', '关闭')}
      </StudioButton>
    </>
  );
}
