import { appendFile, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DesktopRuntime } from '../runtime/index.ts';
import { createQueue } from '../bridge/queue.ts';

const RETENTION_MS = 7 * 86_400_000;

export interface DiskOpEntry {
  level: 'info' | 'warn' | 'error';
  op: string;
  targetPath?: string;
  projectRoot?: string;
  detail?: string;
}
export type LogDiskOp = (entry: DiskOpEntry) => void;

/** Logs deletions, failed saves and the like, one line each, so that a lost file can be traced. */
export class DiskOpLog {
  readonly folder: string;
  readonly #inOrder = createQueue();

  constructor(userDataFolder: string) {
    this.folder = join(userDataFolder, 'logs');
  }

  /** Adds a line in the background. A line that can't be written causes a warning and never an error for the caller. */
  readonly logDiskOp = (entry: DiskOpEntry): void => {
    const line = `${JSON.stringify({ ts: new Date().toISOString(), ...entry })}\n`;
    void this.#inOrder(async () => {
      try {
        await mkdir(this.folder, { recursive: true });
        await appendFile(join(this.folder, `${dayOf(new Date())}.log`), line);
      } catch (error) {
        console.warn('[diskOpLog] 写日志失败:', error);
      }
    });
  };

  async pruneOldDiskOpLogs(now = Date.now()): Promise<void> {
    try {
      await mkdir(this.folder, { recursive: true });
      for (const name of await readdir(this.folder)) {
        const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)\.log$/.exec(name) ?? [];
        const midnight = new Date(Number(year), Number(month) - 1, Number(day)).getTime();
        if (midnight >= now - RETENTION_MS || Number.isNaN(midnight)) continue;
        // A log that another program holds open stays for the next start.
        await rm(join(this.folder, name)).catch(() => undefined);
      }
    } catch (error) {
      console.warn('[diskOpLog] 清理旧日志失败:', error);
    }
  }
}

export function registerDiskOpLogHandlers({ channels }: DesktopRuntime, log: DiskOpLog): void {
  channels.handle('app:get-log-dir', () => log.folder);
  channels.handle('app:log-disk-op', (_, entry) => log.logDiskOp(entry as unknown as DiskOpEntry));
  void log.pruneOldDiskOpLogs();
}

/** The local calendar day: "2026-03-09". */
function dayOf(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-');
}
