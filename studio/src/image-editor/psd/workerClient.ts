/*
 * Turns the message exchange with a worker into promises. Each request passes through one queue to
 * `ask`, which stops the idle timer, starts a worker if there is none, and sets the timer again
 * once the request settles. A failure reply rejects the request but keeps the worker, while an
 * error event also ends it, so the next request starts a new one.
 */
import { translate } from '#studio/i18n/language.tsx';
import { createQueues } from '#studio/platform/queue.ts';
import type { WorkerReply } from './records.ts';

const WORKER_IDLE_MS = 60_000;

/** Sends requests to a worker, one at a time. The worker starts when needed, and ends when idle or after a crash. */
export function createWorkerClient<Request, Result>(start: () => Worker) {
  const inOrder = createQueues();
  let worker: Worker | undefined;
  let idle: number | undefined;
  const stop = () => {
    worker?.terminate();
    worker = undefined;
  };

  const ask = (request: Request, transfer: Transferable[]) =>
    new Promise<Result>((resolve, reject) => {
      clearTimeout(idle);
      worker ??= start();
      // Replacing the handlers for each request is sound only because the queue never lets two
      // requests overlap.
      worker.onmessage = ({ data }: MessageEvent<WorkerReply<Result>>) =>
        'result' in data ? resolve(data.result) : reject(new Error(data.failure));
      worker.onerror = ({ message }) => {
        stop();
        reject(new Error(message || translate('canvas.imageNode.usePsdImport.workerFailed', 'PSD Worker 异常')));
      };
      worker.postMessage(request, transfer);
    }).finally(() => (idle = window.setTimeout(stop, WORKER_IDLE_MS)));

  return (request: Request, transfer: Transferable[] = []) => inOrder('', () => ask(request, transfer));
}
