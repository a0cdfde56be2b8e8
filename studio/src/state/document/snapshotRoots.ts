import type { PloqSnapshot } from '#schema';
import { normalizeRootKey } from '../files/assetResolvers.ts';

/**
 * Which project folder a snapshot belongs to. The page learns of a new folder and of its story at different moments, and a
 * save in between must never write one work into the folder of another.
 */
const roots = new WeakMap<PloqSnapshot, string>();

/** Called when a work is read from a folder or made for one. Edits then pass the folder on. */
export function bindSnapshotToRoot(snapshot: PloqSnapshot, projectRoot: string): void {
  roots.set(snapshot, projectRoot);
}

/** False only for a snapshot that is known to come from another folder. */
export function belongsToRoot(snapshot: PloqSnapshot, projectRoot: string): boolean {
  const root = roots.get(snapshot);
  return root === undefined || normalizeRootKey(root) === normalizeRootKey(projectRoot);
}
