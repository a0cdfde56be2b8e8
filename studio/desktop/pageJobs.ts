import type { DesktopWindow } from './runtime/index.ts';

/** Runs tasks that a page may stop early. A task also ends with the page that asked for it. */
export class PageJobs {
  readonly #running = new Map<string, AbortController>();

  async run<T>(from: DesktopWindow, jobId: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    this.stop(jobId);
    const job = new AbortController();
    this.#running.set(jobId, job);
    const stopWatching = from.on('page-left', () => job.abort());
    try {
      return await work(job.signal);
    } finally {
      stopWatching();
      if (this.#running.get(jobId) === job) this.#running.delete(jobId);
    }
  }

  stop(jobId: string): void {
    this.#running.get(jobId)?.abort();
  }
}
