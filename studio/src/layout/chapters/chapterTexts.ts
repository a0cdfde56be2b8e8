import type { PloqChapter } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';

/** Hides "prologue", the label that names the file of a new work's first chapter. */
const shownLabel = (label = '') => (label === 'prologue' ? '' : label);

/** Joins label and title. A title that contains the label stands alone. */
export function chapterHeading(chapter: Pick<PloqChapter, 'label' | 'title'>, index: number, t: TranslateFn): string {
  const [label, title] = [shownLabel(chapter.label), chapter.title];
  if (!label && !title) return t('left_sidebar.outline.nameless', '第 {n} 幕', { n: index + 1 });
  return !label || title.includes(label) ? title : [label, title].filter(Boolean).join(' · ');
}

/** The line under a collapsed chapter list: the current chapter and its number of scenes. */
export function currentChapterLine(chapter: PloqChapter | undefined, index: number, t: TranslateFn): string {
  return t('left_sidebar.outline.current', '当前：{chapter} · {count} 个场景', {
    chapter: shownLabel(chapter?.label) || t('left_sidebar.outline.nth_chapter', '第 {n} 章', { n: index + 1 }),
    count: chapter?.scenes.length ?? 0,
  });
}
