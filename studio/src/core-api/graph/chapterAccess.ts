/** Finds the chapter and nodes that an operation names, and writes to the chapter. */
import type { PloqChapter, PloqSnapshot } from '#schema';
import { findStoryNode, type StoryNode } from '#studio/state/edits/connections.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';

export interface InChapter {
  /** Counted from 0. When absent, the context's active chapter is meant. */
  chapterIndex?: number;
}

export interface FoundChapter {
  snapshot: PloqSnapshot;
  chapter: PloqChapter;
  index: number;
}

export function requireChapter(chapterIndex: number | undefined, context: StudioExecutionContext): FoundChapter {
  const snapshot = context.getSnapshot();
  const index = chapterIndex ?? context.getActiveChapterIndex();
  const chapter = snapshot.chapters[index];
  if (!chapter) throw new StudioApiError('CHAPTER_NOT_FOUND', `章节索引 ${index} 越界`);
  return { snapshot, chapter, index };
}

/** Finds the chapter again after an `await`, since the author may have moved it or switched to another. */
export function findAgain({ chapter }: FoundChapter, context: StudioExecutionContext): FoundChapter {
  const index = context.getSnapshot().chapters.findIndex(({ unitId }) => unitId === chapter.unitId);
  if (index < 0) throw new StudioApiError('CHAPTER_NOT_FOUND', `章节「${chapter.title}」已被删除`);
  return requireChapter(index, context);
}

/** Makes the error for a missing node. Ids are unique in a work, so it can name the chapter that has the node. */
export function nodeNotFound(
  { chapters }: PloqSnapshot,
  nodeId: string,
  complaint: string,
  code = 'NODE_NOT_FOUND',
): StudioApiError {
  const index = chapters.findIndex((chapter) => findStoryNode(chapter, nodeId));
  const hint = index < 0 ? '' : `。它在「${chapters[index]!.title}」里，请传 chapterIndex: ${index}`;
  return new StudioApiError(code, complaint + hint);
}

export function requireNode(
  { snapshot, chapter }: Pick<FoundChapter, 'snapshot' | 'chapter'>,
  nodeId: string,
  complaint: string,
): StoryNode {
  const node = findStoryNode(chapter, nodeId);
  if (!node) throw nodeNotFound(snapshot, nodeId, complaint);
  return node;
}

/** Checks the target of a connection, which must be in the same chapter. */
export function requireTarget({ chapter }: FoundChapter, nodeId: string, complaint: string): void {
  if (findStoryNode(chapter, nodeId)) return;
  throw new StudioApiError('NODE_NOT_FOUND', `${complaint}；连线只能通向同一章的节点`);
}

export const requireListedNode = (found: FoundChapter, nodeId: string): StoryNode =>
  requireNode(found, nodeId.trim(), `第 ${found.index + 1} 章里未找到节点: ${nodeId.trim()}`);

export function requireText(text: string, complaint: string): string {
  const trimmed = text.trim();
  if (!trimmed) throw new StudioApiError('INVALID_ARGUMENT', complaint);
  return trimmed;
}

/** A chapter being changed. Replace its lists and nodes, never change them in place: the old work still uses them. */
export interface ChapterDraft {
  work: PloqSnapshot;
  chapter: PloqChapter;
}

export function patchChapter(
  { chapter, index }: FoundChapter,
  description: string,
  context: StudioExecutionContext,
  patch: (draft: ChapterDraft) => void,
): void {
  const change = (latest: PloqSnapshot) => {
    const draft = { ...latest.chapters[index]! };
    const work = { ...latest, main: { ...latest.main }, chapters: latest.chapters.with(index, draft) };
    patch({ work, chapter: draft });
    return work;
  };
  context.edit(change, { description, chapterUnitId: chapter.unitId });
}
