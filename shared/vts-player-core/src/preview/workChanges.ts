/**
 * A work on its way to a page of the player that follows every edit. A page that has just loaded gets it whole; after that
 * only what has changed travels, and the page puts the rest back from what it holds.
 */
import type { PloqChapter, PloqSnapshot } from '#schema';

export interface WorkChanges {
  /** The parts that are others now, undefined where the work no longer has them. */
  parts: { [Name in Exclude<keyof PloqSnapshot, 'chapters'>]?: PloqSnapshot[Name] | undefined };
  /** All chapters in their order: the new ones, and in place of each other its former position. */
  chapters: (PloqChapter | number)[];
}

/** Numbered without a gap, so that a page notices when it has missed one. */
export type SentWork = { edition: number } & (
  | { snapshot: PloqSnapshot; changes?: undefined }
  | { snapshot?: undefined; changes: WorkChanges }
);

/** The studio's end. */
export class WorkSender {
  #held: PloqSnapshot | undefined;
  #edition = 0;

  /** To be called for each page that has loaded: it holds nothing yet. */
  startAnew(): void {
    this.#held = undefined;
  }

  next(snapshot: PloqSnapshot): SentWork {
    const edition = ++this.#edition;
    const held = this.#held;
    this.#held = snapshot;
    return held ? { edition, changes: findChanges(held, snapshot) } : { edition, snapshot };
  }
}

/** The page's end. */
export class WorkReceiver {
  #held: PloqSnapshot | undefined;
  #edition = 0;

  /** Undefined when the changes are of a work that the page doesn't hold. */
  take({ edition, snapshot, changes }: SentWork): PloqSnapshot | undefined {
    if (changes && !(this.#held && edition === this.#edition + 1)) return undefined;
    this.#held = changes ? applyChanges(this.#held!, changes) : snapshot;
    this.#edition = edition;
    return this.#held;
  }
}

/** Looks at no content: what an edit leaves alone stays the same object. */
function findChanges(before: PloqSnapshot, after: PloqSnapshot): WorkChanges {
  const names = Object.keys({ ...before, ...after }) as (keyof PloqSnapshot)[];
  const changed = names.filter((name) => name !== 'chapters' && before[name] !== after[name]);
  return {
    parts: Object.fromEntries(changed.map((name) => [name, after[name]])),
    chapters: after.chapters.map((chapter) => {
      const position = before.chapters.indexOf(chapter);
      return position < 0 ? chapter : position;
    }),
  };
}

/** The same work when nothing has changed. */
function applyChanges(before: PloqSnapshot, { parts, chapters }: WorkChanges): PloqSnapshot {
  const hasSameChapters = chapters.length === before.chapters.length && chapters.every((chapter, i) => chapter === i);
  if (hasSameChapters && Object.keys(parts).length === 0) return before;
  const after = chapters.map((chapter) => (typeof chapter === 'number' ? before.chapters[chapter] : chapter));
  return { ...before, ...parts, chapters: after } as PloqSnapshot;
}
