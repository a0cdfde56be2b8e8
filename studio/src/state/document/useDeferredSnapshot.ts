import { useDeferredValue } from 'react';
import type { PloqSnapshot } from '#schema';

/** The open work for what may lag behind while the page is busy, but never a work that is no longer open. */
export function useDeferredSnapshot(snapshot: PloqSnapshot | null): PloqSnapshot | null {
  const deferred = useDeferredValue(snapshot);
  return deferred && snapshot && isSameWork(deferred, snapshot) ? deferred : snapshot;
}

const isSameWork = (a: PloqSnapshot, b: PloqSnapshot) => a.main.meta.bundleId === b.main.meta.bundleId;
