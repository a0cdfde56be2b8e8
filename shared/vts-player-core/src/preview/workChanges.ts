/**
 * The messages by which a page of the player gets a work and its edits. A page that has just loaded gets the whole
 * work; later messages carry only what has changed, and the page adds the rest from its own copy.
 */
import type { PloqChapter, PloqSnapshot } from '#schema';

export interface WorkChanges {
  /** The parts that have changed. Undefined: the work no longer has the part. */
  parts: { [Name in Exclude<keyof PloqSnapshot, 'chapters'>]?: PloqSnapshot[Name] | undefined };
  /** All chapters in order: a changed one as a whole, an unchanged one as its former position. */
  chapters: (PloqChapter | number)[];
}

/** A message to a page. `edition` counts the messages, so the page notices a gap. */
export type SentWork = { edition: number } & (
  | { snapshot: PloqSnapshot; changes?: undefined }
  | { snapshot?: undefined; changes: WorkChanges }
);

/** Pages that list this among their capabilities take changes. Others get the whole work each time. */
export const WORK_CHANGES = 'WORK_CHANGES';

export class WorkSender {
  #held: PloqSnapshot | undefined;
  sendsWhole = false;
  #edition = 0;

  /** Call this with the first message of a page that has loaded: the next one to it then carries the whole work. */
  startAnew({ capabilities }: { capabilities?: unknown }): void {
    this.#held = undefined;
    this.sendsWhole = !(Array.isArray(capabilities) && capabilities.includes(WORK_CHANGES));
  }

  next(snapshot: PloqSnapshot): SentWork {
    const edition = ++this.#edition;
    const held = this.#held;
    if (!this.sendsWhole) this.#held = snapshot;
    return held ? { edition, changes: findChanges(held, snapshot) } : { edition, snapshot };
  }
}

export class WorkReceiver {
  #held: PloqSnapshot | undefined;
  #edition = 0;

  /** Returns the new work. Undefined if the page has missed a message, and so must ask for the whole work. */
  take({ edition, snapshot, changes }: SentWork): PloqSnapshot | undefined {
    if (changes && !(this.#held && edition === this.#edition + 1)) return undefined;
    this.#held = changes ? applyChanges(this.#held!, changes) : snapshot;
    this.#edition = edition;
    return this.#held;
  }
}

/** Compares by identity only, since whatever an edit leaves alone stays the same object. */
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

/** Returns the same work when nothing has changed. */
function applyChanges(before: PloqSnapshot, { parts, chapters }: WorkChanges): PloqSnapshot {
  const hasSameChapters = chapters.length === before.chapters.length && chapters.every((chapter, i) => chapter === i);
  if (hasSameChapters && Object.keys(parts).length === 0) return before;
  const after = chapters.map((chapter) => (typeof chapter === 'number' ? before.chapters[chapter] : chapter));
  return { ...before, ...parts, chapters: after } as PloqSnapshot;
}
