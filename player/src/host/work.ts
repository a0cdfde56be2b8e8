import { buildExtensionPlan, type ExtensionPlan, type HostTarget, resolveHostProfile } from '#core';
import { normalizePloqSnapshot, type PloqSnapshot } from '#schema';

/** A work that is ready to be played. */
export interface Work {
  snapshot: PloqSnapshot;
  plan: ExtensionPlan;
  /** Names the work's saves. */
  scope: string;
}

export function openWork(stored: PloqSnapshot, target: HostTarget): Work {
  const snapshot = normalizePloqSnapshot(stored);
  const plan = buildExtensionPlan({ snapshot, profile: resolveHostProfile(target)! });
  const scope = snapshot.main.meta.bundleId || snapshot.chapters[0]?.unitId || 'default';
  return { snapshot, plan, scope };
}
