// A window exports one thing at a time, under a job that its page names and can cancel.
import type { PackagingLogLine, PackagingProgressEvent } from '../bridge/records.ts';

/** The error that `checkAbort` throws, whatever the export's target. */
export const ANDROID_PACKAGE_CANCELLED = 'ANDROID_PACKAGE_CANCELLED';

export function checkAbort(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error(ANDROID_PACKAGE_CANCELLED);
}

export type Notify = (event: PackagingProgressEvent) => void;
export const logLine = (kind: PackagingLogLine['kind'], text: string) => ({ log: { text, kind } });

export interface PackagingJobLease {
  signal: AbortSignal;
  release(): void;
}

interface PackagingJob {
  id: string;
  controller: AbortController;
  active: boolean;
}

export class PackagingJobs {
  readonly #byWindow = new Map<number, PackagingJob>();

  begin(windowId: number, jobId: unknown): true {
    if (typeof jobId !== 'string' || !jobId.trim()) throw new Error('Invalid Android packaging jobId');
    if (this.#byWindow.has(windowId)) throw new Error('Android packaging job already exists for sender');
    this.#byWindow.set(windowId, { id: jobId, controller: new AbortController(), active: false });
    return true;
  }

  /** Lets a stage of the export hold the job while it works. */
  acquire(windowId: number, jobId: string): PackagingJobLease {
    const job = this.#find(windowId, jobId);
    if (!job) throw new Error('Android packaging job not owned by sender');
    if (job.active) throw new Error('Android packaging job is already executing');
    job.active = true;
    return { signal: job.controller.signal, release: () => void (job.active = false) };
  }

  /** Cancels the job but keeps it until `end`, so that its later stages stop too. */
  cancel(windowId: number, jobId: string): boolean {
    const job = this.#find(windowId, jobId);
    job?.controller.abort();
    return Boolean(job);
  }

  end(windowId: number, jobId: string): boolean {
    const job = this.#find(windowId, jobId);
    if (job?.active) throw new Error('Android packaging job is still executing');
    return Boolean(job) && this.#byWindow.delete(windowId);
  }

  destroy(windowId: number): void {
    this.#byWindow.get(windowId)?.controller.abort();
    this.#byWindow.delete(windowId);
  }

  #find(windowId: number, jobId: string): PackagingJob | undefined {
    const job = this.#byWindow.get(windowId);
    return job?.id === jobId ? job : undefined;
  }
}
