/** The conversion of a submission's media, shown as an export's is. */
import clsx from 'clsx';
import { Cpu } from 'lucide-react';
import { useEffect, useState } from 'react';
import { PackagingProgressPanel } from '#studio/layout/export/PackagingProgressPanel.tsx';
import { type RunState, success, usePackagingRun } from '#studio/layout/export/usePackagingRun.ts';
import type { HardwareProbeResult } from '#studio/platform/desktopBridge.ts';
import type { OnTranscodeProgress } from './transcode.ts';

const TRANSCODE_STEPS = [{ key: 'transcoding', labelKey: 'packaging.step.submission' }];
const BEGINNING = '开始按 H5 默认档转码素材（GPU 优先，失败自动回退 CPU 软编）...';

export function useAssetTranscode() {
  const packaging = usePackagingRun();
  const [hardware, setHardware] = useState<HardwareProbeResult>();
  // Without an answer the encoder just isn't named.
  useEffect(() => void globalThis.vantoroDesktop?.project.probeHardware().then(setHardware, () => undefined), []);

  const run = <Result,>(execute: (report: OnTranscodeProgress) => Promise<Result>) =>
    new Promise<Result>((resolve, reject) => {
      void packaging.start({
        async run(show) {
          show({ stage: 'transcoding', title: '开始转码素材', log: { kind: 'info', text: BEGINNING } });
          const work = execute(({ current, total, currentFile }) =>
            show({
              percent: total > 0 ? Math.round((current / total) * 100) : 0,
              title: `正在转码素材（${current}/${total}）`,
              ...(currentFile && {
                detail: currentFile,
                log: { kind: 'info', text: `[素材优化] (${current}/${total}) ${currentFile}` },
              }),
            }),
          );
          work.then(resolve, reject);
          await work;
          return { title: '素材转码完成', log: success('素材转码完成，准备上传。') };
        },
        cancelled: { status: 'error', title: '转码已取消' },
        failed: (text) => ({ title: '素材转码失败', log: { kind: 'error', text } }),
      });
    });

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
  const isRunning = state.status === 'running';
  const tag = 'flex items-center gap-1 rounded-sm px-1.5 py-0.5';
  return (
    <div className="flex h-64 flex-none flex-col gap-2 rounded-md border border-line p-3 [&>.packaging-log]:flex-1">
      <div className="flex justify-end gap-2 text-xs">
        {hardware && (
          <span className={clsx(tag, 'bg-raised', hardware.hasGpuAcceleration ? 'text-ok' : 'text-muted')}>
            <Cpu size={12} aria-hidden />
            {hardware.gpuDescription || 'CPU 软编'}
          </span>
        )}
        <span className={clsx(tag, isRunning ? 'bg-accent-soft text-accent' : 'bg-err-soft text-err')}>
          {isRunning ? '正在转码' : '转码失败'}
        </span>
      </div>
      <PackagingProgressPanel steps={TRANSCODE_STEPS} run={state} hasLogHeader={false} />
    </div>
  );
}
