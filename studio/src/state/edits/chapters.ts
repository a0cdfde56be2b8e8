/** Edits of the list of chapters. Each chapter stands in the list twice: itself, and its reference in the manifest. */
import { type PloqChapter, type PloqChapterRef, PloqChapterSchema, type PloqSnapshot } from '#schema';
import { randomDigits } from './ids.ts';
import { mapChanged, withFields } from './records.ts';

function chapterLabel(index: number): string {
  return `第 ${index + 1} 集`;
}

export function addChapterToSnapshot(snapshot: PloqSnapshot): PloqSnapshot {
  const index = snapshot.chapters.length;
  const digits = randomDigits(7);
  const identity = { index, unitId: `unit-${digits}`, label: chapterLabel(index), title: '新剧集草稿' };
  const chapter = PloqChapterSchema.parse({
    ...identity,
    scenes: [],
    interactions: [],
    connections: [],
    coverTextColor: '#ffffff',
  });
  // Saving gives the chapter its real path and checksum.
  const reference = { ...identity, path: `chapters/chapter_${digits}.json`, checksum: '' };
  return withChapters(snapshot, [...snapshot.chapters, chapter], [...snapshot.main.chapters, reference]);
}

/** The last chapter stays. */
export function deleteChapterFromSnapshot(snapshot: PloqSnapshot, chapterIndex: number): PloqSnapshot | null {
  if (snapshot.chapters.length <= 1 || !snapshot.chapters[chapterIndex]) return null;
  const close = <T extends Numbered>(list: readonly T[]) =>
    list
      .filter((_, index) => index !== chapterIndex)
      .map((item, index) => withFields<Numbered>(item, { index, label: chapterLabel(index) }) as T);
  return withChapters(snapshot, close(snapshot.chapters), close(snapshot.main.chapters));
}

interface Numbered {
  index: number;
  label: string;
}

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
  if (draggedIndex === hoveredIndex || !chapters[draggedIndex] || !chapters[hoveredIndex]) return null;
  const move = <T extends Numbered>(list: readonly T[]) =>
    list
      .toSpliced(draggedIndex, 1)
      .toSpliced(hoveredIndex, 0, ...list.slice(draggedIndex, draggedIndex + 1))
      .map((item, index) => withFields<Numbered>(item, { index }) as T);
  return withChapters(snapshot, move(chapters), move(main.chapters));
}

function withChapters(snapshot: PloqSnapshot, chapters: PloqChapter[], references: PloqChapterRef[]): PloqSnapshot {
  return { ...snapshot, main: withFields(snapshot.main, { chapters: references }), chapters };
}

// The selection stays on its chapter

export function resolveChapterIndexAfterDelete(selectedIndex: number, deletedIndex: number): number {
  if (selectedIndex === deletedIndex) return Math.max(0, selectedIndex - 1);
  return selectedIndex > deletedIndex ? selectedIndex - 1 : selectedIndex;
}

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
