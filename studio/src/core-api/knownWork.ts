/** What a model takes the open work for. The author may have changed it since: an outside client sends this along with each call. */
import type { PloqSnapshot } from '#schema';
import type { KnownWork } from '#studio/platform/desktopBridge.ts';
import { workKeyAt } from '#studio/state/document/openedWorks.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';

const chapterIdsOf = ({ chapters }: PloqSnapshot) => chapters.map(({ unitId }) => unitId);

export function describeOpenWork({ projectRoot, getSnapshot }: StudioExecutionContext): KnownWork {
  const work = getSnapshot();
  return { projectRoot, title: work.main.meta.title, workKey: workKeyAt(projectRoot), chapterIds: chapterIdsOf(work) };
}

/** Refuses a change until the model has read anew what it would have changed. */
export function assertMeant(
  known: KnownWork | undefined,
  { access }: Pick<StudioApiDefinition, 'access'>,
  params: unknown,
  context: StudioExecutionContext,
): void {
  if (!known || access !== 'mutation') return;
  const { main, chapters } = context.getSnapshot();
  if (known.workKey !== workKeyAt(context.projectRoot)) {
    const message = `作者已从「${known.title}」（${known.projectRoot}）切换到「${main.meta.title}」（${context.projectRoot}），本次操作未执行。确实要改「${main.meta.title}」，先调用 vantoro_studio_getStatus，再重试；要继续改「${known.title}」，先征得作者同意，再用 vantoro_workspace_openProject 打开它`;
    throw new StudioApiError('E_WORK_CHANGED', message);
  }
  const { chapterIndex } = (params ?? {}) as { chapterIndex?: number };
  const meant = known.chapterIds?.[chapterIndex ?? -1];
  if (!meant || meant === chapters[chapterIndex!]?.unitId) return;
  const list = chapters.map(({ title, label }, index) => `${index}「${title || label}」`).join('、');
  throw new StudioApiError(
    'E_CHAPTERS_MOVED',
    `章节顺序已改变，本次操作未执行。现在的序号：${list}。请先调用 graph_listChapters，再重试`,
  );
}

/** Models name chapters by their places as they have last read them, whatever else they have read since. */
export function knownAfter(
  known: KnownWork | undefined,
  apiId: string,
  before: KnownWork,
  after: KnownWork,
): KnownWork {
  if (known && known.workKey !== after.workKey) return known;
  if (!known?.chapterIds || apiId === 'graph.listChapters') return after;
  if (!/^graph\.(?:create|delete)Chapter$/.test(apiId)) return known;
  const [old, now] = [before.chapterIds!, after.chapterIds!];
  const kept = known.chapterIds.filter((id) => now.includes(id) || !old.includes(id));
  return { ...known, chapterIds: [...kept, ...now.filter((id) => !old.includes(id))] };
}
