/** The lines of the studio's console. Crash reports include the latest ones. */
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

export interface ConsoleLine {
  id: string;
  /** When the line was written, in milliseconds. */
  ts: number;
  level: 'info' | 'warn' | 'error';
  msg: string;
}

export const DEFAULT_MAX_LOGS = 100;
export const MIN_MAX_LOGS = 10;
export const MAX_MAX_LOGS = 5000;

interface ConsoleLog {
  /** Oldest first. */
  logs: readonly ConsoleLine[];
  maxLogs: number;
}

const store = createSignalStore<ConsoleLog>({ logs: [], maxLogs: DEFAULT_MAX_LOGS });

export function pushLog(level: ConsoleLine['level'], msg: string): void {
  const ts = Date.now();
  const id = `log-${ts.toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
  store.set(({ logs, maxLogs }) => ({ maxLogs, logs: [...logs, { id, ts, level, msg }].slice(-maxLogs) }));
}

export function clearLogs(): void {
  store.set(({ maxLogs }) => ({ maxLogs, logs: [] }));
}

export function getRecentLogs(count: number): readonly ConsoleLine[] {
  return count > 0 ? store.get().logs.slice(-count) : [];
}

/** Sets how many lines are kept. NaN is ignored. */
export function setMaxLogs(next: number): void {
  const maxLogs = Math.min(MAX_MAX_LOGS, Math.max(MIN_MAX_LOGS, Math.round(next)));
  store.set((log) =>
    Number.isNaN(maxLogs) || maxLogs === log.maxLogs ? log : { maxLogs, logs: log.logs.slice(-maxLogs) },
  );
}

export const useConsoleLog = () => ({ ...useSignalStore(store), pushLog, clearLogs, setMaxLogs });
