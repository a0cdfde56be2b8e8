import type { CloudDownloadTask } from './store.ts';

const MAX_SAMPLES = 6;

/** Calculates a task's fields after it has received `completedBytes`. The speed is an average over the last samples. */
export function updateSpeed(
  task: CloudDownloadTask,
  completedBytes: number,
): Pick<CloudDownloadTask, 'completedBytes' | 'samples' | 'speedBps'> {
  const newest = { t: Date.now(), bytes: completedBytes };
  const samples = [...task.samples, newest].slice(-MAX_SAMPLES);
  const [oldest = newest] = samples;
  const seconds = (newest.t - oldest.t) / 1000;
  const speedBps = seconds > 0 ? Math.max(0, Math.round((newest.bytes - oldest.bytes) / seconds)) : task.speedBps;
  return { completedBytes, samples, speedBps };
}
