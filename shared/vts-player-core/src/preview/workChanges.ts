import type { PloqChapter, PloqSnapshot } from '#schema';

/** What edits have made of a work, for a page that holds it as it was before them. */
export interface WorkChanges {
  /** The parts that are others now, undefined where the work no longer has them. */
  parts: { [Name in Exclude<keyof PloqSnapshot, 'chapters'>]?: PloqSnapshot[Name] | undefined };
  /** All chapters in their order: the new ones, and in place of each other its former position. */
  chapters: (PloqChapter | number)[];
}

/** Looks at no content: what an edit leaves alone stays the same object. */
export function findWorkChanges(before: PloqSnapshot, after: PloqSnapshot): WorkChanges {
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

export const applyWorkChanges = (before: PloqSnapshot, { parts, chapters }: WorkChanges): PloqSnapshot =>
  ({
    ...before,
    ...parts,
    chapters: chapters.map((chapter) => (typeof chapter === 'number' ? before.chapters[chapter] : chapter)),
  }) as PloqSnapshot;
