import type { PloqSnapshot } from '#schema';
import { normalizeRootKey } from '../../auth/assetResolvers.ts';

/**
 * Which project folder a snapshot belongs to. The page learns of a new folder and of its story at different moments, and a
 * save in between must never write one work into the folder of another.
 */
const roots = new WeakMap<PloqSnapshot, string>();

/** Whoever reads a work from a folder, or makes one for it, says so here. Edits then pass the folder on. */
export function bindSnapshotToRoot(snapshot: PloqSnapshot, projectRoot: string): void {
  roots.set(snapshot, projectRoot);
}

export function snapshotRootOf(snapshot: PloqSnapshot | null): string | undefined {
  return snapshot ? roots.get(snapshot) : undefined;
}

/** False only for a snapshot that is known to come from another folder. */
export function belongsToRoot(snapshot: PloqSnapshot, projectRoot: string): boolean {
  const root = roots.get(snapshot);
  return root === undefined || normalizeRootKey(root) === normalizeRootKey(projectRoot);
}
