/** Saves each project's download list, so that unfinished cloud downloads start again at its next opening. */
import { isPlainObject } from '#schema';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { workKeyAt } from '../document/workKeys.ts';
import { abortTask, startTasks } from './queue.ts';
import {
  addTasks,
  type CloudDownloadTask,
  getDownloadTask,
  isUnfinished,
  listTasks,
  removeTasks,
  subscribeDownloadCenter,
} from './store.ts';

const QUEUE_FILE_REL = '.HV/cloud-download-queue.json';
const PERSIST_DELAY_MS = 400;
const PAUSE_PER_TASK_MS = 2;

type StoredTask = Partial<CloudDownloadTask> & Pick<CloudDownloadTask, 'requestId' | 'name'>;

/** The tasks in each project's file, as last read or written. Projects without an entry aren't written. */
const persistedRoots = new Map<string, readonly CloudDownloadTask[]>();
/** The work whose list was last restored from each folder. */
const restoredWorks = new Map<string, string>();
const inOrder = createQueues();
let lastWriteAt = 0;
let persistTimer: ReturnType<typeof setTimeout> | undefined;

/** Restores a project's download list. Finished tasks are kept as history; unfinished cloud downloads start again. */
export async function restoreDownloads(projectRoot: string): Promise<void> {
  leaveFormerWork(projectRoot);
  const stored = await inOrder(projectRoot, () => readStoredTasks(projectRoot));
  const revived = new Map<string, CloudDownloadTask>();
  for (const task of stored.map((entry) => revive(entry, projectRoot))) {
    if (!getDownloadTask(task.requestId) && (task.item || !isUnfinished(task))) revived.set(task.requestId, task);
  }
  const tasks = [...revived.values()];
  if (!persistedRoots.has(projectRoot)) persistedRoots.set(projectRoot, tasks);
  subscribeDownloadCenter(schedulePersist);
  addTasks(tasks, 'last');
  startTasks(tasks.filter(isUnfinished));
}

/**
 * Removes the previous work's tasks if another work now lies in this folder. The previous work's own file keeps them.
 */
function leaveFormerWork(projectRoot: string): void {
  const workKey = workKeyAt(projectRoot);
  const former = restoredWorks.get(projectRoot);
  restoredWorks.set(projectRoot, workKey);
  if (former === undefined || former === workKey) return;
  persistedRoots.delete(projectRoot);
  const tasks = listTasks().filter((task) => task.projectRoot === projectRoot);
  for (const { requestId } of tasks) abortTask(requestId);
  removeTasks(tasks);
}

/** Reads the stored list, a damaged one as empty. Throws if the file can't be read, so that it isn't overwritten. */
async function readStoredTasks(projectRoot: string): Promise<StoredTask[]> {
  const text = await getProjectBridge().readTextFileIfExists(`${projectRoot}/${QUEUE_FILE_REL}`);
  try {
    const { tasks } = JSON.parse(text || '{}') as { tasks?: unknown[] };
    return tasks?.filter(isStoredTask) ?? [];
  } catch (error) {
    console.warn('[downloads] 下载列表已损坏:', error);
    return [];
  }
}

function isStoredTask(entry: unknown): entry is StoredTask {
  if (!isPlainObject(entry) || !entry.requestId || !entry.name) return false;
  const { requestId, name, label, error, destDirRelative, resultRelativePath } = entry;
  const texts = [requestId, name, label, error, destDirRelative, resultRelativePath];
  return texts.every((text) => typeof (text ?? '') === 'string');
}

/** Turns a stored entry into a task of this folder. The entry may name another, since works are moved and copied. */
function revive(stored: StoredTask, projectRoot: string): CloudDownloadTask {
  const { phase = 'queued', item } = stored;
  const isResumed = isUnfinished({ phase });
  let { requestId } = stored;
  while ((getDownloadTask(requestId)?.projectRoot ?? projectRoot) !== projectRoot) requestId += '-copy';
  return {
    ...stored,
    requestId,
    origin: stored.origin ?? 'cloud',
    projectRoot,
    item: item && { ...item, projectRoot },
    label: stored.label ?? stored.name,
    phase: isResumed ? 'queued' : phase,
    totalBytes: stored.totalBytes ?? 0,
    completedBytes: isResumed ? 0 : (stored.completedBytes ?? 0),
    speedBps: 0,
    samples: [],
    destDirRelative: stored.destDirRelative ?? '',
  };
}

function schedulePersist(): void {
  persistTimer ??= setTimeout(() => {
    persistTimer = undefined;
    const listed = listTasks();
    for (const [projectRoot, written] of persistedRoots) {
      const tasks = listed.filter((task) => task.projectRoot === projectRoot);
      if (tasks.length === written.length && tasks.every((task, index) => isSameEntry(task, written[index]))) continue;
      // A long list is written less often while it is downloaded. If the studio ends in between, finished files may be
      // queued again, but they are found on the disk and skipped.
      const isWorkedOff = tasks.length === written.length && tasks.some(isUnfinished);
      if (isWorkedOff && Date.now() - lastWriteAt < tasks.length * PAUSE_PER_TASK_MS) {
        schedulePersist();
        continue;
      }
      lastWriteAt = Date.now();
      persistedRoots.set(projectRoot, tasks);
      inOrder(projectRoot, () => writeQueueFile(projectRoot, tasks)).catch((error: unknown) =>
        console.warn('[downloads] 下载列表无法保存:', error),
      );
    }
  }, PERSIST_DELAY_MS);
}

/** Whether a task's stored entry is still right. Progress doesn't count, since restored transfers start again. */
const isSameEntry = (task: CloudDownloadTask, written?: CloudDownloadTask): boolean =>
  task === written || (task.requestId === written?.requestId && isUnfinished(task) && isUnfinished(written));

async function writeQueueFile(projectRoot: string, tasks: readonly CloudDownloadTask[]): Promise<void> {
  const bridge = getProjectBridge();
  // If the project was removed, writing would create its folder again.
  if (!(await bridge.pathExists(projectRoot))) return;
  const text = JSON.stringify({ version: 1, tasks: tasks.map(toStored) });
  await bridge.writeTextFile(`${projectRoot}/${QUEUE_FILE_REL}`, text);
}

const toStored = (task: CloudDownloadTask): StoredTask => ({
  requestId: task.requestId,
  origin: task.origin,
  externalId: task.externalId,
  projectRoot: task.projectRoot,
  item: task.item,
  name: task.name,
  label: task.label,
  phase: task.phase,
  totalBytes: task.totalBytes,
  completedBytes: task.completedBytes,
  error: task.error,
  destDirRelative: task.destDirRelative,
  resultRelativePath: task.resultRelativePath,
});
