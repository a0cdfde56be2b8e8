/*
 * Checks the edits of the chapter list and the functions that keep the selected index on its
 * chapter. The tests share one story of four chapters, which is possible because each edit returns
 * a new snapshot. Chapters are recognised by the id of their first scene, since their labels and
 * indexes change as they move. `outline` also compares the two chapter lists, so calling it is a
 * check in itself.
 */
import { expect, test } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { scene, story } from './testStory.ts';
import {
  addChapterToSnapshot,
  deleteChapterFromSnapshot,
  reorderChaptersInSnapshot,
  resolveChapterIndexAfterDelete,
  resolveChapterIndexAfterReorder,
  updateChapterDataInSnapshot,
} from './chapters.ts';

const work = story(...['a', 'b', 'c', 'd'].map((id) => ({ scenes: [scene(id)] })));

/** Each chapter as its first scene, label and index; its reference must agree. */
function outline({ chapters, main }: PloqSnapshot): string[] {
  // Picks the four fields that a chapter and its reference have in common.
  const identity = ({
    index,
    unitId,
    label,
    title,
  }: PloqSnapshot['main']['chapters'][number] | PloqSnapshot['chapters'][number]) => ({ index, unitId, label, title });
  expect(main.chapters.map(identity)).toEqual(chapters.map(identity));
  return chapters.map(({ scenes, label, index }) => [scenes[0]?.id ?? '-', label, index].join(' '));
}

test('a new chapter comes last', () => {
  const added = addChapterToSnapshot(work);
  // The dash stands for a chapter without scenes. The label counts from one and the index from
  // zero, hence 5 and 4.
  expect(outline(added).at(-1)).toBe('- 第 5 集 4');
  // Compares by identity: chapters that an edit doesn't touch must stay the same objects.
  expect(added.chapters.slice(0, 4).every((chapter, index) => chapter === work.chapters[index])).toBe(true);
  expect(added.main.chapters.at(-1)).toMatchObject({ title: '新剧集草稿', checksum: '' });
});

test('the chapters after a deleted one move up with their numbers, and the last one stays', () => {
  // Has the parameters of a reducer, so `reduce` gives each text to the chapter at the same place.
  const label = (snapshot: PloqSnapshot, text: string, index: number) =>
    updateChapterDataInSnapshot(snapshot, index, { label: text });
  const left = deleteChapterFromSnapshot(['序章', '第 2 集', 'Chapter 3', '第 4 章'].reduce(label, work), 1)!;
  // 'Chapter 3' and '第 4 章' carried the numbers of their old places and count down by one; '序章'
  // has no number to follow.
  expect(outline(left)).toEqual(['a 序章 0', 'c Chapter 2 1', 'd 第 3 章 2']);
  const season = ['第 11 集', '第 12 集', '第 13 集', '第 14 集'].reduce(label, work);
  // The second chapter moves to the first place, but its default label would have been '第 2 集'.
  // The 12 is therefore the author's and stays.
  expect(outline(deleteChapterFromSnapshot(season, 0)!)[0]).toBe('b 第 12 集 0');
  expect(deleteChapterFromSnapshot(work, 4)).toBeNull();
  expect(deleteChapterFromSnapshot(story({}), 0)).toBeNull();
  // With chapter 1 deleted, the selection on it falls back to 0, and those behind it move up by
  // one.
  expect([0, 1, 2, 3].map((selected) => resolveChapterIndexAfterDelete(selected, 1))).toEqual([0, 0, 1, 2]);
  expect(resolveChapterIndexAfterDelete(0, 0)).toBe(0);
});

test.each([
  [0, 2, 'bcad'],
  [3, 1, 'adbc'],
])('a chapter moves from %i to %i, and the selection stays on its chapter', (from, to, order) => {
  const firstScenes = outline(reorderChaptersInSnapshot(work, from, to)!).map((line) => line[0]);
  expect(firstScenes.join('')).toBe(order);
  for (const [selected, id] of ['a', 'b', 'c', 'd'].entries()) {
    expect(firstScenes[resolveChapterIndexAfterReorder(selected, from, to)]).toBe(id);
  }
});

test('stickers lead to their chapter wherever it goes, and to the next one once it is deleted; those to the beginning stay there', () => {
  const leadTo = (targetChapterIndex: number) => ({ actionType: 'system_restart', targetChapterIndex });
  // Three receivers lead to a chapter themselves and the fourth through an action inside it, so
  // both levels are covered.
  const receivers = [...[0, 1, 2].map(leadTo), { actions: [leadTo(3)] }];
  const victory = { entities: [{ id: 'button', receivers }] };
  const led = story(...['a', 'b', 'c', 'd'].map((id) => ({ scenes: [scene(id, [10], { endingStage: { victory } })] })));
  /** The first scenes of the chapters to which the buttons lead. */
  const goals = (changed: PloqSnapshot | null) =>
    changed?.chapters[0]?.scenes[0]?.endingStage?.victory?.entities[0]?.receivers
      .flatMap((receiver) => [receiver, ...receiver.actions])
      .filter(({ actionType }) => actionType === 'system_restart')
      .map(({ targetChapterIndex }) => changed.chapters[targetChapterIndex]?.scenes[0]?.id)
      .join('');
  // The order is now b, c, a, d. The first sticker means the beginning and leads to b; the others
  // still lead to b, c and d.
  expect(goals(reorderChaptersInSnapshot(led, 0, 2))).toBe('bbcd');
  expect(goals(deleteChapterFromSnapshot(led, 1))).toBe('accd');
  // No chapter follows the deleted one, so its sticker leads to the new last one, c.
  expect(goals(deleteChapterFromSnapshot(led, 3))).toBe('abcc');
  // The sticker to b now has index 0, just like the one to the beginning. Moving b back shows that
  // they are still told apart: otherwise the second result would be 'aacd'.
  const inFront = reorderChaptersInSnapshot(led, 1, 0)!;
  expect([goals(inFront), goals(reorderChaptersInSnapshot(inFront, 0, 1))]).toEqual(['bbcd', 'abcd']);
});

test('a chapter that is dropped where it was changes nothing', () => {
  expect([reorderChaptersInSnapshot(work, 2, 2), reorderChaptersInSnapshot(work, 0, 4)]).toEqual([null, null]);
});

test('a chapter and its reference are renamed together', () => {
  const renamed = updateChapterDataInSnapshot(work, 1, { title: '港口', coverTextColor: '#000000' });
  // Called for its built-in check that both lists got the new title.
  outline(renamed);
  expect(renamed.chapters[1]).toMatchObject({ title: '港口', coverTextColor: '#000000' });
  expect(renamed.main.chapters[1]).not.toHaveProperty('coverTextColor');
  expect(renamed.chapters[0]).toBe(work.chapters[0]);
  // Saving the dialog unchanged must not put an empty step before the undo of a price.
  expect(updateChapterDataInSnapshot(renamed, 1, { title: '港口' })).toBe(renamed);
});
