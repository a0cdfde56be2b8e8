/*
 * Adds, changes and deletes whole chapters. Each operation first checks its input against the
 * current snapshot, then gives context.edit a function that derives the new work from the one it
 * receives, along with a description and the chapter's unitId. Nothing is awaited between the
 * check and the edit, so an index found in the check can be used in the edit.
 */
import { type PloqChapter, PloqChapterSchema } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { appendChapter, updateChapterDataInSnapshot, withoutChapter } from '#studio/state/edits/chapters.ts';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { givenFields } from '../givenFields.ts';
import { requireChapter, requireText } from './chapterAccess.ts';
import { buildScene } from './nodeBuilders.ts';

export function createChapter(params: { title: string; label?: string }, context: StudioExecutionContext) {
  const title = requireText(params.title, '章节标题 (title) 不能为空');
  const snapshot = context.getSnapshot();
  const index = snapshot.chapters.length;
  // The random digits keep ids apart when a place is used again. If the third of three chapters is
  // deleted and another is added, both ids begin with "chapter-3-".
  const unitId = `chapter-${index + 1}-${randomDigits(7)}`;
  const label = params.label?.trim() || translate('canvas.new.numbered_chapter', '第 {n} 章', { n: index + 1 });
  // buildScene needs a chapter to build for, and the new one isn't in the snapshot yet. This empty
  // one stands in until the opening scene is ready, so the chapter enters the work together with
  // its entry.
  const empty = PloqChapterSchema.parse({ index, unitId, label, title, scenes: [], interactions: [], connections: [] });
  const opening = buildScene(
    { work: snapshot, chapter: empty },
    {
      label: translate('canvas.new.chapter_opening', '{title}·开场', { title }),
      summary: translate('canvas.new.chapter_opening_summary', '章节开篇场景'),
      isEntry: true,
    },
    { x: 100, y: 150 },
  );
  // Sets the number here, whatever buildScene chose, because this is the chapter's first scene.
  const chapter = { ...empty, scenes: [{ ...opening, number: '01' }] };
  context.edit((work) => appendChapter(work, chapter), {
    description: `新建章节: ${title}`,
    chapterUnitId: unitId,
  });
  return { success: true, chapterIndex: index, chapter };
}

type ChapterUpdate = { chapterIndex: number } & Partial<
  Pick<PloqChapter, 'title' | 'label' | 'coverImageAssetId' | 'coverScaleMode' | 'coverScaleModeCustomized'>
>;

export function updateChapter(params: ChapterUpdate, context: StudioExecutionContext) {
  const { chapter, index } = requireChapter(params.chapterIndex, context);
  // An empty coverImageAssetId skips the check for a media reference and is passed on as it is.
  // Giving a coverScaleMode also marks it as customized, unless the caller sets that flag: an
  // explicit false is kept, because `??` replaces only null and undefined.
  const fields = givenFields({
    title: params.title?.trim(),
    label: params.label?.trim(),
    coverImageAssetId: params.coverImageAssetId && assertMediaReference(params.coverImageAssetId),
    coverScaleMode: params.coverScaleMode,
    coverScaleModeCustomized: params.coverScaleModeCustomized ?? (params.coverScaleMode && true),
  });
  context.edit((work) => updateChapterDataInSnapshot(work, index, fields), {
    description: `更新第 ${index + 1} 章节信息`,
    chapterUnitId: chapter.unitId,
  });
  return { chapterIndex: index, changedFields: Object.keys(fields) };
}

export function deleteChapter({ chapterIndex }: { chapterIndex: number }, context: StudioExecutionContext) {
  const { snapshot, chapter } = requireChapter(chapterIndex, context);
  // A work must keep at least one chapter, so the only one can't be deleted. The test runs before
  // the edit, so a refusal changes nothing.
  if (snapshot.chapters.length < 2) {
    throw new StudioApiError('UNSUPPORTED_OPERATION', '工程至少保留一个章节，无法删除唯一章节');
  }
  context.edit((work) => withoutChapter(work, chapterIndex), {
    description: `删除章节: ${chapter.title}`,
    chapterUnitId: chapter.unitId,
  });
  return { success: true, deletedChapterIndex: chapterIndex, title: chapter.title };
}
