/*
 * Holds the shared pieces from which the file viewers are built: a bar with a title and actions,
 * buttons for it, and the placeholders for loading, failure and oversized files. The pieces keep
 * no state of their own; callers pass in the file and the handlers. The buttons build on
 * `BarButton`, whose default look a caller can replace through props.
 */
import { CircleAlert, FolderOpen, LoaderCircle, RefreshCw } from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import { StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { showInFileManager } from '#studio/layout/assets/fileActions.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';

/**
 * `LocateButton` joins the two with a slash, so `relativePath` must not start with one.
 */
export interface ProjectFileProps {
  projectRoot: string;
  relativePath: string;
}

interface ViewerBarProps {
  icon: ReactNode;
  relativePath: string;
  /** A name to show in place of the file's own. */
  name?: string;
  badge?: string;
  /** Shown after the badge. */
  facts?: ReactNode;
  /** Buttons, on the right. */
  children: ReactNode;
}

/**
 * The tooltip holds the full relative path even when `name` replaces the file name, so the real
 * file can still be identified. The fallback applies to a missing `name`, not to an empty one.
 */
export function ViewerBar({ icon, relativePath, name, badge, facts, children }: ViewerBarProps) {
  return (
    <header className="viewer-bar">
      {icon}
      <strong title={relativePath}>{name ?? fileNameOf(relativePath)}</strong>
      {badge && <span className="studio-badge">{badge}</span>}
      {facts}
      <div className="viewer-actions">{children}</div>
    </header>
  );
}

/**
 * The props are spread last, so a caller's `variant` or `size` wins over the defaults. `TooLarge`
 * relies on this.
 */
export const BarButton = (props: StudioButtonProps) => <StudioButton variant="ghost" size="compact" {...props} />;

/** The style that colours the track of a slider up to its thumb. */
export const filledTo = (fraction: number) => ({ '--range-fill': `${fraction * 100}%` }) as CSSProperties;

/**
 * `title` changes just the tooltip; the visible label stays the same.
 */
export function RefreshButton({ title, onClick }: { title?: string; onClick: () => void }) {
  const label = useLanguage().t('common.refresh', '刷新');
  return (
    <BarButton title={title ?? label} onClick={onClick}>
      <RefreshCw />
      {label}
    </BarButton>
  );
}

/**
 * `look` is spread before `title` and `onClick`, so a caller can change the appearance but not
 * what the button says on hover or does.
 */
export function LocateButton({ projectRoot, relativePath, ...look }: ProjectFileProps & StudioButtonProps) {
  const { t } = useLanguage();
  return (
    <BarButton
      {...look}
      title={t('common.reveal_in_os', '在文件管理器中定位')}
      onClick={() => showInFileManager({ path: `${projectRoot}/${relativePath}`, isDir: false })}
    >
      <FolderOpen />
      {t('common.locate', '定位')}
    </BarButton>
  );
}

export function ViewerLoading({ children }: { children: string }) {
  return (
    <div className="viewport-placeholder is-late" role="status" aria-busy>
      <LoaderCircle size={20} className="animate-spin" />
      <p>{children}</p>
    </div>
  );
}

/**
 * A `detail` equal to the title is left out, so the same sentence is not shown twice. The retry
 * button needs a handler: without `onRetry` there is none.
 */
export function ViewerFailure({ title, detail, onRetry }: { title: string; detail: string; onRetry?: () => void }) {
  const { t } = useLanguage();
  return (
    <div className="viewport-placeholder" role="alert">
      <CircleAlert size={28} strokeWidth={1.5} className="text-err" />
      <strong>{title}</strong>
      {detail !== title && <p className="max-w-120 wrap-anywhere select-text">{detail}</p>}
      {onRetry && (
        <StudioButton className="mt-3" onClick={onRetry}>
          <RefreshCw />
          {t('common.retry', '重试')}
        </StudioButton>
      )}
    </div>
  );
}

/** Shown in place of a file that is too large for the page. */
export function TooLarge({ message, ...file }: ProjectFileProps & { message: string }) {
  // The remaining props name the file for `LocateButton`, so it can still be found in the file
  // manager. `variant` and `size` pass through it to `BarButton` and replace the compact look of
  // the bar.
  return (
    <div className="viewport-placeholder">
      <p>{message}</p>
      <LocateButton {...file} variant="secondary" size="default" className="mt-3" />
    </div>
  );
}
