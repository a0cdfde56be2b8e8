/*
 * Stops a render error from spreading beyond the view that threw it. The error goes into the state
 * and is reported, and then either the owner's handler takes over or a message with a retry button
 * is drawn. Retrying clears the state, which mounts the children afresh.
 */
import { TriangleAlert } from 'lucide-react';
import { Component, type ReactNode } from 'react';
import { reportRendererError } from '#studio/diagnostics/crashReporting.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { StudioButton } from './StudioButton.tsx';

interface ViewBoundaryProps {
  children: ReactNode;
  /** Called with the error. If absent, an error message replaces the view. */
  onFailure?: (error: Error) => void;
}

/** Catches the errors of a view, so that the rest of the page keeps working. */
export class ViewBoundary extends Component<ViewBoundaryProps, { error: Error | null }> {
  /**
   * Null means that the children are drawn.
   */
  override state = { error: null };

  static getDerivedStateFromError(error: unknown) {
    // Code can throw values that are not errors, such as a string, and these are wrapped so that
    // the message has an Error to show.
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override componentDidCatch(error: Error): void {
    reportRendererError(error);
    this.props.onFailure?.(error);
  }

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    // With a handler the place stays empty, and the owner decides what follows.
    return this.props.onFailure ? null : <ViewFailure error={error} onRetry={() => this.setState({ error: null })} />;
  }
}

function ViewFailure({ error, onRetry }: { error: Error; onRetry: () => void }) {
  const { t } = useLanguage();
  return (
    <div className="viewport-placeholder h-full" role="alert">
      <TriangleAlert size={28} strokeWidth={1.5} />
      <strong>{t('viewport.failed.title', '这里的内容无法显示')}</strong>
      <p>{errorText(error)}</p>
      <StudioButton className="mt-3" onClick={onRetry}>
        {t('common.retry', '重试')}
      </StudioButton>
    </div>
  );
}
