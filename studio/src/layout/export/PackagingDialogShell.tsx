/*
 * Frames an export run as one window whose body follows the run's status. While it is 'ready' the
 * caller's settings show; after that the progress panel takes their place, joined by the result on
 * success or a banner with the error message on failure. PackageActions is a footer that callers
 * pass in as the actions, and it switches on the same status, so both need the same run to stay in
 * step. Neither starts a run: the start button comes from the caller.
 */
import { CircleAlert, CircleCheck, FolderOpen, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { PackagingStep } from '#studio/state/export/packagingJob.ts';
import { PackagingProgressPanel } from './PackagingProgressPanel.tsx';
import type { PackagingRun } from './usePackagingRun.ts';

export type SetupTab = 'overview' | 'config';

/**
 * Takes the translate function, so the labels are made anew in the current language on each
 * render.
 */
const setupTabs = (t: TranslateFn) =>
  [
    { value: 'overview', label: t('packaging.dialog.overview_tab', '快速概览') },
    { value: 'config', label: t('packaging.dialog.settings_tab', '详细参数配置') },
  ] as const;

interface PackagingDialogShellProps {
  icon: ReactNode;
  title: string;
  run: PackagingRun;
  steps: PackagingStep[];
  /**
   * The shell draws only the switch, and only while the run is 'ready'. The caller keeps the
   * chosen tab and picks the children to match it.
   */
  tabs?: { value: SetupTab; onChange: (tab: SetupTab) => void } | undefined;
  /** The settings, shown until the start. */
  children: ReactNode;
  /** Stands under the progress of a run that has succeeded. */
  result?: ReactNode;
  actions: ReactNode;
  onClose: () => void;
}

/**
 * The frame of every export: the settings if there are any, then the progress. The author can't close it while the
 * export runs.
 */
export function PackagingDialogShell(props: PackagingDialogShellProps) {
  const { t } = useLanguage();
  const { run, tabs } = props;
  const { status } = run;
  // Covers just the two outcomes that replace the caller's icon. A cancelled run keeps the normal
  // one, like a run that is ready or under way.
  const outcomeIcons = { done: <CircleCheck className="text-ok" />, error: <CircleAlert className="text-err" /> };
  return (
    <DialogWindow
      className="packaging-dialog"
      icon={status === 'done' || status === 'error' ? outcomeIcons[status] : props.icon}
      title={props.title}
      titleExtra={
        status === 'ready' && tabs && <SegmentedControl className="packaging-tabs" options={setupTabs(t)} {...tabs} />
      }
      width={620}
      height="min(600px, 88vh)"
      maskClosable={status !== 'running'}
      escClosable={status !== 'running'}
      onClose={props.onClose}
      footer={props.actions}
    >
      {status === 'ready' ? props.children : <PackagingProgressPanel steps={props.steps} run={run} />}
      {status === 'done' && props.result}
      {status === 'error' && run.errorMessage && <Banner tone="err" text={run.errorMessage} />}
    </DialogWindow>
  );
}

interface PackageActionsProps {
  run: PackagingRun;
  /** The button that starts the run. */
  children: ReactNode;
  openLabel: string;
  onOpen: () => void;
  onRetry: () => void;
  /** Goes back to the settings, since one of them may have made the run fail. */
  onSettings: () => void;
  onClose: () => void;
}

/** The footer of the dialogs that make an app. */
export function PackageActions({
  run,
  children,
  openLabel,
  onOpen,
  onRetry,
  onSettings,
  onClose,
}: PackageActionsProps) {
  const { t } = useLanguage();
  // Serves both as the button's label and as the text handed to run.cancel, so the two read the
  // same.
  const cancelling = t('packaging.dialog.cancelling', '正在取消打包…');
  // There is no default case: a status added later needs its own buttons here, or the footer gets
  // none.
  switch (run.status) {
    case 'ready':
      return (
        <>
          <StudioButton onClick={onClose}>{t('common.cancel', '取消')}</StudioButton>
          {children}
        </>
      );
    // The keys keep React from reusing these buttons for the unkeyed ones of the other states. The
    // next state mounts new buttons, which matters because autoFocus acts only on mounting.
    case 'running':
      return (
        <>
          <StudioButton key="cancel" loading={run.cancelling} onClick={() => run.cancel(cancelling)}>
            {!run.cancelling && <X />}
            {run.cancelling ? cancelling : t('packaging.dialog.cancel_build', '取消打包')}
          </StudioButton>
          <StudioButton key="busy" variant="primary" loading>
            {t('packaging.dialog.packaging', '正在生成中...')}
          </StudioButton>
        </>
      );
    case 'done':
      return (
        <>
          <StudioButton onClick={onOpen}>
            <FolderOpen />
            {openLabel}
          </StudioButton>
          <StudioButton variant="primary" autoFocus onClick={onClose}>
            {t('common.finish', '完成')}
          </StudioButton>
        </>
      );
    // Both endings offer the same ways on. The focus starts on closing, not on the highlighted
    // retry, so a stray key press does not start another run.
    case 'error':
    case 'cancelled':
      return (
        <>
          <StudioButton autoFocus onClick={onClose}>
            {t('common.close', '关闭')}
          </StudioButton>
          <StudioButton onClick={onSettings}>{t('webExport.start_over', '重新设置')}</StudioButton>
          <StudioButton variant="primary" onClick={onRetry}>
            {t('common.retry', '重试')}
          </StudioButton>
        </>
      );
  }
}
