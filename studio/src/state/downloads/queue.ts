/** Downloads files of the author's cloud library, a few at a time. The main process does the transfers. */
import { errorText } from '#studio/platform/errorText.ts';
import { updateSpeed } from './speed.ts';
import {
  addTasks,
  type CloudDownloadItem,
  type CloudDownloadTask,
  emitNow,
  getCloudDownloadConcurrency,
  getDownloadTask,
  isUnfinished,
  listTasks,
  newRequestId,
  patchTask,
  removeTasks,
  scheduleEmit,
  subscribeDownloadCenter,
  tasksForProject,
} from './store.ts';

const ATTEMPTS = 2;
/**
 * The number of tasks of a long queue that are passed to the main process in advance. Small files arrive faster than
 * the page could pass on the next task.
 */
const HANDED_AHEAD = 12;

let isDraining = false;
/** The ids of the tasks that wait for a worker, the next one first. */
const pendingQueue = new Set<string>();
/** Tasks passed to the main process, in the order in which it starts them. A cancelled task is removed at once. */
const handedOver = new Set<{ requestId: string }>();
const settledHandlers = new Set<() => void>();

/** Adds downloads to the queue and returns the ids of their tasks. Items without a key, path or project are skipped. */
export function enqueueDownloads(items: readonly CloudDownloadItem[]): string[] {
  const tasks = items
    .filter(({ keyId, downloadPath, projectRoot }) => keyId && downloadPath && projectRoot)
    .map(createTask);
  if (tasks.length === 0) return [];
  addTasks(tasks);
  return startTasks(tasks);
}

function createTask(item: CloudDownloadItem): CloudDownloadTask {
  return {
    requestId: newRequestId('cd'),
    origin: 'cloud',
    item,
    projectRoot: item.projectRoot,
    name: item.baseName + item.ext,
    label: item.label,
    phase: 'queued',
    totalBytes: 0,
    completedBytes: 0,
    speedBps: 0,
    samples: [],
    destDirRelative: `assets/${item.destFolder}`,
  };
}

/** Starts tasks that are already in the list as "queued". */
export function startTasks(tasks: readonly CloudDownloadTask[]): string[] {
  const ids = tasks.map(({ requestId }) => requestId);
  for (const requestId of ids) pendingQueue.add(requestId);
  emitNow();
  if (ids.length > 0) void drainQueue();
  return ids;
}

/**
 * Waits until a task has ended, also by an error or by being cancelled. Rejects if the task is no longer in the list.
 */
export function waitForTask(requestId: string): Promise<CloudDownloadTask> {
  return new Promise((resolve, reject) => {
    const settle = () => {
      const task = getDownloadTask(requestId);
      if (task && isUnfinished(task)) return;
      unsubscribe();
      if (task) resolve(task);
      else reject(new Error('下载任务不存在'));
    };
    const unsubscribe = subscribeDownloadCenter(settle);
    settle();
  });
}

/** Calls the handler each time all queued downloads have ended. */
export function onDownloadSettled(handler: () => void): () => void {
  settledHandlers.add(handler);
  return () => void settledHandlers.delete(handler);
}

// Running

/** Wakes `drainQueue` when tasks were added or a worker has ended. */
let wakeDrain: (() => void) | undefined;

async function drainQueue(): Promise<void> {
  if (isDraining) return wakeDrain?.();
  isDraining = true;
  const stopFollowing = wireProgressEvents();
  const poolSize = getCloudDownloadConcurrency();
  let workers = 0;
  while (pendingQueue.size > 0 || workers > 0) {
    const wanted = poolSize + (pendingQueue.size > poolSize + HANDED_AHEAD ? HANDED_AHEAD : 0);
    for (; workers < wanted && pendingQueue.size > 0; workers++) {
      void work(poolSize).finally(() => {
        workers--;
        wakeDrain?.();
      });
    }
    await new Promise<void>((resolve) => (wakeDrain = resolve));
  }
  stopFollowing?.();
  isDraining = false;
  for (const handler of settledHandlers) {
    try {
      handler();
    } catch (error) {
      console.warn('[downloads] 下载结束后的处理失败:', error);
    }
  }
}

