/** Locks on what a work sells: the entry into a chapter, or an exit of an interaction. */
import {
  commercialTargetKey,
  normalizeInteractionExits,
  type PloqCommercialPolicy,
  type PloqCommercialTarget,
  type PloqSnapshot,
} from '#schema';

export interface Lock {
  kind: PloqCommercialTarget['kind'];
  /** The chapter's title, or the exit's name. */
  label: string;
  policy: Extract<PloqCommercialPolicy, { mode: 'restricted' }>;
  /** Locks with the same key open together. */
  entitlementKey: string;
}

function lockOf({ main }: PloqSnapshot, target: PloqCommercialTarget, label: string, isFreeByDefault: boolean) {
  const { points = [], defaults } = main.commercial ?? {};
  const key = commercialTargetKey(target);
  const point = points.find((one) => commercialTargetKey(one.target) === key);
  // Chapters without a policy of their own get the work's default policy, unless they are free. Exits get it only if
  // they ask for it.
  const own = point?.policy ?? { mode: target.kind === 'enterChapter' ? 'inherit' : 'free' };
  const policy = own.mode === 'inherit' && !isFreeByDefault ? defaults?.policy : own;
  if (policy?.mode !== 'restricted') return undefined;
  return { kind: target.kind, label, policy, entitlementKey: point?.entitlementKey ?? key };
}

export function chapterLock(work: PloqSnapshot, chapterIndex: number): Lock | undefined {
  const chapter = work.chapters[chapterIndex];
  const isFree = chapterIndex < (work.main.commercial?.defaults?.freeChapterCount ?? 0);
  return chapter && lockOf(work, { kind: 'enterChapter', chapterUnitId: chapter.unitId }, chapter.title, isFree);
}

export function exitLock(
  work: PloqSnapshot,
  { id: interactionId, chapterIndex }: { id: string; chapterIndex: number },
  { id: exitId, name }: { id: string; name: string },
): Lock | undefined {
  const chapterUnitId = work.chapters[chapterIndex]?.unitId ?? '';
  return lockOf(work, { kind: 'selectExit', chapterUnitId, interactionId, exitId }, name, false);
}

/** All locks of a work: first those of its chapters, then those of its exits. */
export function findLocks(work: PloqSnapshot): Lock[] {
  const chapters = work.chapters.map((_, chapterIndex) => chapterLock(work, chapterIndex));
  const exits = work.chapters.flatMap(({ interactions }, chapterIndex) =>
    interactions.flatMap((interaction) =>
      normalizeInteractionExits(interaction).map((exit) => exitLock(work, { id: interaction.id, chapterIndex }, exit)),
    ),
  );
  return [...chapters, ...exits].filter((lock) => lock !== undefined);
}
