import type { Studio } from './studio.ts';

/** Makes a page draw everything anew, since its picture was lost with the GPU process. */
const REPAINT = `{
  const { style } = document.documentElement;
  style.opacity = '0.999';
  requestAnimationFrame(() => (style.opacity = ''));
}`;

/** Reports crashes, and tells the pages once if the browser has stopped drawing with the graphics card. */
export function watchProcesses({
  runtime: { app },
  windows,
  crashes,
  isGpuDisabled,
  refreshGpuFeatures,
}: Studio): void {
  let gpuCrashCount = 0;
  let gpuCompositingDegraded = false;

  app.on('child-gone', ({ type, name, reason, exitCode }) => {
    if (type !== 'GPU') {
      if (reason === 'clean-exit') return;
      const detail = { childType: type, serviceName: name, name };
      const message = `${type} 子进程退出：${name}`;
      void crashes.reportCrash({ kind: 'utility-process-gone', reason, exitCode, message, detail });
      return;
    }
    gpuCrashCount++;
    console.warn(`[main] GPU 进程异常或显卡驱动重置（第 ${gpuCrashCount} 次），自动恢复图形渲染表面:`, reason);
    const message = `GPU 进程退出（累计 ${gpuCrashCount} 次）`;
    void crashes.reportCrash({ kind: 'gpu-process-gone', reason, exitCode, message, detail: { gpuCrashCount } });
    // Fails if the page is closing, which is fine.
    for (const window of windows.allWindows) window.run(REPAINT).catch(() => {});
  });

  app.on('gpu-changed', () => {
    void refreshGpuFeatures().then(({ gpu_compositing: status = 'enabled' }) => {
      if (isGpuDisabled || gpuCompositingDegraded || status.startsWith('enabled')) return;
      gpuCompositingDegraded = true;
      console.warn('[main] GPU 合成已降级为软件渲染，本次运行不会自动恢复，需重启应用');
      void crashes.reportCrash({
        kind: 'gpu-compositing-degraded',
        reason: 'fallback-to-software-compositing',
        message: `Chromium 已降级到软件合成（GPU 进程累计崩溃 ${gpuCrashCount} 次）`,
        detail: { gpuCrashCount },
      });
      windows.broadcast('gpu:compositing-degraded');
    });
  });
}
