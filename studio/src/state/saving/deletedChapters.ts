import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { prepareChapterTexts } from '../bundle/chapterText.ts';
import { chapterExportCache } from '../bundle/storyFiles.ts';
import type { DocumentFollower } from '../document/OpenDocument.ts';
import { keepOriginal } from '../files/originals.ts';
import { lastWrites } from './lastWrites.ts';

const inOrder = createQueues();
lastWrites.add(() => inOrder.idle());

/** Keeps copies of deleted chapters: undo drops old steps, and a chapter may hold months of work. */
export const keepDeletedChapters: DocumentFollower = ({ projectRoot, current }, { chapters }) => {
  if (!projectRoot || !current || current.chapters === chapters) return;
  const staying = new Set(chapters.map(({ unitId }) => unitId));
  const deleted = current.chapters.filter(
    ({ unitId, scenes, interactions }) => !staying.has(unitId) && scenes.length + interactions.length > 0,
  );
  if (deleted.length === 0) return;
  inOrder(projectRoot, async () => {
    await prepareChapterTexts(deleted);
    for (const chapter of deleted) {
      const { path, json } = chapterExportCache.get(chapter)!;
      await keepOriginal(projectRoot, path, json);
    }
  }).catch((error: unknown) => {
    const reason = errorText(error);
    notify('error', translate('save.chapter_not_kept', '已删除的章节未能另存一份：{reason}', { reason }));
  });
};
