import { getProjectBridge } from './desktopBridge.ts';

/** Runs a job in the main process that `signal` can stop. `ask` must pass the job id on to the bridge call. */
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
