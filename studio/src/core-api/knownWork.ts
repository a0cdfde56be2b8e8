/** Compares the open work with what a model knows of it. Outside clients send with each call what they know. */
import type { PloqSnapshot } from '#schema';
import type { KnownWork } from '#studio/platform/desktopBridge.ts';
import { lookForChangedStory } from '#studio/registries/signals/storyFiles.ts';
import { workKeyAt } from '#studio/state/document/workKeys.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';

const chapterIdsOf = ({ chapters }: PloqSnapshot) => chapters.map(({ unitId }) => unitId);

/** The id of the last change to the story files that a model was told of. */
let newerStory: string | null = null;

export const STORY_CHANGED =
  '作品的故事文件已在磁盘上改变，但打开着的作品还是之前的版本，下一次保存会换掉磁盘上的版本。请作者在提示中选择「载入新版本」';

/** The last look at the story files that found no changes by others. */
let cleanLook = { projectRoot: '', at: 0 };

/** Returns an id for changes to the story files by others, such as a sync or a command; null if there are none. */
export async function markNewerStory(projectRoot: string) {
  const found = await globalThis.vantoroDesktop?.project.markOutsideChanges(projectRoot).catch(() => null);
  cleanLook = found ? { projectRoot: '', at: 0 } : { projectRoot, at: performance.now() };
  return found;
}

/** Like `markNewerStory`, but looks at most twice a second: an answer of the assistant may hold a hundred edits. */
export async function markNewerStoryInPassing(projectRoot: string) {
  const isFresh = cleanLook.projectRoot === projectRoot && performance.now() - cleanLook.at < 500;
  return isFresh ? null : markNewerStory(projectRoot);
}

export function describeOpenWork({ projectRoot, getSnapshot, getActiveChapterIndex }: StudioExecutionContext) {
  const work = getSnapshot();
  const chapterIds = chapterIdsOf(work);
  const shownChapterId = chapterIds[getActiveChapterIndex()];
  const workKey = workKeyAt(projectRoot);
  return { projectRoot, title: work.main.meta.title, workKey, chapterIds, shownChapterId, newerStory };
}

/** Refuses a change if the work, the chapter or the story files aren't those that the model has read. */
export async function assertMeant(
  known: KnownWork | null | undefined,
  { access, writeClass }: Pick<StudioApiDefinition, 'access' | 'writeClass'>,
  params: unknown,
  context: StudioExecutionContext,
  look = markNewerStory,
): Promise<void> {
  if (access !== 'mutation') return;
  const found = writeClass !== 'session-side-effect' && (await look(context.projectRoot));
  const { main, chapters } = context.getSnapshot();
  const open = `「${main.meta.title}」（${context.projectRoot}）`;
  if (!known) {
    const message = `现在打开的作品是${open}，无法确认你要改的是它，本次操作未执行。先调用 vantoro_studio_getStatus，再重试；如果仍被拒绝，请用户重新启动你所在的客户端`;
    throw new StudioApiError('E_WORK_CHANGED', message);
  }
  if (known.workKey !== workKeyAt(context.projectRoot)) {
    const message = `作者已从「${known.title}」（${known.projectRoot}）切换到${open}，本次操作未执行。确实要改「${main.meta.title}」，先调用 vantoro_studio_getStatus，再重试；要继续改「${known.title}」，先征得作者同意，再用 vantoro_workspace_openProject 打开它`;
    throw new StudioApiError('E_WORK_CHANGED', message);
  }
  const { chapterIndex = -1 } = (params ?? {}) as { chapterIndex?: number };
  assertSameChapter(known.chapterIds?.[chapterIndex], chapterIndex, chapters);
  if (!found || found === known.newerStory) return;
  newerStory = found;
  lookForChangedStory();
  const message = `${STORY_CHANGED}。本次操作未执行；作者要保留打开着的版本时，先调用 graph_listChapters，再重试`;
  throw new StudioApiError('E_STORY_CHANGED', message);
}

/** Refuses a call if the chapter at `index` is no longer the one that the caller meant. */
export function assertSameChapter(meant: string | undefined, index: number, chapters: PloqSnapshot['chapters']): void {
  if (!meant || meant === chapters[index]?.unitId) return;
  const list = chapters.map(({ title, label }, place) => `${place}「${title || label}」`).join('、');
  throw new StudioApiError(
    'E_CHAPTERS_MOVED',
    `章节顺序或当前章节已改变，本次操作未执行。现在的序号：${list}。请先调用 graph_listChapters，再重试`,
  );
}

/** Updates what a model knows. The author's changes to chapters stay unknown until the model lists them. */
export function knownAfter(
  known: KnownWork | null | undefined,
  apiId: string,
  before: KnownWork,
  after: KnownWork,
): KnownWork | null {
  if (known && known.workKey !== after.workKey) return known;
  if (apiId === 'graph.listChapters' || (known && !known.chapterIds)) return after;
  if (!known?.chapterIds) return null;
  if (apiId.startsWith('view.')) return { ...known, shownChapterId: after.shownChapterId };
  if (!/^graph\.(?:create|delete)Chapter$/.test(apiId)) return known;
  const [old, now] = [before.chapterIds!, after.chapterIds!];
  const kept = known.chapterIds.filter((id) => now.includes(id) || !old.includes(id));
  return { ...known, chapterIds: [...kept, ...now.filter((id) => !old.includes(id))] };
}
