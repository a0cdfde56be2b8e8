/** What a work sells: the entry into a chapter, or an exit of an interaction. */
import { commercialTargetKey, type PloqCommercialPolicy, type PloqCommercialTarget, type PloqSnapshot } from '#schema';

export interface Lock {
  kind: PloqCommercialTarget['kind'];
  /** The chapter's title, or the exit's name. */
  label: string;
  policy: Extract<PloqCommercialPolicy, { mode: 'restricted' }>;
  /** Locks that share it open together. */
  entitlementKey: string;
}

function lockOf({ main }: PloqSnapshot, target: PloqCommercialTarget, label: string, isFreeByDefault: boolean) {
  const { points = [], defaults } = main.commercial ?? {};
  const key = commercialTargetKey(target);
  const point = points.find((one) => commercialTargetKey(one.target) === key);
  // The work's defaults reach every chapter, but only those exits that ask for them.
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

/** A move of the story that waits before a lock. */
export interface HeldMove {
  lock: Lock;
  goOn(): void;
  /** The story came here by itself, and has nothing left to play where it is. */
  isDeadEnd: boolean | undefined;
}

/** No service grants anything, so only an author on trial gets through, and only until the next restart. */
export class Gate {
  held: HeldMove | undefined;
  readonly #opened = new Set<string>();

  firstClosed(...locks: (Lock | undefined)[]): Lock | undefined {
    return locks.find((lock) => lock && !this.#opened.has(lock.entitlementKey));
  }

  open({ entitlementKey }: Lock): void {
    this.#opened.add(entitlementKey);
  }

  closeAll(): void {
    this.#opened.clear();
  }

  release(): HeldMove | undefined {
    const { held } = this;
    this.held = undefined;
    return held;
  }
}
