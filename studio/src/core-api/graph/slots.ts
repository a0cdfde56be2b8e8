/** Connects nodes through slots. A slot is an exit of a node, and leads to one node. */
import { handleTime, readExits, TIMEOUT_HANDLE_ID } from '#core';
import type { PloqChapter, PloqConnection, PloqHandle, PloqInteraction } from '#schema';
import {
  findStoryNode,
  isScene,
  replaceVisibleCanvasConnection,
  resolveRenderHandle,
  type StoryNode,
} from '#studio/state/edits/connections.ts';
import { withoutOpeningVictory } from '#studio/state/edits/sceneRoles.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { ChapterDraft } from './chapterAccess.ts';

/** Refuses an exit with the id of the countdown's own, since players couldn't tell the two apart. */
export function assertExitId(id: string | undefined): void {
  if (id !== TIMEOUT_HANDLE_ID) return;
  throw new StudioApiError(
    'INVALID_ARGUMENT',
    `出口 ID 不能是 ${id}：它保留给倒计时。请换一个 ID；超时后的去向用 graph_connectNodes 连接，sourceHandleId 传 ${id}`,
  );
}

/** Gives the slot of a stored connection, whose handle may be written in an older form. */
export const canonicalConnectionHandle = (source: StoryNode | undefined, sourceHandle: string): string =>
  (source && resolveRenderHandle(source, sourceHandle)) ?? sourceHandle;

/** Finds an exit by its exact handle or id, so that a typo doesn't match another exit. */
function findInteractionExit(interaction: PloqInteraction, handleId: string) {
  const exits = readExits(interaction);
  return (
    exits.find((exit) => exit.handleId === handleId) ??
    exits.find(({ id }) => id === handleId) ??
    exits.find(({ id }) => `stage-${id}` === handleId)
  );
}

const describeInteractionExits = (interaction: PloqInteraction): string =>
  readExits(interaction)
    .map(({ id, handleId }) => `${id}（舞台出口，handle ${handleId}）`)
    .join('；') || '（无）';

/** Finds the slot that a call names; by default a scene's last one in time, or an interaction's first. */
export function normalizeOutgoingHandle(chapter: PloqChapter, sourceId: string, requested?: string): string {
  const source = findStoryNode(chapter, sourceId);
  if (!source) throw new StudioApiError('NODE_NOT_FOUND', `源节点 ${sourceId} 不存在`);
  const fail = (message: string): never => {
    throw new StudioApiError('HANDLE_NOT_FOUND', message);
  };
  if (isScene(source)) {
    const ids = source.handles.map(({ id }) => id);
    if (!requested) {
      const timeOf = (handle: PloqHandle) => handleTime(source, handle, Number.MAX_VALUE);
      const [latest] = source.handles.toSorted((a, b) => timeOf(b) - timeOf(a));
      return latest?.id ?? fail(`无法在源节点 ${sourceId} 上找到可连出的锚点`);
    }
    if (ids.includes(requested)) return requested;
    return fail(`场景 ${sourceId} 没有锚点 ${requested}，可用锚点：${ids.join(', ') || '（无）'}`);
  }
  if (!requested) return readExits(source)[0]?.handleId ?? fail(`无法在源节点 ${sourceId} 上找到可连出的选项`);
  if (requested === TIMEOUT_HANDLE_ID) return requested;
  return (
    findInteractionExit(source, requested)?.handleId ??
    fail(
      `交互 ${sourceId} 没有出口 ${requested}，可用出口：${describeInteractionExits(source)}。` +
        'sourceHandleId 直接传上述 id 或 handle 均可，禁止臆造或改写字符',
    )
  );
}

/** Gives a test for the connections that leave a node through one slot. */
export function leavesThrough(chapter: PloqChapter, sourceId: string, handle: string) {
  const source = findStoryNode(chapter, sourceId);
  return (connection: PloqConnection): boolean =>
    connection.source === sourceId && canonicalConnectionHandle(source, connection.sourceHandle) === handle;
}

export interface Link {
  source: string;
  /** The handle as the caller wrote it; when absent, the source's default slot. */
  handleId?: string;
  target: string;
  replaceExisting?: boolean;
}

/** Connects two nodes and gives the slot. If the slot already leads elsewhere, this needs `replaceExisting`. */
export function upsertConnection({ work, chapter }: ChapterDraft, link: Link): string {
  const { source, target } = link;
  const sourceHandle = normalizeOutgoingHandle(chapter, source, link.handleId);
  const isInSlot = leavesThrough(chapter, source, sourceHandle);
  const present = [...chapter.connections, ...work.main.globalConnections].filter(isInSlot);
  const occupied = present.find((connection) => connection.target !== target);
  if (occupied && !link.replaceExisting) {
    throw new StudioApiError(
      'CONNECTION_CONFLICT',
      `节点 ${source} 的出口 ${sourceHandle} 已连接 ${occupied.target}；请先用 graph_disconnectNodes 断开原连线，或在 graph_connectNodes 里显式传入 replaceExisting: true 来改接`,
    );
  }
  if (occupied || present[0]?.sourceHandle !== sourceHandle) {
    removeConnections({ work, chapter }, isInSlot);
    const connection = { source, target, sourceHandle };
    chapter.connections = replaceVisibleCanvasConnection(chapter, connection);
    chapter.scenes = withoutOpeningVictory(chapter.scenes, [connection]);
  }
  return sourceHandle;
}

/** Removes connections, and gives their number. */
export function removeConnections({ work, chapter }: ChapterDraft, isMeant: (connection: PloqConnection) => boolean) {
  const count = () => chapter.connections.length + work.main.globalConnections.length;
  const before = count();
  chapter.connections = chapter.connections.filter((connection) => !isMeant(connection));
  work.main.globalConnections = work.main.globalConnections.filter((connection) => !isMeant(connection));
  return before - count();
}
