/** The transfers that bring media into the projects, for everybody who shows or awaits them. */
import { useSyncExternalStore } from 'react';

/** One file of the author's cloud library, wanted in a project. */
export interface CloudDownloadItem {
  keyId: string;
  /** The service's path of the file. */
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

export const TERMINAL_PHASES: readonly DownloadPhase[] = ['done', 'skipped', 'error', 'cancelled'];

export interface CloudDownloadTask {
  requestId: string;
  /** Outside tasks run elsewhere and are only reported here. */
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

/** Progress arrives with every chunk; those who show it hear of it less often. */
const EMIT_THROTTLE_MS = 120;

let state: DownloadCenterState = { tasks: [] };
let emitTimer: ReturnType<typeof setTimeout> | undefined;
const listeners = new Set<() => void>();

export const getDownloadCenter = (): DownloadCenterState => state;

export function setTasks(tasks: readonly CloudDownloadTask[]): void {
  state = { tasks };
}

/** Doesn't notify subscribers: the caller decides when to. */
export function patchTask(requestId: string, patch: Partial<CloudDownloadTask>): void {
  setTasks(state.tasks.map((task) => (task.requestId === requestId ? { ...task, ...patch } : task)));
}

export function emitNow(): void {
  [...listeners].forEach((listener) => listener());
}

export function scheduleEmit(): void {
  emitTimer ??= setTimeout(() => {
    emitTimer = undefined;
    emitNow();
  }, EMIT_THROTTLE_MS);
}

export function subscribeDownloadCenter(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const useCloudDownloadCenter = (): DownloadCenterState =>
  useSyncExternalStore(subscribeDownloadCenter, getDownloadCenter);

/** By its own id, or by the one it has where it runs. */
export function getDownloadTask(id: string): CloudDownloadTask | undefined {
  return state.tasks.find(({ requestId, externalId }) => requestId === id || externalId === id);
}
