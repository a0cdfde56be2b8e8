/** Creates unlock rules, and removes those of deleted chapters and exits. */
import {
  type PloqCommercialPoint,
  type PloqCommercialTarget,
  type PloqSnapshot,
  commercialTargetKey,
  normalizeInteractionExits,
} from '#schema';

export function newCommercialPoint(target: PloqCommercialTarget, label: string): PloqCommercialPoint {
  return {
    pointId: crypto.randomUUID(),
    target: { ...target },
    label,
    entitlementKey: crypto.randomUUID(),
    scope: 'permanent',
    policy: { mode: 'inherit' },
    overridableFields: ['mode', 'methods', 'coinPrice'],
  };
}

/** Whether a rule's unlock expires or is shared with other rules. The simple editors must not change such a rule. */
export function isAdvancedCommercialPoint(snapshot: PloqSnapshot, point: PloqCommercialPoint | undefined): boolean {
  if (!point) return false;
  const points = snapshot.main.commercial?.points ?? [];
  const isShared = points.filter(({ entitlementKey }) => entitlementKey === point.entitlementKey).length > 1;
  return point.scope !== 'permanent' || isShared;
}

/**
 * Drops the rules of deleted chapters and exits. If the work has defaults, every chapter gets a rule for its entry.
 * Runs on every edit, so a snapshot that needs no change is returned as the same object.
 */
export function reconcileCommercialSnapshot(snapshot: PloqSnapshot): PloqSnapshot {
  const { commercial } = snapshot.main;
  if (!commercial) return snapshot;

  const points = livePoints(snapshot, commercial.points);
  const missing = commercial.defaults ? missingChapterPoints(snapshot, points) : [];
  if (points.length === commercial.points.length && missing.length === 0) return snapshot;
  return {
    ...snapshot,
    main: { ...snapshot.main, commercial: { ...commercial, points: [...points, ...missing] } },
  };
}

/** Applies `reconcileCommercialSnapshot` to a draft that is changed in place. */
export function reconcileCommercialDraft(draft: PloqSnapshot): void {
  draft.main = reconcileCommercialSnapshot(draft).main;
}

function livePoints({ chapters }: PloqSnapshot, points: readonly PloqCommercialPoint[]): PloqCommercialPoint[] {
  return points.filter(({ target }) =>
    chapters.some(({ unitId, interactions }) => {
      if (unitId !== target.chapterUnitId) return false;
      if (target.kind === 'enterChapter') return true;
      const interaction = interactions.find(({ id }) => id === target.interactionId);
      return normalizeInteractionExits(interaction).some(({ id }) => id === target.exitId);
    }),
  );
}

function missingChapterPoints(
  { chapters }: PloqSnapshot,
  points: readonly PloqCommercialPoint[],
): PloqCommercialPoint[] {
  const sold = new Set(points.map(({ target }) => commercialTargetKey(target)));
  return chapters.flatMap(({ unitId, title }) => {
    const target = { kind: 'enterChapter', chapterUnitId: unitId } as const;
    return sold.has(commercialTargetKey(target)) ? [] : [newCommercialPoint(target, title)];
  });
}
