/*
 * Shows the app version and the update state, and lets the user check for, download and install an
 * update through the desktop bridge. useUpdater holds all the state: the bridge's answers and
 * pushed statuses go in, and the texts and actions for the rows and buttons come out. AboutWindow
 * and AboutCard each call it once and pass the result to both parts, so these agree. Without the
 * bridge, the version reads "Web Preview" and checking is disabled.
 */
import { useEffect, useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import type { UpdateStatus } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { failureReason } from '#studio/auth/outage.ts';

const INTRODUCTION =
  'Vantoro.AI Studio 提供从剧本结构编排、节点编辑到模拟试玩的一体化创作流程，帮助团队高效产出可导出、可回放、可持续迭代的互动影游作品。';

/**
 * The satisfies clause demands a label for each known phase, while the wider Record type allows a
 * lookup with a phase that is not listed.
 */
const UPDATE_PHASE_LABEL: Record<string, string> = {
  idle: '未检查更新',
  checking: '正在检查更新…',
  available: '发现新版本',
  'not-available': '当前已是最新版本',
  downloading: '正在下载更新…',
  downloaded: '更新已下载，准备安装',
  error: '更新检查失败',
} satisfies Record<UpdateStatus['phase'], string>;

/**
 * Builds one line from label, version and progress, and appends the reason if the status has a
 * message. For example, phase downloading with version 1.5.0 and percent 45.4 gives "正在下载更新…
 * v1.5.0 (45%)". Null gets the text for the web.
 */
export function formatUpdateMessage(status: UpdateStatus | null): string {
  if (!status) return translate('update.desktop_only', '仅桌面端支持自动更新检查。');
  const { phase, version, percent, message } = status;
  const progress =
    phase === 'downloading' && typeof percent === 'number'
      ? ` (${Math.min(100, Math.max(0, Math.round(percent)))}%)`
      : '';
  const known = UPDATE_PHASE_LABEL[phase];
  // Translation keys use an underscore, so not-available is looked up as update.not_available.
  const label = known ? translate(`update.${phase.replace('-', '_')}`, known) : translate('update.unknown', '未知状态');
  const state = `${label}${version ? ` v${version}` : ''}${progress}`;
  return message
    ? translate('common.labelled', '{label}：{value}', { label: state, value: failureReason(message) })
    : state;
}

/** Shows the running version and whether there is a newer one, in a dialog or embedded in the settings. */
export function AboutDialog({
  open,
  embedded = false,
  onCancel,
}: {
  open: boolean;
  embedded?: boolean;
  onCancel: () => void;
}) {
  // Embedded wins over open. While nothing is shown, useUpdater is not mounted either, so a
  // reopened window asks the bridge again.
  if (!open && !embedded) return null;
  return embedded ? <AboutCard /> : <AboutWindow onClose={onCancel} />;
}

function AboutWindow({ onClose }: { onClose: () => void }) {
  const { t } = useLanguage();
  const updater = useUpdater();
  return (
    <DialogWindow
      title={t('update.about', '关于 Vantoro.AI Studio')}
      width={560}
      height="fit-content"
      onClose={onClose}
      footer={
        <>
          <UpdateButtons updater={updater} />
          <StudioButton variant="ghost" onClick={onClose}>
            {t('common.close', '关闭')}
          </StudioButton>
        </>
      }
    >
      <p className="mb-2 text-base font-medium">{t('update.subtitle', '互动影游创作与调试工作台')}</p>
      <p className="mb-4 text-muted">{t('update.introduction', INTRODUCTION)}</p>
      <UpdateRows updater={updater} />
    </DialogWindow>
  );
}

function AboutCard() {
  const { t } = useLanguage();
  const updater = useUpdater();
  return (
    <section className="mb-6">
      <h3 className="text-lg font-semibold">{t('update.about', '关于 Vantoro.AI Studio')}</h3>
      <p className="mb-4 text-muted">{t('update.subtitle', '互动影游创作与调试工作台')}</p>
      <UpdateRows updater={updater} />
      <div className="mt-3 flex gap-2">
        <UpdateButtons updater={updater} />
      </div>
    </section>
  );
}

/**
 * The status role makes this a live region, so screen readers announce a changed line.
 */
function UpdateRows({ updater: { version, line } }: { updater: Updater }) {
  const { t } = useLanguage();
  return (
    <SettingsGroup>
      <SettingsRow
        title={t('update.version', '产品版本')}
        control={<span className="text-muted tabular-nums">{version}</span>}
      />
      <SettingsRow title={t('update.status', '更新状态')} desc={<span role="status">{line}</span>} />
    </SettingsGroup>
  );
}

/**
 * The promises can be dropped here, since check and install catch the bridge's failures themselves
 * and report them in the status line.
 */
function UpdateButtons({ updater: { canCheck, isChecking, check, install } }: { updater: Updater }) {
  const { t } = useLanguage();
  return (
    <>
      <StudioButton disabled={!canCheck} loading={isChecking} onClick={() => void check()}>
        {isChecking ? t('update.is_checking', '检查中…') : t('update.check', '检查更新')}
      </StudioButton>
      {install && (
        <StudioButton variant="primary" onClick={() => void install()}>
          {t('update.install', '立即安装更新')}
        </StudioButton>
      )}
    </>
  );
}

type Updater = ReturnType<typeof useUpdater>;

/**
 * Connects the component to the desktop bridge. The status is what the bridge reports; failure is
 * the text of the last check or installation that went wrong.
 */
function useUpdater() {
  const bridge = globalThis.vantoroDesktop;
  const [version, setVersion] = useState('');
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  const [isChecking, setIsChecking] = useState(false);
  const [failure, setFailure] = useState('');

  useEffect(() => {
    if (!bridge) return undefined;
    let isShown = true;
    // Wraps a callback so that an answer arriving after the unmount is ignored.
    const whileShown =
      <T,>(use: (answer: T) => void) =>
      (answer: T) =>
        isShown && use(answer);
    const reportFailure = whileShown(() =>
      setStatus({ phase: 'error', message: translate('update.unreadable', '无法获取版本与更新状态') }),
    );
    bridge.getAppVersion().then(whileShown(setVersion), reportFailure);
    // A status may be pushed before this answer arrives. It is the newer one, so the answer is
    // used only while there is no status yet.
    bridge.getUpdateStatus().then(
      whileShown((current) => setStatus((newer) => newer ?? current)),
      reportFailure,
    );
    const unsubscribe = bridge.onUpdateStatus((next) => {
      setStatus(next);
      // Any phase but these two means that the work has ended, so the button is released.
      if (next.phase !== 'checking' && next.phase !== 'downloading') setIsChecking(false);
    });
    return () => {
      isShown = false;
      unsubscribe();
    };
  }, [bridge]);

  // Checks and, if there is an update, starts the download at once. Failures are shown instead of
  // thrown.
  async function check(): Promise<void> {
    if (!bridge) return;
    setFailure('');
    setIsChecking(true);
    try {
      const found = await bridge.checkForUpdate();
      if (found.phase === 'error') {
        setFailure(found.message ? failureReason(found.message) : translate('update.check_failed', '检查更新失败'));
      }
      // The finally block below runs on this return too and ends the loading state.
      if (found.phase !== 'available') return;
      const started = await bridge.startAppUpdate();
      if (!started.started) {
        const { error } = started;
        setFailure(error ? errorText(error) : translate('update.not_started', '启动下载失败，请稍后再试'));
      }
    } catch {
      setFailure(translate('update.check_offline', '检查更新失败，请检查网络后重试'));
    } finally {
      setIsChecking(false);
    }
  }

  // If the bridge does not confirm the installation, the user is asked to restart by hand.
  async function install(): Promise<void> {
    setFailure('');
    try {
      const isInstalling = await bridge?.quitAndInstallUpdate();
      if (!isInstalling) setFailure(translate('update.not_installing', '安装未启动，请手动重启应用后重试'));
    } catch {
      setFailure(translate('update.install_failed', '安装更新失败，请稍后重试'));
    }
  }

  // A failure text covers the status until the next check or installation clears it. The version
  // is "-" until the bridge has answered. An undefined install hides its button, so installing is
  // offered only after the download.
  return {
    version: bridge ? (version ? `v${version}` : '-') : 'Web Preview',
    line: failure || formatUpdateMessage(status),
    canCheck: Boolean(bridge),
    isChecking,
    check,
    install: bridge && status?.phase === 'downloaded' ? install : undefined,
  };
}
