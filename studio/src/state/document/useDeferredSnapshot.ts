import { useDeferredValue } from 'react';
import type { PloqSnapshot } from '#schema';

/** Returns a snapshot that may lag behind while the page is busy, but never one of another work. */
export function useDeferredSnapshot(snapshot: PloqSnapshot | null): PloqSnapshot | null {
  const deferred = useDeferredValue(snapshot);
  return deferred && snapshot && isSameWork(deferred, snapshot) ? deferred : snapshot;
}

const isSameWork = (a: PloqSnapshot, b: PloqSnapshot) => a.main.meta.bundleId === b.main.meta.bundleId;
