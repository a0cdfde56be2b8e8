/*
 * Draws the state of a run as a row of steps, a progress bar and a log. It keeps no progress of
 * its own: the stage picks the current step, while the percentage, texts and log entries come
 * straight from the run. The log is a separate memoized component, so that progress updates need
 * not redraw its lines.
 */
import clsx from 'clsx';
import { Check, LoaderCircle } from 'lucide-react';
import { memo, useLayoutEffect, useRef } from 'react';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { PackagingStep } from '#studio/state/export/packagingJob.ts';
import type { PackagingLogEntry, RunState } from './usePackagingRun.ts';

interface PackagingProgressPanelProps {
  steps: PackagingStep[];
  run: RunState;
  /**
   * When false, hides the log's heading together with the entry count, but not the log.
   */
  hasLogHeader?: boolean;
}

export function PackagingProgressPanel({ steps, run, hasLogHeader = true }: PackagingProgressPanelProps) {
  const { t } = useLanguage();
  const { status, stage, percent, title, detail, logs } = run;
  // A stage that matches no step gives -1, which is raised to 0, so the first step counts as
  // current. If the stage is the third step, current is 2 and steps 0 and 1 are ticked.
  const current = Math.max(
    0,
    steps.findIndex(({ key }) => key === stage),
  );
  return (
    <>
      <ol className="packaging-steps">
        {steps.map(({ key, labelKey }, index) => {
          // Success ticks the last step too, though no step follows it. After an error or a
          // cancellation the earlier ticks stay, and no step is marked as active.
          const isDone = status === 'done' || index < current;
          const isActive = status === 'running' && index === current;
          return (
            <li key={key} className={clsx(isDone && 'is-done')} aria-current={isActive ? 'step' : undefined}>
              <i>{isDone ? <Check /> : index + 1}</i>
              {t(labelKey)}
            </li>
          );
        })}
      </ol>
      <div className="packaging-progress">
        <header>
          {status === 'running' && <LoaderCircle className="animate-spin" />}
          <strong title={title}>{title}</strong>
          <span>{percent}%</span>
        </header>
        <ProgressBar percent={percent} tone={status === 'done' ? 'ok' : status === 'error' ? 'err' : 'busy'} />
        <p>{detail}</p>
        {run.buildsLauncher && (
          <p className="packaging-wait">
            {t('packaging.dialog.first_build', '首次导出时要先构建启动程序，可能需要一两分钟；以后的导出不必再等。')}
          </p>
        )}
      </div>
      <Log entries={logs} hasHeader={hasLogHeader} />
    </>
  );
}

/**
 * memo compares the entries by identity, so the array must be replaced when a line is added.
 * Pushing into the old one would leave the new line out.
 */
const Log = memo(function Log({ entries, hasHeader }: { entries: PackagingLogEntry[]; hasHeader: boolean }) {
  const { t } = useLanguage();
  const lines = useRef<HTMLDivElement>(null);
  // Runs after the new lines are in the DOM but before the browser paints, so scrollHeight already
  // includes them and the view doesn't jump.
  useLayoutEffect(() => {
    if (entries.length > 0) lines.current?.scrollTo({ top: lines.current.scrollHeight });
  }, [entries]);
  return (
    <section className="packaging-log">
      <header hidden={!hasHeader}>
        {t('packaging.dialog.log_title', '打包构建日志')}
        <span>{t('packaging.dialog.log_count', '{count} 条', { count: entries.length })}</span>
      </header>
      <div ref={lines} role="log">
        {entries.length === 0 && <em>{t('packaging.dialog.log_waiting', '等待任务启动...')}</em>}
        {entries.map(({ time, text, kind }, index) => (
          <p key={index} className={`is-${kind}`}>
            <time>[{time}]</time>
            {text}
          </p>
        ))}
      </div>
    </section>
  );
});
