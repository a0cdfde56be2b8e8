/** The list of downloads that the author sees. */
import { useSyncExternalStore } from 'react';

/** A file of the author's cloud library that is to be downloaded into a project. */
export interface CloudDownloadItem {
  keyId: string;
  /** The file's path on the asset service. */
  downloadPath: string;
  baseName: string;
  /** With its dot. */
  ext: string;
  /** Under the project's assets folder. */
  destFolder: string;
  label: string;
  projectRoot: string;
  ossKey?: string;
}

export type DownloadPhase = 'queued' | 'downloading' | 'done' | 'skipped' | 'error' | 'cancelled';

const TERMINAL_PHASES: readonly DownloadPhase[] = ['done', 'skipped', 'error', 'cancelled'];

export const isUnfinished = ({ phase }: Pick<CloudDownloadTask, 'phase'>): boolean => !TERMINAL_PHASES.includes(phase);

export interface CloudDownloadTask {
  requestId: string;
  /** External tasks run outside the download queue, and are only listed. */
  origin: 'cloud' | 'external';
  externalId?: string;
  item?: CloudDownloadItem;
  projectRoot?: string;
  name: string;
  label: string;
  phase: DownloadPhase;
  /** 0 while unknown. */
  totalBytes: number;
  completedBytes: number;
  speedBps: number;
  samples: readonly { t: number; bytes: number }[];
  error?: string;
  destDirRelative: string;
  resultRelativePath?: string;
}

interface DownloadCenterState {
  tasks: readonly CloudDownloadTask[];
}

/** Progress arrives often, so listeners are notified of it only after this time. */
const EMIT_THROTTLE_MS = 120;
/** Lengthens the time between notifications for long lists, which are slow to draw. */
const TASKS_PER_MS = 4;
const MAX_THROTTLE_MS = 500;
const DEFAULT_CONCURRENCY = 3;
const MAX_CONCURRENCY = 6;

/** All tasks by id. The list for the views is built only once per notification, so that changing a task stays cheap. */
const tasksById = new Map<string, CloudDownloadTask>();
const externalIndex = new Map<string, string>();
let order: string[] = [];
let state: DownloadCenterState = { tasks: [] };
let concurrency = DEFAULT_CONCURRENCY;
let downloadRequestSeq = 0;
let emitTimer: ReturnType<typeof setTimeout> | undefined;
const listeners = new Set<() => void>();

export const getCloudDownloadConcurrency = (): number => concurrency;

export function setCloudDownloadConcurrency(count: number): void {
  const rounded = Math.round(count);
  concurrency = Number.isFinite(rounded) ? Math.min(MAX_CONCURRENCY, Math.max(1, rounded)) : DEFAULT_CONCURRENCY;
}

export const newRequestId = (kind: 'cd' | 'xd'): string => `${kind}-${Date.now().toString(36)}-${++downloadRequestSeq}`;

/** Gives the current tasks. Views draw the list of the last notification, which may be older. */
export const listTasks = (): CloudDownloadTask[] => order.map((requestId) => tasksById.get(requestId)!);

/** Finds a task by its `requestId` or by its `externalId`. */
export const getDownloadTask = (id: string): CloudDownloadTask | undefined =>
  tasksById.get(externalIndex.get(id) ?? id);

/** Gives the tasks of a project. Tasks without a project belong to every project. */
export const tasksForProject = (tasks: readonly CloudDownloadTask[], projectRoot: string | null): CloudDownloadTask[] =>
  tasks.filter((task) => !task.projectRoot || task.projectRoot === projectRoot);

// Changing the list doesn't notify listeners. The callers do, with `emitNow` or `scheduleEmit`.

export function addTasks(tasks: readonly CloudDownloadTask[], place: 'first' | 'last' = 'first'): void {
  for (const task of tasks) {
    tasksById.set(task.requestId, task);
    if (task.externalId && place === 'first') externalIndex.set(task.externalId, task.requestId);
  }
  const ids = tasks.map(({ requestId }) => requestId);
  order = place === 'first' ? ids.concat(order) : order.concat(ids);
}

export function patchTask(requestId: string, patch: Partial<CloudDownloadTask>): void {
  const task = tasksById.get(requestId);
  if (task) tasksById.set(requestId, { ...task, ...patch });
}

export function removeTasks(tasks: readonly CloudDownloadTask[]): void {
  for (const { requestId, externalId } of tasks) {
    tasksById.delete(requestId);
    if (externalId && externalIndex.get(externalId) === requestId) externalIndex.delete(externalId);
  }
  order = order.filter((requestId) => tasksById.has(requestId));
}

export function emitNow(): void {
  state = { tasks: listTasks() };
  [...listeners].forEach((listener) => listener());
}

export function scheduleEmit(): void {
  const pace = order.length / TASKS_PER_MS;
  emitTimer ??= setTimeout(
    () => {
      emitTimer = undefined;
      emitNow();
    },
    Math.min(MAX_THROTTLE_MS, Math.max(EMIT_THROTTLE_MS, pace)),
  );
}

export function subscribeDownloadCenter(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const useCloudDownloadCenter = (): DownloadCenterState =>
  useSyncExternalStore(subscribeDownloadCenter, () => state);
