import { getProjectBridge } from './desktopBridge.ts';

/** Asks the main process for work that it ends early once the signal fires. `ask` hands on the work's id. */
export async function stoppableCall<Result>(
  signal: AbortSignal | undefined,
  ask: (jobId: string) => Promise<Result>,
): Promise<Result> {
  signal?.throwIfAborted();
  const jobId = crypto.randomUUID();
  const stop = () => void getProjectBridge().stopJob(jobId);
  signal?.addEventListener('abort', stop);
  return ask(jobId).finally(() => signal?.removeEventListener('abort', stop));
}
