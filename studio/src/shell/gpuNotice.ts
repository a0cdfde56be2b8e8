import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';

/** Says why everything has become slow: the graphics driver failed, and only a restart brings acceleration back. */
export function installGpuDegradedNotice(): void {
  const bridge = globalThis.vantoroDesktop;
  bridge?.onGpuCompositingDegraded(() => {
    pushLog(
      'warn',
      translate(
        'shell.gpu_notice',
        '[显卡] 显卡驱动多次异常，已自动切换到软件渲染以避免界面黑屏。界面与试玩会明显变慢，重启应用可恢复硬件加速。',
      ),
    );
    try {
      dialogRegistry.open('builtin.dialog.confirm', {
        title: translate('common.gpu_title', '已切换到软件渲染'),
        message: translate('common.gpu_message', '检测到显卡驱动多次异常，已自动切换到软件渲染，避免界面卡死在黑屏。'),
        detail: translate(
          'common.gpu_detail',
          '软件渲染下界面和试玩预览会明显变慢，且本次运行内不会自动切回硬件加速，重启应用即可恢复。',
        ),
        confirmLabel: translate('common.gpu_restart', '立即重启'),
        cancelLabel: translate('common.gpu_later', '稍后'),
        onConfirm: () => void bridge.relaunchApp(),
      });
    } catch {
      // Dialogs aren't ready yet: the log line is enough.
    }
  });
}
