/*
 * Shows the compile error, the log lines and a footer that clears the log and sets its maximum
 * length. The lines and the limit live in the console log's store, and this panel keeps only view
 * state. Scrolling records whether the reader is near the end, and the layout effect uses that
 * record when new lines arrive. The maximum is edited as a local draft, which reaches the store
 * when the field loses the focus.
 */
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type ConsoleLine, MAX_MAX_LOGS, MIN_MAX_LOGS, useConsoleLog } from '#studio/diagnostics/consoleLog.ts';

/** The log follows new lines while it is scrolled to within this distance of its end. */
const FOLLOW_DISTANCE_PX = 32;

/**
 * Shared by all lines, since creating a formatter costs far more than using one. The h23 cycle
 * shows midnight as 00, not 24.
 */
const clock = new Intl.DateTimeFormat(undefined, { timeStyle: 'medium', hourCycle: 'h23' });

/** Shows what the studio's modules and extensions report, and why the work does not compile. */
export function ConsolePanel({ transpileError }: { transpileError: string | null }) {
  const { t } = useLanguage();
  const { logs, maxLogs, clearLogs, setMaxLogs } = useConsoleLog();
  const stream = useRef<HTMLDivElement>(null);
  // A ref, because a scroll must not render the panel again. It starts as true, so the panel opens
  // at the newest line.
  const isFollowing = useRef(true);

  // Runs before the browser paints, so the new lines don't flash at the old position. The flag
  // still tells where the reader was before they were added.
  useLayoutEffect(() => {
    if (stream.current && isFollowing.current) stream.current.scrollTop = stream.current.scrollHeight;
  }, [logs]);

  return (
    <>
      {transpileError && (
        <p className="console-error" role="alert">
          {t('viewport.console.compile_failed', '编译失败：{error}', { error: transpileError })}
        </p>
      )}
      <div
        ref={stream}
        className="console-stream"
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          // With a height of 1000 and a visible part of 300, a scrollTop of 680 leaves 20 and
          // keeps following. A scrollTop of 600 leaves 100 and stops it, so a reader of older
          // lines isn't pulled away.
          isFollowing.current = scrollHeight - scrollTop - clientHeight < FOLLOW_DISTANCE_PX;
        }}
      >
        {logs.length === 0 && !transpileError && (
          <p className="console-empty">{t('viewport.console.no_output', '（暂无输出）')}</p>
        )}
        {logs.map((line) => (
          <LogLine key={line.id} line={line} />
        ))}
      </div>
      <div className="console-foot">
        {logs.length > 0 && (
          <StudioButton variant="ghost" size="compact" onClick={clearLogs}>
            {t('common.clear', '清空')}
          </StudioButton>
        )}
        <span className="ml-auto tabular-nums" title={t('viewport.console.count_tip', '当前条数 / 最大条数')}>
          {logs.length} / {maxLogs}
        </span>
        <label className="flex items-center gap-1.5" title={t('viewport.console.max_tip', '保留最近多少条（10-5000）')}>
          {t('viewport.console.max_label', '上限')}
          <MaximumField value={maxLogs} onCommit={setMaxLogs} />
        </label>
      </div>
    </>
  );
}

/**
 * Memoized, so a new line doesn't render the others again as long as their line objects stay the
 * same.
 */
const LogLine = memo(function LogLine({ line: { ts, level, msg } }: { line: ConsoleLine }) {
  return (
    <div className={`console-line is-${level}`}>
      <time>{clock.format(ts)}</time>
      <span>{msg}</span>
    </div>
  );
});

/** Sets the log's maximum length when the field loses the focus. */
function MaximumField({ value, onCommit }: { value: number; onCommit: (maximum: number) => void }) {
  // Null means that nothing is being edited and the field shows `value`. An empty string is a real
  // draft, so the field can be emptied while typing.
  const [draft, setDraft] = useState<string | null>(null);
  const commit = () => {
    // An emptied field gives NaN, and `min` and `max` don't stop a typed number outside the range.
    // `onCommit` gets either as it is.
    if (draft !== null) onCommit(Number.parseInt(draft, 10));
    setDraft(null);
  };
  return (
    <input
      className="unity-input"
      type="number"
      min={MIN_MAX_LOGS}
      max={MAX_MAX_LOGS}
      value={draft ?? value}
      onChange={({ target }) => setDraft(target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        // Enter only takes the focus away, so the blur handler remains the single place that
        // commits. While an input method is composing, Enter belongs to that.
        if (event.key === 'Enter' && !isComposing(event)) event.currentTarget.blur();
      }}
    />
  );
}
