/*
 * Tells the user that a new version is running and what changed in it. The hook asks the desktop
 * bridge for a notice and, if one is due, opens a dialog by its id with the version and the notes
 * as props. It never renders the component itself: the dialog registry stands between them.
 */
import { CircleCheck, Sparkles } from 'lucide-react';
import { lazy, Suspense, useEffect } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';

// The viewer is loaded late, since this dialog opens only at the first start of a new version.
const MarkdownViewer = lazy(async () => ({
  default: (await import('#studio/components/markdown/MarkdownViewer.tsx')).MarkdownViewer,
}));

export interface UpdateNoticeDialogProps {
  open: boolean;
  /**
   * Without a version, the title simply has no number beside it.
   */
  version?: string;
  /** Markdown. */
  releaseNotes?: string;
  onCancel: () => void;
}

export function UpdateNoticeDialog({ open, version, releaseNotes, onCancel }: UpdateNoticeDialogProps) {
  const { t } = useLanguage();
  // The language hook has to run before this return, so that the order of hooks is the same
  // whether the dialog is open or not.
  if (!open) return null;
  // Missing and empty notes both lead to the text that there are no details. While the viewer
  // loads, the fallback is null, so the title, the intro and the button are already usable.
  return (
    <DialogWindow
      title={t('update.done', '版本已更新')}
      icon={<CircleCheck className="text-accent" />}
      titleExtra={version && <span className="text-muted tabular-nums">v{version}</span>}
      width={560}
      height="fit-content"
      onClose={onCancel}
      footer={
        <StudioButton variant="primary" onClick={onCancel}>
          {t('onboarding.got_it', '知道了')}
        </StudioButton>
      }
    >
      <p className="mb-3 text-muted">{t('update.news', '以下是本次更新的内容')}</p>
      {releaseNotes ? (
        <Suspense fallback={null}>
          <MarkdownViewer content={releaseNotes} />
        </Suspense>
      ) : (
        <div className="flex flex-col items-center gap-1 py-6 text-center">
          <Sparkles size={24} className="mb-2 text-accent" aria-hidden />
          <p className="text-base">{t('update.no_news', '本次更新暂无详细说明。')}</p>
          <p className="text-muted">{t('update.no_news_desc', '新版本已生效，可直接开始创作。')}</p>
        </div>
      )}
    </DialogWindow>
  );
}

/** Shows the release notes once, at the first start of a new version. */
export function useUpdateNotice(desktopMode: boolean): void {
  useEffect(() => {
    if (!desktopMode) return undefined;
    // The request can't be cancelled, so this flag is checked after the await: an answer that
    // arrives after the unmount, or after desktopMode has changed, opens nothing.
    let isShown = true;
    const show = async () => {
      const notice = await globalThis.vantoroDesktop?.getUpdateNotice();
      // Without the desktop bridge the notice is undefined, which ends here as well.
      if (!notice?.shouldShow || !isShown) return;
      const { version, releaseNotes } = notice;
      dialogRegistry.open('builtin.dialog.updateNotice', { version, releaseNotes, onCancel: () => undefined });
    };
    // If the notice can't be read, the author need not be told.
    show().catch(() => undefined);
    // The void turns the value of the assignment into undefined, as React expects of a cleanup.
    return () => void (isShown = false);
  }, [desktopMode]);
}
