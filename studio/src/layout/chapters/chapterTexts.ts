import type { PloqChapter } from '#schema';

/** Label and title in one, without saying anything twice. */
export function chapterHeading({ label, title }: Pick<PloqChapter, 'label' | 'title'>, index: number): string {
  if (!label && !title) return `第 ${index + 1} 幕`;
  return !label || title.includes(label) ? title : [label, title].filter(Boolean).join(' · ');
}

/** What a closed outline still says: where the author is. */
export function currentChapterLine(chapter: PloqChapter | undefined, index: number): string {
  return `当前：${chapter?.label || `第 ${index + 1} 章`} · ${chapter?.scenes.length ?? 0} 个场景`;
}