async function work(atOnce: number): Promise<void> {
  for (const requestId of pendingQueue) {
    pendingQueue.delete(requestId);
    const item = getDownloadTask(requestId)?.item;
    if (!item) continue;
    patchTask(requestId, await runOne(item, requestId, atOnce));
    showTurns(atOnce);
  }
}

function showTurns(atOnce: number): void {
  for (const [place, { requestId }] of [...handedOver].entries()) {
    const task = getDownloadTask(requestId);
    const phase = place < atOnce ? 'downloading' : 'queued';
    if (task && isUnfinished(task) && task.phase !== phase) patchTask(requestId, { phase });
  }
  scheduleEmit();
}

async function runOne(item: CloudDownloadItem, requestId: string, atOnce: number): Promise<Partial<CloudDownloadTask>> {
  const { keyId, downloadPath: path, projectRoot, destFolder, baseName, ext, ossKey } = item;
  const destDirRelative = `assets/${destFolder}`;
  const request = {
    keyId,
    path,
    projectRoot,
    destDirRelative,
    baseName,
    ext,
    requestId,
    atOnce,
    ...(ossKey && { ossKey }),
  };
  const bridge = globalThis.vantoroDesktop?.canvasAssetKeys;
  if (!bridge) return { phase: 'error', error: '桌面端不可用' };

  const turn = { requestId };
  let failure: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    handedOver.add(turn);
    showTurns(atOnce);
    try {
      const { skipped, bytes, relativePath } = await bridge.download(request);
      return {
        phase: skipped ? 'skipped' : 'done',
        error: undefined,
        completedBytes: bytes,
        totalBytes: bytes,
        resultRelativePath: relativePath,
      };
    } catch (error) {
      // The task was cancelled. It may have been removed or restarted since, so its state stays as it is.
      if (!handedOver.has(turn)) return {};
      failure = error;
    } finally {
      handedOver.delete(turn);
    }
  }
  return { phase: 'error', error: errorText(failure) };
}

function wireProgressEvents(): (() => void) | undefined {
  return globalThis.vantoroDesktop?.canvasAssetKeys.onDownloadProgress(({ requestId, completedBytes, totalBytes }) => {
    const task = getDownloadTask(requestId);
    if (!task) return;
    patchTask(requestId, { ...updateSpeed(task, completedBytes), totalBytes: totalBytes || task.totalBytes });
    scheduleEmit();
  });
}

// What the author does with the list

export function abortTask(requestId: string): void {
  const task = getDownloadTask(requestId);
  if (task) cancel(task);
  emitNow();
}

/** Cancels a task. An external transfer goes on: it is only marked as cancelled, until its next progress report. */
function cancel(task: CloudDownloadTask): void {
  if (!isUnfinished(task)) return;
  const wasWaiting = pendingQueue.delete(task.requestId);
  for (const turn of handedOver) if (turn.requestId === task.requestId) handedOver.delete(turn);
  if (task.origin === 'cloud' && !wasWaiting)
    void globalThis.vantoroDesktop?.canvasAssetKeys.abortDownload(task.requestId);
  patchTask(task.requestId, { phase: 'cancelled', error: '已取消' });
}

export function retryTask(requestId: string): void {
  const task = getDownloadTask(requestId);
  if (!task?.item || isUnfinished(task)) return;
  patchTask(requestId, { phase: 'queued', error: undefined, completedBytes: 0, speedBps: 0, samples: [] });
  startTasks([task]);
}

export function cancelAllDownloads(projectRoot?: string | null): void {
  tasksInScope(projectRoot).forEach(cancel);
  emitNow();
}

/** Whether "clear" removes the task. Failed tasks stay. */
export const isClearable = (task: CloudDownloadTask): boolean => !isUnfinished(task) && task.phase !== 'error';

export function clearFinishedDownloads(projectRoot?: string | null): void {
  removeTasks(tasksInScope(projectRoot).filter(isClearable));
  emitNow();
}

const tasksInScope = (projectRoot?: string | null): CloudDownloadTask[] =>
  projectRoot === undefined ? listTasks() : tasksForProject(listTasks(), projectRoot);
