/** Tracks which card waits for which cloud download, and its progress. Deleting the card doesn't stop the download. */
import { useSyncExternalStore } from 'react';
import {
  type CloudDownloadTask,
  type DownloadPhase,
  getDownloadTask,
  subscribeDownloadCenter,
} from '#studio/state/downloads/store.ts';

export interface NodeDownload {
  requestId: string;
  label: string;
  phase: DownloadPhase;
  completedBytes: number;
  /** 0 while unknown. */
  totalBytes: number;
  percent: number;
  active: boolean;
}

/**
 * `requestIds` holds the cards that wait now. `downloads` holds the last snapshot for each of
 * them, and only `refresh` writes to it.
 */
const requestIds = new Map<string, string>();
const downloads = new Map<string, NodeDownload>();
const listeners = new Set<() => void>();
let unfollow: (() => void) | undefined;

export function bindNodeDownload(nodeId: string, requestId: string): void {
  requestIds.set(nodeId, requestId);
  // One store subscription serves all bound cards: the first bind opens it, and the unbind that
  // empties `requestIds` closes it.
  unfollow ??= subscribeDownloadCenter(refresh);
  refresh();
}

export function unbindNodeDownload(nodeId: string): void {
  requestIds.delete(nodeId);
  refresh();
  if (requestIds.size > 0) return;
  unfollow?.();
  unfollow = undefined;
}

const getNodeDownload = (nodeId: string): NodeDownload | undefined => downloads.get(nodeId);

export function useNodeDownload(nodeId: string): NodeDownload | undefined {
  return useSyncExternalStore(subscribe, () => getNodeDownload(nodeId));
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function refresh(): void {
  let isChanged = false;
  // Both maps are walked, since a newly bound card is missing from `downloads`, while a card just
  // unbound is missing from `requestIds` but still has a snapshot to drop.
  for (const nodeId of new Set([...requestIds.keys(), ...downloads.keys()])) {
    const requestId = requestIds.get(nodeId);
    const task = requestId === undefined ? undefined : getDownloadTask(requestId);
    const next = task && describe(task);
    // An unchanged snapshot keeps its object. `useSyncExternalStore` compares by identity, so a
    // new object each time would redraw cards for nothing.
    if (isSame(downloads.get(nodeId), next)) continue;
    isChanged = true;
    if (next) downloads.set(nodeId, next);
    else downloads.delete(nodeId);
  }
  if (isChanged) [...listeners].forEach((listener) => listener());
}

function describe({ requestId, label, phase, completedBytes, totalBytes }: CloudDownloadTask): NodeDownload {
  // 1500 of 4000 bytes give 37.5, which is rounded to 38. A total of 0 gives 0, and more bytes
  // than the total stay at 100.
  const percent = totalBytes > 0 ? Math.min(100, Math.round((completedBytes / totalBytes) * 100)) : 0;
  const active = phase === 'queued' || phase === 'downloading';
  return { requestId, label, phase, completedBytes, totalBytes, percent, active };
}

function isSame(a: NodeDownload | undefined, b: NodeDownload | undefined): boolean {
  return a === b || (!!a && !!b && (Object.keys(b) as (keyof NodeDownload)[]).every((field) => a[field] === b[field]));
}
