import type { PloqChapter } from '#schema';

/** A new work's first chapter is labelled for its file, not for the author. */
const shownLabel = (label = '') => (label === 'prologue' ? '' : label);

/** Label and title in one, without saying anything twice. */
export function chapterHeading(chapter: Pick<PloqChapter, 'label' | 'title'>, index: number): string {
  const [label, title] = [shownLabel(chapter.label), chapter.title];
  if (!label && !title) return `第 ${index + 1} 幕`;
  return !label || title.includes(label) ? title : [label, title].filter(Boolean).join(' · ');
}

/** What a closed outline still says: where the author is. */
export function currentChapterLine(chapter: PloqChapter | undefined, index: number): string {
  return `当前：${shownLabel(chapter?.label) || `第 ${index + 1} 章`} · ${chapter?.scenes.length ?? 0} 个场景`;
}
