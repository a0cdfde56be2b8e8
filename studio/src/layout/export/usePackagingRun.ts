import { useEffect, useRef, useState } from 'react';
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import type { PackagingLogLine, PackagingProgressEvent } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { isAndroidPackageCancelled } from '#studio/state/export/packagingJob.ts';

export type RunStatus = 'ready' | 'running' | 'done' | 'error' | 'cancelled';

export interface PackagingLogEntry extends PackagingLogLine {
  time: string;
}

export interface RunState {
  status: RunStatus;
  /** The author has asked to cancel this run. */
  cancelling: boolean;
  stage: string;
  percent: number;
  title: string;
  detail: string;
  logs: PackagingLogEntry[];
  /** Whether the launcher may have to be compiled now, which makes a first export slow. Reset by the next update. */
  buildsLauncher?: boolean | undefined;
  errorMessage?: string;
}

/** An update of the shown progress. Log lines are added, other fields replaced. */
export type RunUpdate = Partial<PackagingProgressEvent> & {
  logs?: PackagingLogLine[];
  status?: RunStatus;
  errorMessage?: string;
};

export interface RunTask {
  /** Runs the export, and returns the last update, which reports its success. */
  run(report: (update: RunUpdate) => void, signal: AbortSignal): Promise<RunUpdate>;
  cancelled: RunUpdate;
  failed(message: string, error: unknown): RunUpdate;
  /** Keeps the percentage from falling, for a run whose stages report overlapping ranges. */
  neverStepsBack?: boolean;
}

const READY: RunState = { status: 'ready', cancelling: false, stage: '', percent: 0, title: '', detail: '', logs: [] };

function applied(state: RunState, { log, logs = log ? [log] : [], title, detail, ...update }: RunUpdate): RunState {
  const time = new Date().toTimeString().slice(0, 8);
  const lines = logs.map((line) => ({ ...line, text: translateReport(line.text), time }));
  const fresh = lines.filter(({ text }, index) => text !== (lines[index - 1] ?? state.logs.at(-1))?.text);
  return {
    ...state,
    buildsLauncher: false,
    ...update,
    title: title === undefined ? state.title : translateReport(title),
    detail: detail === undefined ? state.detail : translateReport(detail),
    logs: fresh.length > 0 ? [...state.logs, ...fresh] : state.logs,
  };
}

export const warning = (text: string): PackagingLogLine => ({ kind: 'warn', text });
export const success = (text: string): PackagingLogLine => ({ kind: 'success', text });

export function cancelledPackage(detail: string): RunUpdate {
  const title = translate('packaging.dialog.cancelled', '已取消打包');
  return { status: 'cancelled', title, detail, log: warning(title) };
}

export type PackagingRun = ReturnType<typeof usePackagingRun>;

/**
 * Runs one export at a time, and holds its progress. A cancelled export counts as running until it has really ended.
 * Closing the dialog cancels the export too.
 */
export function usePackagingRun() {
  const [state, setState] = useState(READY);
  const active = useRef<AbortController>(null);
  useEffect(() => () => active.current?.abort(), []);
  const show = (update: RunUpdate) => setState((shown) => applied(shown, update));

  async function start(task: RunTask): Promise<void> {
    if (active.current) return;
    const { signal } = (active.current = new AbortController());
    let highest = 2;
    setState({
      ...READY,
      status: 'running',
      percent: highest,
      title: translate('packaging.dialog.preparing', '正在准备打包...'),
    });
    const report = (update: RunUpdate) => {
      highest = Math.max(highest, update.percent ?? 0);
      if (!signal.aborted) show(task.neverStepsBack ? { ...update, percent: highest } : update);
    };
    try {
      show({ status: 'done', percent: 100, ...(await task.run(report, signal)) });
    } catch (error) {
      const errorMessage = errorText(error);
      show(
        isAndroidPackageCancelled(error)
          ? task.cancelled
          : { status: 'error', errorMessage, ...task.failed(errorMessage, error) },
      );
    } finally {
      active.current = null;
    }
  }

  function cancel(title: string): void {
    if (!active.current || active.current.signal.aborted) return;
    const detail = translate('packaging.dialog.cancel_wait', '正在停止当前任务并清理临时文件，请稍候。');
    setState((shown) => applied({ ...shown, cancelling: true }, { title, detail, log: warning(title) }));
    active.current.abort();
  }

  return { ...state, start, cancel, reset: () => setState(READY) };
}
