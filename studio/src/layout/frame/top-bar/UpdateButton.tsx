/*
 * Draws a button for the update's phase: download, progress or install, and nothing for other
 * phases. A click runs a step, which asks the desktop bridge to act, while the phase itself comes
 * back through the status hook. Each step is also followed for errors, since a download can fail
 * long after it was started. Installing is confirmed in a dialog first.
 */
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { failureReason } from '#studio/auth/outage.ts';
import { notify } from '#studio/components/notice.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useUpdateStatus } from '#studio/platform/useUpdateStatus.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';

/** Offers to download a newer version of the studio, and then to install it. Hidden while there is none. */
export function UpdateButton() {
  const { t } = useLanguage();
  const status = useUpdateStatus();

  if (status?.phase === 'available') {
    // Version "2.0.0" gives " v2.0.0" after the label. Without a version the label stands alone.
    const version = status.version ? ` v${status.version}` : '';
    return (
      <StudioButton
        size="compact"
        className="update-button"
        title={t('topbar.update.title', '发现新版本')}
        onClick={() => void takeStep(download)}
      >
        {t('topbar.update.action', '更新') + version}
      </StudioButton>
    );
  }
  if (status?.phase === 'downloading') {
    // No percentage yet counts as 0. The background uses the exact value and the text a rounded
    // one: 41.6 fills 41.6% and reads 42%.
    const percent = status.percent ?? 0;
    return (
      <StudioButton
        size="compact"
        disabled
        className="update-button is-downloading"
        style={{ backgroundSize: `${percent}% 100%` }}
        title={t('topbar.update.downloading', '正在下载更新…')}
      >
        {t('topbar.update.downloading_short', '下载中')} {Math.round(percent)}%
      </StudioButton>
    );
  }
  if (status?.phase !== 'downloaded') return null;
  const confirmInstall = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      title: t('topbar.update.install_title', '更新并重启'),
      message: t('topbar.update.install_message', '即将关闭 Vantoro.AI Studio 并安装新版本。'),
      detail: t('topbar.update.install_detail', '安装完成后请重新打开应用。'),
      confirmLabel: t('topbar.update.install_confirm', '关闭并安装'),
      cancelLabel: t('topbar.update.install_cancel', '取消'),
      onConfirm: () => void takeStep(install),
    });
  return (
    <StudioButton
      size="compact"
      className="update-button"
      title={t('topbar.update.ready_title', '已下载，点击安装')}
      onClick={confirmInstall}
    >
      {t('topbar.update.install_action', '安装')}
    </StudioButton>
  );
}

type Step = () => Promise<void>;

/**
 * Resolves once the download has started, not when it is complete. An answer that it didn't start
 * becomes an error with the given reason. No answer at all passes without one.
 */
const download: Step = async () => {
  const answer = await globalThis.vantoroDesktop?.startAppUpdate();
  if (answer && !answer.started) throw new Error(answer.error);
};

/**
 * Stricter than the download: anything but a truthy answer counts as a failure, a missing bridge
 * included.
 */
const install: Step = async () => {
  if (await globalThis.vantoroDesktop?.quitAndInstallUpdate()) return;
  throw new Error(translate('update.not_installing', '安装未启动，请手动重启应用后重试'));
};

/** Downloads or installs the update. A failure can hide the button, so a notice gives the reason and a way to retry. */
async function takeStep(step: Step): Promise<void> {
  // A retry goes through takeStep again, so it gets a subscription of its own.
  const tellFailure = (message = '') =>
    notify('error', translate('topbar.update.failed', '更新失败：{reason}', { reason: failureReason(message) }), {
      action: { label: translate('common.retry', '重试'), run: () => void takeStep(step) },
    });
  // Subscribes before the step runs, so that a status sent during it isn't missed.
  const stopFollowing = globalThis.vantoroDesktop?.onUpdateStatus(({ phase, message }) => {
    // Other phases don't end this step. They may come from another screen that looks for updates at the same time.
    if (phase !== 'error' && phase !== 'downloaded') return;
    // A finished step stops listening, else a later error of some other update check would be
    // reported as its own.
    stopFollowing?.();
    if (phase === 'error') tellFailure(message);
  });
  try {
    await step();
  } catch (error) {
    // The step itself failed, so no status is awaited. Left subscribed, this attempt could add a
    // second notice when a retry reports an error.
    stopFollowing?.();
    tellFailure(errorText(error));
  }
}
