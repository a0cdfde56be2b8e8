/** Adds transfers outside the download queue to the download list, so that the author sees all in one place. */
import { updateSpeed } from './speed.ts';
import {
  addTasks,
  type CloudDownloadTask,
  emitNow,
  getDownloadTask,
  newRequestId,
  patchTask,
  scheduleEmit,
} from './store.ts';

type ExternalDownload = Pick<CloudDownloadTask, 'label'> &
  Partial<Pick<CloudDownloadTask, 'projectRoot' | 'totalBytes' | 'destDirRelative' | 'resultRelativePath'>>;

/**
 * Lists the transfer under a new request id and keeps the caller's id beside it, by which later
 * updates find the task. An unknown size is stored as 0.
 */
export function beginExternalDownload(externalId: string, info: ExternalDownload): void {
  addTasks([
    {
      ...info,
      requestId: newRequestId('xd'),
      origin: 'external',
      externalId,
      name: info.label,
      phase: 'downloading',
      totalBytes: info.totalBytes ?? 0,
      completedBytes: 0,
      speedBps: 0,
      samples: [],
      destDirRelative: info.destDirRelative ?? '',
    },
  ]);
  emitNow();
}

/**
 * Ignores an id that isn't in the list. Values missing from the patch keep their old total and
 * byte count, and the speed is worked out from the count. The zero for a finished transfer comes
 * last, or the computed speed would replace it.
 */
export function updateExternalDownload(externalId: string, patch: Partial<CloudDownloadTask>): void {
  const task = getDownloadTask(externalId);
  if (!task) return;
  patchTask(task.requestId, {
    ...patch,
    totalBytes: patch.totalBytes ?? task.totalBytes,
    ...updateSpeed(task, patch.completedBytes ?? task.completedBytes),
    ...(patch.phase === 'done' && { speedBps: 0 }),
  });
  scheduleEmit();
}
