/** Downloads files of the author's cloud library, a few at a time. The main process does the transfers. */
import {
  type CloudDownloadItem,
  type CloudDownloadTask,
  emitNow,
  getDownloadCenter,
  getDownloadTask,
  patchTask,
  scheduleEmit,
  setTasks,
  subscribeDownloadCenter,
  TERMINAL_PHASES,
} from './store.ts';

const DEFAULT_CONCURRENCY = 3;
const MAX_CONCURRENCY = 6;
const ATTEMPTS = 2;
const MAX_SAMPLES = 6;

let concurrency = DEFAULT_CONCURRENCY;
let requestSeq = 0;
let isDraining = false;
let isFollowingProgress = false;
const pendingQueue: { item: CloudDownloadItem; requestId: string }[] = [];

export function setCloudDownloadConcurrency(count: number): void {
  const rounded = Math.round(count);
  concurrency = Number.isFinite(rounded) ? Math.min(MAX_CONCURRENCY, Math.max(1, rounded)) : DEFAULT_CONCURRENCY;
}

/** Gives the ids of the new tasks. Items that don't say what to fetch, or for which project, are left out. */
export function enqueueDownloads(items: readonly CloudDownloadItem[]): string[] {
  const tasks = items
    .filter(({ keyId, downloadPath, projectRoot }) => keyId && downloadPath && projectRoot)
    .map(createTask);
  if (tasks.length === 0) return [];
  pendingQueue.push(...tasks.map(({ item, requestId }) => ({ item, requestId })));
  setTasks([...tasks, ...getDownloadCenter().tasks]);
  emitNow();
  void drainQueue();
  return tasks.map(({ requestId }) => requestId);
}

function createTask(item: CloudDownloadItem): CloudDownloadTask & { item: CloudDownloadItem } {
  return {
    requestId: `cd-${Date.now().toString(36)}-${++requestSeq}`,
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

/** The task once it has ended, whichever way. */
export function waitForTask(requestId: string): Promise<CloudDownloadTask> {
  return new Promise((resolve, reject) => {
    if (!getDownloadTask(requestId)) return reject(new Error('下载任务不存在'));
    const settle = () => {
      const task = getDownloadTask(requestId);
      if (task && !TERMINAL_PHASES.includes(task.phase)) return;
      unsubscribe();
      if (task) resolve(task);
      else reject(new Error('下载任务不存在'));
    };
    const unsubscribe = subscribeDownloadCenter(settle);
    settle();
  });
}

async function drainQueue(): Promise<void> {
  if (isDraining) return;
  isDraining = true;
  followProgress();
  while (pendingQueue.length > 0) await Promise.all(Array.from({ length: concurrency }, work));
  isDraining = false;
}

async function work(): Promise<void> {
  for (let next = pendingQueue.shift(); next; next = pendingQueue.shift()) {
    if (getDownloadTask(next.requestId)?.phase !== 'queued') continue;
    patchTask(next.requestId, { phase: 'downloading' });
    patchTask(next.requestId, await transfer(next.item, next.requestId));
    scheduleEmit();
  }
}

interface TransferResult {
  skipped?: boolean;
  bytes: number;
  relativePath: string;
}

async function transfer(item: CloudDownloadItem, requestId: string): Promise<Partial<CloudDownloadTask>> {
  const { keyId, downloadPath: path, projectRoot, destFolder, baseName, ext, ossKey } = item;
  const destDirRelative = `assets/${destFolder}`;
  const request = { keyId, path, projectRoot, destDirRelative, baseName, ext, requestId, ...(ossKey && { ossKey }) };
  const bridge = globalThis.vantoroDesktop?.canvasAssetKeys;
  if (!bridge) return { phase: 'error', error: '桌面端不可用' };

  let failure: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    try {
      const { skipped, bytes, relativePath } = (await bridge.download(request)) as TransferResult;
      return {
        phase: skipped ? 'skipped' : 'done',
        completedBytes: bytes,
        totalBytes: bytes,
        resultRelativePath: relativePath,
      };
    } catch (error) {
      if (getDownloadTask(requestId)?.phase === 'cancelled') return {};
      failure = error;
    }
  }
  return { phase: 'error', error: failure instanceof Error ? failure.message : String(failure) };
}

function followProgress(): void {
  if (isFollowingProgress) return;
  isFollowingProgress = true;
  globalThis.vantoroDesktop?.canvasAssetKeys.onDownloadProgress((report) => {
    const { requestId, completedBytes, totalBytes } = report as Partial<CloudDownloadTask>;
    const task = requestId && getDownloadTask(requestId);
    if (!task) return;
    const completed = completedBytes ?? task.completedBytes;
    const samples = [...task.samples, { t: Date.now(), bytes: completed }].slice(-MAX_SAMPLES);
    patchTask(task.requestId, {
      completedBytes: completed,
      totalBytes: totalBytes || task.totalBytes,
      samples,
      speedBps: measureSpeed(samples) ?? task.speedBps,
    });
    scheduleEmit();
  });
}

function measureSpeed(samples: CloudDownloadTask['samples']): number | null {
  const [oldest, newest] = [samples[0]!, samples.at(-1)!];
  const seconds = (newest.t - oldest.t) / 1000;
  return seconds > 0 ? Math.max(0, Math.round((newest.bytes - oldest.bytes) / seconds)) : null;
}
