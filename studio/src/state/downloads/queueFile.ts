/** Each project keeps its list of downloads, so that unfinished ones go on when it is opened again. */
import { isPlainObject } from '#schema';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { workKeyAt } from '../document/openedWorks.ts';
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

/** The tasks that each project's file was last written with. A project that has not been restored is never written. */
const persistedRoots = new Map<string, readonly CloudDownloadTask[]>();
/** The work whose list was last restored from each folder. */
const restoredWorks = new Map<string, string>();
const inOrder = createQueues();
let lastWriteAt = 0;
let persistTimer: ReturnType<typeof setTimeout> | undefined;

/** Finished tasks come back as history; an unfinished transfer starts again from its first byte. */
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

/** What another work in this folder had still to fetch waits in its own list, wherever that lies now. */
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

/** Fails for a list that can't be read now: it must not be written over. */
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

/** The work may have been moved or copied: its tasks belong to the folder in which they were found. */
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
      // A long list that is being worked off is written less often: what the file misses is found again as "已存在".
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

/** Progress alone is not worth a write: a resumed transfer starts from nothing. */
const isSameEntry = (task: CloudDownloadTask, written?: CloudDownloadTask): boolean =>
  task === written || (task.requestId === written?.requestId && isUnfinished(task) && isUnfinished(written));

async function writeQueueFile(projectRoot: string, tasks: readonly CloudDownloadTask[]): Promise<void> {
  const bridge = getProjectBridge();
  // A write would bring the folder of a removed project back.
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
