import { buildExtensionPlan, type ExtensionPlan, type HostTarget, resolveHostProfile } from '#core';
import { normalizeOwnPloqSnapshot, type PloqRuntimeExtension, type PloqSnapshot } from '#schema';

/** A work that is ready to be played. */
export interface Work {
  snapshot: PloqSnapshot;
  plan: ExtensionPlan;
  /** Identifies the work in the browser's storage and to the studio. */
  scope: string;
}

/** Prepares a work that was just loaded. An older format is converted in place. */
export const prepareWork = (stored: PloqSnapshot, target: HostTarget): Work =>
  describeWork(normalizeOwnPloqSnapshot(stored), target);

/** Describes a work that has the current format already, as after an edit in the studio. */
export function describeWork(snapshot: PloqSnapshot, target: HostTarget): Work {
  const plan = buildExtensionPlan({ snapshot, profile: resolveHostProfile(target)! });
  const scope = snapshot.main.meta.bundleId || snapshot.chapters[0]?.unitId || 'default';
  return { snapshot, plan, scope };
}

export function replanWithout(work: Work, left: readonly PloqRuntimeExtension[]): Work {
  const { runtimeExtensions = [], officialExtensions } = work.snapshot;
  const snapshot = { officialExtensions, runtimeExtensions: runtimeExtensions.filter((one) => !left.includes(one)) };
  return { ...work, plan: buildExtensionPlan({ snapshot, profile: work.plan.profile }) };
}
