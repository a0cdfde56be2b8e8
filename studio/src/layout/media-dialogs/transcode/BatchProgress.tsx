/*
 * Shows a batch once it has been started: the current file or the final status, a progress bar,
 * the log, and the change in size if all went well. It only reads the `BatchState` that `BatchRun`
 * publishes, and is drawn again whenever that changes. The log is scrolled to its end with each
 * new entry, so the latest line stays in view.
 */
import { useEffect, useRef } from 'react';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { TranscodeBatchResult } from '#studio/platform/desktopBridge.ts';
import { type BatchState, megabytes } from './BatchRun.ts';

/**
 * Keyed by the `kind` of a log entry, so a new kind needs its class here too.
 */
const LOG_LOOKS = { info: 'text-muted', success: 'text-ok', warn: 'text-warn', error: 'text-err' };

export function BatchProgress({ status, percent, fileTitle, speedLine, log, response }: BatchState) {
  const { t } = useLanguage();
  const lines = useRef<HTMLDivElement>(null);
  // `BatchRun` makes a new array for each entry, and that is what triggers this effect; an entry
  // pushed into the old array would not scroll the log. The effect runs after the new line is in
  // the page, so `scrollHeight` already includes it.
  useEffect(() => {
    lines.current!.scrollTop = lines.current!.scrollHeight;
  }, [log]);
  // While running, the general text stands in until the first report brings a `fileTitle`.
  // Afterwards the status itself is the translation key, except that `error` uses `stopped`.
  const isRunning = status === 'running';
  return (
    <>
      <div className="flex items-baseline gap-3">
        <strong className="min-w-0 flex-1 truncate font-semibold" role="status">
          {isRunning
            ? fileTitle || t('transcode.run.busy', '正在转码中...')
            : t(`transcode.run.${status === 'error' ? 'stopped' : status}`)}
        </strong>
        <span className="text-xs text-faint tabular-nums">{speedLine}</span>
        <span className="tabular-nums">{percent}%</span>
      </div>
      <ProgressBar percent={percent} tone={status === 'done' ? 'ok' : status === 'error' ? 'err' : 'busy'} />
      <div ref={lines} className="transcode-log" role="log">
        {log.map(({ time, text, kind }, index) => (
          <p key={index} className={LOG_LOOKS[kind]}>
            <span className="text-faint">[{time}]</span> {text}
          </p>
        ))}
      </div>
      {status === 'done' && response && <Savings {...response} />}
    </>
  );
}

/**
 * The percentage is negative if the files grew: 35 is shown as 35% saved, -12 as 12% grown in the
 * warning colour. Zero counts as saved.
 */
function Savings({ totalOriginalSize, totalOptimizedSize, totalSavedPercent: saved }: TranscodeBatchResult) {
  const { t } = useLanguage();
  const figure = (label: string, value: string, look = '') => (
    <p className="flex flex-col items-center">
      <span className="text-xs text-muted">{label}</span>
      <strong className={`text-lg font-semibold tabular-nums ${look}`}>{value}</strong>
    </p>
  );
  return (
    <div className="media-dialog-box flex items-center justify-around">
      {figure(t('transcode.result.before', '原文件总体积'), megabytes(totalOriginalSize))}
      <span className="text-faint">➔</span>
      {figure(t('transcode.result.after', '优化后体积'), megabytes(totalOptimizedSize))}
      {saved >= 0
        ? figure(
            t('transcode.result.change', '体积变化'),
            t('transcode.result.saved', '已缩减 {percent}%', { percent: saved }),
            'text-ok',
          )
        : figure(
            t('transcode.result.change', '体积变化'),
            t('transcode.result.grown', '增加 {percent}%', { percent: -saved }),
            'text-warn',
          )}
    </div>
  );
}
