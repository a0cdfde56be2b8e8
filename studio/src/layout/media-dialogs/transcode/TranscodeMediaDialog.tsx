/*
 * Takes the author from the settings of a conversion to its results. `useBatchChoice` supplies the
 * settings, and one `BatchRun` does the work and holds the status, which decides both the body and
 * the buttons: the form while idle, then the log, with a cancel button during the run and the
 * follow-up actions at its end. While a batch runs, neither the escape key nor a click on the mask
 * closes the dialog. Nothing leads back to the form, so another batch takes a newly opened dialog.
 */
import clsx from 'clsx';
import { FolderOpen, Sparkles } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { getProjectBridge, type HardwareProbeResult } from '#studio/platform/desktopBridge.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import {
  type BuildTranscodeSelection,
  DEFAULT_CUSTOM_RECIPE,
  DEFAULT_TRANSCODE_SELECTION,
  loadSharedTranscodeRecipe,
  recipeProblem,
} from '#studio/state/export/recipes.ts';
import { showInFileManager } from '../../assets/fileActions.ts';
import type { FsTreeNode } from '../../assets/fsTree.ts';
import { BatchChoices } from './BatchChoices.tsx';
import type { BatchChoice } from './batchItems.ts';
import { BatchProgress } from './BatchProgress.tsx';
import { BatchRun } from './BatchRun.ts';
import { RelinkButton } from './RelinkButton.tsx';

interface TranscodeMediaDialogProps {
  projectRoot: string;
  /**
   * Folders may be among them. They are passed over, and the files inside them aren't added.
   */
  targetNodes: readonly Pick<FsTreeNode, 'isDir' | 'relativePath'>[];
  onRefreshProject?: () => unknown;
  onCancel: () => void;
}

/**
 * Makes copies of media that are fit for the web. The work keeps using the originals until the author clicks on
 * `RelinkButton`.
 */
export function TranscodeMediaDialog({
  projectRoot,
  targetNodes,
  onRefreshProject,
  onCancel,
}: TranscodeMediaDialogProps) {
  const { t } = useLanguage();
  const paths = targetNodes.flatMap(({ isDir, relativePath }) => (isDir ? [] : [relativePath]));
  const { choice, change } = useBatchChoice(projectRoot, onCancel);
  const hardware = useHardware();
  // The function is called once for each opened dialog, so the status and the log survive later
  // draws. The run itself never changes; `useSignalStore` is what draws the dialog again.
  const [run] = useState(() => new BatchRun());
  const state = useSignalStore(run.state);
  const { status, response } = state;

  // Uses the paths and settings as they are at the click. If the hardware probe hasn't answered by
  // then, `hardware` is null and the log names the processor.
  const start = () => void run.start(projectRoot, paths, choice, hardware).then(onRefreshProject);
  const showResults = () => {
    const { outputMode, targetDir } = choice;
    // Copies lie beside their originals, so the first result stands for the place to show. If
    // nothing was converted, the project folder is shown instead.
    const first = state.response?.results[0]?.targetPath;
    if (outputMode !== 'target_dir') return showInFileManager({ path: first ?? projectRoot, isDir: !first });
    // Recognises `/srv/out` and `C:/out` as absolute: a leading slash, or a letter and a colon
    // followed by a slash of either kind. `build/transcoded` matches neither and is put below the
    // project root.
    const isAbsolute = /^(?:\/|[a-z]:[\\/])/i.test(targetDir);
    showInFileManager({ path: isAbsolute ? targetDir : `${projectRoot}/${targetDir}`, isDir: true });
  };

  // `done`, `error` and `cancelled` share the last branch, so a stopped batch can still offer to
  // use the files that were finished. The relink buttons need a response and belong to copies
  // beside the originals alone; each hides itself if it has nothing to replace.
  const footer =
    status === 'idle' ? (
      <>
        <StudioButton onClick={onCancel}>{t('common.cancel', '取消')}</StudioButton>
        <StudioButton variant="primary" disabled={paths.length === 0 || Boolean(recipeProblem(choice))} onClick={start}>
          {t('transcode.dialog.start', '开始优化转码 ({count} 项)', { count: paths.length })}
        </StudioButton>
      </>
    ) : status === 'running' ? (
      <StudioButton variant="danger" onClick={run.cancel}>
        {t('transcode.dialog.cancel', '取消转码')}
      </StudioButton>
    ) : (
      <>
        <StudioButton variant="primary" onClick={showResults}>
          <FolderOpen />
          {t('webExport.reveal', '打开所在文件夹')}
        </StudioButton>
        {choice.outputMode === 'sibling_copy' && response && (
          <>
            <RelinkButton projectRoot={projectRoot} results={response.results} />
            <RelinkButton projectRoot={projectRoot} results={response.results} replacesEarlier />
          </>
        )}
        <StudioButton autoFocus onClick={onCancel}>
          {t('common.finish', '完成')}
        </StudioButton>
      </>
    );
  return (
    <DialogWindow
      title={t('transcode.dialog.title', '媒体资产 Web 优化转码')}
      icon={<Sparkles />}
      titleExtra={
        hardware && (
          <span className={clsx('studio-badge', hardware.hasGpuAcceleration && 'is-accent')}>
            {translateReport(hardware.gpuDescription) ||
              t(`transcode.dialog.${hardware.hasGpuAcceleration ? 'gpu_ready' : 'cpu'}`)}
          </span>
        )
      }
      width={620}
      height="fit-content"
      maskClosable={status !== 'running'}
      escClosable={status !== 'running'}
      onClose={onCancel}
      footer={footer}
    >
      <div className="media-dialog">
        <p className="text-muted">
          {t('transcode.dialog.subtitle', '为 Web / H5 / 小程序深度压制关键帧、faststart、WebP 及音频标准化')}
        </p>
        {status === 'idle' ? <BatchChoices {...{ paths, choice }} onChange={change} /> : <BatchProgress {...state} />}
      </div>
    </DialogWindow>
  );
}

