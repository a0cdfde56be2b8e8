/** Converts a submission's media, and shows the progress as for an export. */
import clsx from 'clsx';
import { Cpu } from 'lucide-react';
import { useEffect, useState } from 'react';
import { PackagingProgressPanel } from '#studio/layout/export/PackagingProgressPanel.tsx';
import { type RunState, success, usePackagingRun } from '#studio/layout/export/usePackagingRun.ts';
import { type TextValues, translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import type { HardwareProbeResult } from '#studio/platform/desktopBridge.ts';
import type { OnTranscodeProgress } from './transcode.ts';

/**
 * The only step. Its key is the same as the `stage` that `run` reports below.
 */
const TRANSCODE_STEPS = [{ key: 'transcoding', labelKey: 'packaging.step.submission' }];

const text = (key: string, values?: TextValues) => translate(`templateSubmission.${key}`, '', values);

/**
 * Returns `run`, which converts, and `panel`, the props for `AssetTranscodePanel`, or undefined
 * when there is nothing to show.
 */
export function useAssetTranscode() {
  const packaging = usePackagingRun();
  const [hardware, setHardware] = useState<HardwareProbeResult>();
  // If the main process doesn't answer, the encoder's name is not shown.
  useEffect(() => void globalThis.vantoroDesktop?.project.probeHardware().then(setHardware, () => undefined), []);

  // Ties two results together: the caller's promise settles with what `execute` gives, while the
  // packaging run gets only titles and log lines for the panel.
  const run = <Result,>(execute: (report: OnTranscodeProgress) => Promise<Result>) =>
    new Promise<Result>((resolve, reject) => {
      void packaging.start({
        async run(show) {
          show({
            stage: 'transcoding',
            title: text('transcode_begins'),
            log: { kind: 'info', text: text('transcode_how') },
          });
          // Turns each report into a percentage: 3 of 8 is 37.5, shown as 38. A total of 0 gives 0
          // instead of dividing by zero. Without a current file, the detail and the log line are
          // left out.
          const work = execute(({ current, total, currentFile }) =>
            show({
              percent: total > 0 ? Math.round((current / total) * 100) : 0,
              title: text('phase_transcoding', { current, total }),
              ...(currentFile && {
                detail: currentFile,
                log: { kind: 'info', text: text('transcode_file', { current, total, file: currentFile }) },
              }),
            }),
          );
          // Caller and packaging run follow the same promise. The caller gets the result or the
          // original error, and the await below lets the run see the failure too, so that it can
          // show it.
          work.then(resolve, reject);
          await work;
          return { title: text('transcode_done'), log: success(text('transcode_ready')) };
        },
        cancelled: { status: 'error', title: text('transcode_cancelled') },
        failed: (reason) => ({ title: text('transcode_failed'), log: { kind: 'error', text: reason } }),
      });
    });

  // After success the panel goes away. It stays after a failure and after cancelling, which also
  // ends in 'error', so the author can read the log.
  const isShown = packaging.status === 'running' || packaging.status === 'error';
  return { panel: isShown ? { state: packaging, hardware } : undefined, run };
}

export function AssetTranscodePanel({
  state,
  hardware,
}: {
  state: RunState;
  hardware: HardwareProbeResult | undefined;
}) {
  // The panel is shown only while running or after an error, so everything that isn't running is
  // labelled as broken.
  const isRunning = state.status === 'running';
  const tag = 'flex items-center gap-1 rounded-sm px-1.5 py-0.5';
  return (
    <div className="flex h-64 flex-none flex-col gap-2 rounded-md border border-line p-3 [&>.packaging-log]:flex-1">
      <div className="flex justify-end gap-2 text-xs">
        {hardware && (
          <span className={clsx(tag, 'bg-raised', hardware.hasGpuAcceleration ? 'text-ok' : 'text-muted')}>
            <Cpu size={12} aria-hidden />
            {translateReport(hardware.gpuDescription) || text('transcode_cpu')}
          </span>
        )}
        <span className={clsx(tag, isRunning ? 'bg-accent-soft text-accent' : 'bg-err-soft text-err')}>
          {text(isRunning ? 'transcode_running' : 'transcode_broken')}
        </span>
      </div>
      <PackagingProgressPanel steps={TRANSCODE_STEPS} run={state} hasLogHeader={false} />
    </div>
  );
}
