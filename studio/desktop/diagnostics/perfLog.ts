import { appendFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';

const RETENTION_DAYS = 7;
const SESSION_NAME_MAX = 96;
const DAY_MS = 86_400_000;

/** The performance logs that pages keep: one file of text lines for each session, named by the page. */
export class PerfLog {
  readonly folder: string;
  /** One queue for all logs: the lines of one call stay together and in order. */
  #writing: Promise<void> = Promise.resolve();

  constructor(userDataFolder: string) {
    this.folder = join(userDataFolder, 'logs', 'perf');
  }

  /** Makes the folder and drops the logs that nobody has written to for a week. */
  async prepare(now = Date.now()): Promise<void> {
    try {
      await mkdir(this.folder, { recursive: true });
      for (const name of await readdir(this.folder)) {
        if (name.endsWith('.jsonl')) await removeIfOld(join(this.folder, name), now - RETENTION_DAYS * DAY_MS);
      }
    } catch (error) {
      console.warn('[perfLog] 清理旧性能日志失败:', error);
    }
  }

  async open(name: unknown): Promise<string> {
    const file = this.sessionFilePath(name);
    await mkdir(this.folder, { recursive: true });
    return file;
  }

  /** Appends lines. Returns false if there are none. A failed write is logged, and the next one still runs. */
  async append(name: unknown, lines: unknown): Promise<boolean> {
    const file = this.sessionFilePath(name);
    if (!Array.isArray(lines) || lines.length === 0) return false;
    const text = lines
      .map(String)
      .filter(Boolean)
      .map((line) => `${line}\n`)
      .join('');
    this.#writing = this.#writing.then(async () => {
      try {
        await mkdir(this.folder, { recursive: true });
        await appendFile(file, text);
      } catch (error) {
        console.warn('[perfLog] 写性能日志失败:', error);
      }
    });
    await this.#writing;
    return true;
  }

  sessionFilePath(name: unknown): string {
    const file = resolve(this.folder, `${sanitizeSessionName(name)}.jsonl`);
    if (!file.startsWith(this.folder + sep)) throw new Error('perf log path escapes perf dir');
    return file;
  }
}

export function sanitizeSessionName(name: unknown): string {
  const text = (typeof name === 'string' && name.trim()) || 'session';
  return text.replace(/[^A-Za-z0-9_.-]+/g, '-').slice(0, SESSION_NAME_MAX);
}

async function removeIfOld(file: string, oldest: number): Promise<void> {
  try {
    if ((await stat(file)).mtimeMs < oldest) await rm(file);
  } catch {
    // The log is gone, or another program holds it open. Then the next start tries again.
  }
}

/** Megabytes with one decimal. */
export const toMegabytes = (kilobytes: number): number => Math.round((kilobytes / 1024) * 10) / 10;