/** The settings of the batch: the project's shared ones, overridden by the author's changes here. */
function useBatchChoice(projectRoot: string, onUnreadable: () => void) {
  // Null until the project's recipe has been read. The defaults are shown in the meantime.
  const [shared, setShared] = useState<BuildTranscodeSelection | null>(null);
  // Holds just what was changed in this dialog. It is kept apart from `shared`, so that a recipe
  // that arrives late doesn't undo an edit made before it.
  const [own, setOwn] = useState<Partial<BatchChoice>>({});
  // An effect event sees the latest `onUnreadable` without being a dependency, so a new callback
  // from the parent doesn't load the recipe again. If loading fails, the author is told and the
  // dialog closes, instead of going on with the defaults.
  const stop = useEffectEvent((error: Error) => {
    notify('error', error);
    onUnreadable();
  });
  useEffect(() => void loadSharedTranscodeRecipe(projectRoot).then(setShared, stop), [projectRoot]);
  const { preset, custom } = shared ?? DEFAULT_TRANSCODE_SELECTION;
  // `own` is spread last and wins key by key. An edit to the bitrate brings the whole `custom`
  // object, so from then on the resolution comes from there too.
  const choice: BatchChoice = {
    preset,
    // Only the values that this dialog shows are taken from the shared settings.
    custom: { ...DEFAULT_CUSTOM_RECIPE, resolution: custom.resolution, bitrate: custom.bitrate },
    outputMode: 'sibling_copy',
    targetDir: 'build/transcoded',
    ...own,
  };
  return { choice, change: (patch: Partial<BatchChoice>) => setOwn({ ...own, ...patch }) };
}

/**
 * Asks once, when the dialog opens. Null stands for both an answer that is still awaited and a
 * failed probe.
 */
function useHardware(): HardwareProbeResult | null {
  const [hardware, setHardware] = useState<HardwareProbeResult | null>(null);
  useEffect(() => {
    // If the probe fails, only the hardware badge is missing. The batch itself reports what is wrong.
    getProjectBridge()
      .probeHardware()
      .then(setHardware, () => setHardware(null));
  }, []);
  return hardware;
}
