/** Edits of the chapter list. Each chapter is in two lists: `chapters`, and the references in `main.chapters`. */
import {
  type PloqChapter,
  type PloqChapterRef,
  PloqChapterSchema,
  type PloqSnapshot,
  type StageReceiverActionItem,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { changeStages } from '../stages/changeStages.ts';
import { withoutLooseEnds } from './connections.ts';
import { randomDigits } from './ids.ts';
import { mapChanged, withFields } from './records.ts';

/**
 * Turns an index, which counts from zero, into a label that counts from one. For a label to be
 * renumbered after a deletion, its form must be among those in `deleteChapterFromSnapshot`.
 */
function chapterLabel(index: number): string {
  return translate('canvas.new.chapter', '第 {n} 集', { n: index + 1 });
}

export function addChapterToSnapshot(snapshot: PloqSnapshot): PloqSnapshot {
  const index = snapshot.chapters.length;
  const chapter = PloqChapterSchema.parse({
    index,
    unitId: `unit-${randomDigits(7)}`,
    label: chapterLabel(index),
    title: translate('canvas.new.chapter_title', '新剧集草稿'),
    scenes: [],
    interactions: [],
    connections: [],
    coverTextColor: '#ffffff',
  });
  return appendChapter(snapshot, chapter);
}

/**
 * Adds the chapter to both lists at once. Its `index` is taken as it is, so the caller must have
 * set it to the present number of chapters.
 */
export function appendChapter(snapshot: PloqSnapshot, chapter: PloqChapter): PloqSnapshot {
  const { index, unitId, label, title } = chapter;
  // Saving gives the chapter its real path and checksum.
  const reference = { index, unitId, label, title, path: `chapters/${unitId}.json`, checksum: '' };
  return withChapters(snapshot, [...snapshot.chapters, chapter], [...snapshot.main.chapters, reference]);
}

/** Deletes a chapter. Default labels such as "Chapter 3" are renumbered; labels that the author wrote stay. */
export function deleteChapterFromSnapshot(snapshot: PloqSnapshot, chapterIndex: number): PloqSnapshot | null {
  const rest = withoutChapter(snapshot, chapterIndex);
  // `index` is the place after the deletion. A chapter behind the gap was at `index + 1` before,
  // so its default label had the number `index + 2`. With chapter 1 deleted, 'Chapter 3' is now at
  // 1, matches 1 + 2 and becomes 'Chapter 2'.
  const follow = (label: string, index: number) => {
    // The whole label must match, with exactly the former number. Other numbers and any added
    // words mark it as the author's.
    const numbered = ['第 # 集', '第 # 章', 'Chapter #'].map((form) => form.replace('#', `${index + 2}`));
    return index >= chapterIndex && numbered.includes(label) ? label.replace(/\d+/, `${index + 1}`) : label;
  };
  // Used for both lists, so that a chapter and its reference get the same label.
  const relabel = <T extends Numbered>(list: readonly T[]) =>
    list.map((item, index) => withFields<Numbered>(item, { label: follow(item.label, index) }) as T);
  return rest && withChapters(rest, relabel(rest.chapters), relabel(rest.main.chapters));
}

/** Removes a chapter and all connections to and from it. Returns null for the only chapter. */
export function withoutChapter(snapshot: PloqSnapshot, chapterIndex: number): PloqSnapshot | null {
  // Also null for an index without a chapter.
  if (snapshot.chapters.length <= 1 || !snapshot.chapters[chapterIndex]) return null;
  // Removes by place, in copies. This relies on both lists having the same order.
  const close = <T>(list: readonly T[]) => list.toSpliced(chapterIndex, 1);
  const closed = withChapters(snapshot, close(snapshot.chapters), close(snapshot.main.chapters));
  const rest = withoutLooseEnds(numberChapters(closed));
  // Stickers that led to the removed chapter now lead to the next one, or else to the last.
  const last = snapshot.chapters.length - 1;
  // Places are those before the removal. With chapter 1 of four removed, 2 becomes 1 and 3 becomes
  // 2, while 1 stays and so means the next chapter. With chapter 3 removed, `place === last` turns
  // 3 into 2.
  return followChapters(rest, (place) => (place > chapterIndex || place === last ? place - 1 : place));
}

/**
 * The fields that a receiver shares with the actions inside it, so that `follow` can handle both.
 */
type Leading = Pick<StageReceiverActionItem, 'actionType' | 'targetChapterIndex' | 'targetChapterUnitId'>;

/** Updates the chapter indexes in stickers. Index 0 without a unit id means the story's start, so it stays. */
function followChapters(snapshot: PloqSnapshot, newPlaceOf: (place: number) => number): PloqSnapshot {
  const follow = <Action extends Leading>(action: Action): Action => {
    const { actionType, targetChapterIndex: place, targetChapterUnitId } = action;
    if (actionType !== 'system_restart' || (place === 0 && !targetChapterUnitId)) return action;
    const targetChapterIndex = newPlaceOf(place);
    // A chapter that comes to the first place needs its unit id, or its index 0 would be read as
    // the story's start and no longer follow it. At other places the index is enough and the id is
    // cleared. `snapshot` must already have the new order.
    const comesFirst = targetChapterIndex === 0 ? snapshot.chapters[0]?.unitId : undefined;
    return withFields<Leading>(action, { targetChapterIndex, targetChapterUnitId: comesFirst }) as Action;
  };
  return changeStages(snapshot, (stage) =>
    withFields(stage, {
      entities: mapChanged(stage.entities, (entity) =>
        withFields(entity, {
          receivers: mapChanged(entity.receivers, (receiver) =>
            withFields(follow(receiver), { actions: mapChanged(receiver.actions, follow) }),
          ),
        }),
      ),
    }),
  );
}

/**
 * What `relabel` and `number` need of an item, so that each can take chapters as well as
 * references.
 */
interface Numbered {
  index: number;
  label: string;
}

/**
 * Writes the fields to the chapter and the shared ones to its reference. Returns the same snapshot
 * if the values are the same or no chapter has this index.
 */
export function updateChapterDataInSnapshot(
  snapshot: PloqSnapshot,
  chapterIndex: number,
  fields: Partial<PloqChapter>,
): PloqSnapshot {
  const { chapters, main } = snapshot;
  return withChapters(
    snapshot,
    mapChanged(chapters, (chapter) => (chapter === chapters[chapterIndex] ? withFields(chapter, fields) : chapter)),
    mapChanged(main.chapters, (reference) => {
      if (reference !== main.chapters[chapterIndex]) return reference;
      // Picks just these four, so that fields such as `coverTextColor` don't get into the
      // reference.
      const { index, unitId, label, title } = { ...reference, ...fields };
      return withFields(reference, { index, unitId, label, title });
    }),
  );
}

export function reorderChaptersInSnapshot(
  snapshot: PloqSnapshot,
  draggedIndex: number,
  hoveredIndex: number,
): PloqSnapshot | null {
  const { chapters, main } = snapshot;
  // Null tells the caller that nothing moved, so the selection is left alone too.
  if (draggedIndex === hoveredIndex || !chapters[draggedIndex] || !chapters[hoveredIndex]) return null;
  // `hoveredIndex` counts in the list without the dragged item, so the item ends up at exactly
  // that index in both directions. For a, b, c, d, moving 0 to 2 gives b, c, d and then b, c, a,
  // d.
  const move = <T>(list: readonly T[]) =>
    list.toSpliced(draggedIndex, 1).toSpliced(hoveredIndex, 0, ...list.slice(draggedIndex, draggedIndex + 1));
  const moved = numberChapters(withChapters(snapshot, move(chapters), move(main.chapters)));
  // Stickers shift by the same rule as the selection, from the places before the move.
  return followChapters(moved, (place) => resolveChapterIndexAfterReorder(place, draggedIndex, hoveredIndex));
}

/** Sets each chapter's `index` to its place in the list. Chapter files are named after it. */
export function numberChapters(snapshot: PloqSnapshot): PloqSnapshot {
  // `indexOf` finds an item by identity, so the same object must not be in a list twice.
  const number = <T extends Numbered>(list: T[]) =>
    mapChanged(list, (item) => withFields<Numbered>(item, { index: list.indexOf(item) }) as T);
  return withChapters(snapshot, number(snapshot.chapters), number(snapshot.main.chapters));
}

/**
 * Replaces both lists in one snapshot. They must have the same order, since the edits above
 * address a chapter and its reference by one index.
 */
function withChapters(snapshot: PloqSnapshot, chapters: PloqChapter[], references: PloqChapterRef[]): PloqSnapshot {
  return withFields(snapshot, { main: withFields(snapshot.main, { chapters: references }), chapters });
}

// The selection stays on its chapter

export function resolveChapterIndexAfterDelete(selectedIndex: number, deletedIndex: number): number {
  // The chapter before the deleted one is shown. If the first was deleted, the index stays 0,
  // where the next one now is.
  if (selectedIndex === deletedIndex) return Math.max(0, selectedIndex - 1);
  return selectedIndex > deletedIndex ? selectedIndex - 1 : selectedIndex;
}

/**
 * All indexes are places before the move. Moving 0 to 2 turns 1 into 0 and 2 into 1, while 3
 * stays; moving 3 to 1 turns 1 into 2 and 2 into 3, while 0 stays.
 */
export function resolveChapterIndexAfterReorder(
  selectedIndex: number,
  draggedIndex: number,
  hoveredIndex: number,
): number {
  if (selectedIndex === draggedIndex) return hoveredIndex;
  if (draggedIndex < selectedIndex && hoveredIndex >= selectedIndex) return selectedIndex - 1;
  if (draggedIndex > selectedIndex && hoveredIndex <= selectedIndex) return selectedIndex + 1;
  return selectedIndex;
}
