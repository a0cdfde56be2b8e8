/** Finds where a chapter's story can be continued. */
import { getChapterGraph, groupBy, leadsBack, readExits } from '#core';
import type { PloqCanvasPosition, PloqChapter, PloqConnection, PloqSnapshot } from '#schema';
import { isScene, type StoryNode } from '#studio/state/edits/connections.ts';
import { findEndExit } from '#studio/state/edits/endExits.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { type FoundChapter, requireNode } from './chapterAccess.ts';
import { canonicalConnectionHandle, leavesThrough } from './slots.ts';

/** The connections within the chapter, and those between it and other chapters. */
export function connectionsOf({ main }: PloqSnapshot, chapter: PloqChapter): PloqConnection[] {
  if (main.globalConnections.length === 0) return chapter.connections;
  const ids = new Set([...chapter.scenes, ...chapter.interactions].map(({ id }) => id));
  const crossing = main.globalConnections.filter(({ source, target }) => ids.has(source) || ids.has(target));
  return [...chapter.connections, ...crossing];
}

export type OutgoingBySource = ReadonlyMap<string, readonly PloqConnection[]>;

export const outgoingBySource = (connections: readonly PloqConnection[]): OutgoingBySource =>
  groupBy(connections, ({ source }) => source);

export interface OpenEnd {
  id: string;
  label: string;
  kind: 'scene' | 'interaction';
  canvasPosition?: PloqCanvasPosition;
  handleId: string;
  handleLabel: string;
}

/** Finds a node's exits that lead nowhere yet. A scene gives at most one, and a countdown's exit doesn't count. */
function openEndsOf(node: StoryNode, outgoing: OutgoingBySource): OpenEnd[] {
  const { id, label, canvasPosition } = node;
  const taken = outgoing.get(id)?.map(({ sourceHandle }) => canonicalConnectionHandle(node, sourceHandle)) ?? [];
  if (isScene(node)) {
    const free = node.handles.find((handle) => !taken.includes(handle.id));
    return free ? [{ id, label, kind: 'scene', canvasPosition, handleId: free.id, handleLabel: free.label }] : [];
  }
  return readExits(node)
    .filter(({ handleId }) => !taken.includes(handleId))
    .map(({ handleId, name }) => ({ id, label, kind: 'interaction', canvasPosition, handleId, handleLabel: name }));
}

export function summarizeChapterTopology(chapter: PloqChapter, outgoing: OutgoingBySource) {
  const entry = chapter.scenes.find(({ isEntry }) => isEntry);
  const openEnds = [...chapter.scenes, ...chapter.interactions].flatMap((node) => openEndsOf(node, outgoing));
  return {
    entryScene: entry
      ? { id: entry.id, label: entry.label, kind: 'scene', canvasPosition: entry.canvasPosition }
      : null,
    suggestedConnectFrom: findSuggestedMount(chapter, outgoing, openEnds),
    openEnds,
  };
}

/**
 * Follows the story from its entry to where it can go on. Null if it forks, loops or ends in a victory before that. A
 * question in mid-film that may lead back there is no fork: the story goes on from the film's end.
 */
function findSuggestedMount(chapter: PloqChapter, outgoing: OutgoingBySource, openEnds: OpenEnd[]): OpenEnd | null {
  const entry = chapter.scenes.find(({ isEntry }) => isEntry);
  if (!entry) {
    const [only, other] = openEnds.filter(({ kind }) => kind === 'scene');
    return only && !other ? only : null;
  }
  const graph = getChapterGraph(chapter);
  const endsByNode = groupBy(openEnds, ({ id }) => id);
  const line = new Set([entry.id]);
  for (const nodeId of line) {
    const end = endsByNode.get(nodeId)?.[0] ?? null;
    if (end?.kind === 'interaction') return end;
    const scene = graph.scenes.get(nodeId);
    const endExit = scene && findEndExit(nodeId, scene.handles, scene.totalDuration);
    const isAtEnd = endExit && leavesThrough(chapter, nodeId, endExit.id);
    const [next, fork] = (outgoing.get(nodeId) ?? []).filter(
      (connection) => !isAtEnd || isAtEnd(connection) || !leadsBack(graph, connection.target),
    );
    if (fork) return null;
    if (next) line.add(next.target);
    else return nodeId !== entry.id && scene?.endingType === 'victory' ? null : end;
  }
  return null;
}

/** The node and the exit that a new node is connected to. */
export interface Mount {
  nodeId: string;
  handleId?: string;
}

export const requireMountNode = (found: FoundChapter, nodeId: string): StoryNode =>
  requireNode(found, nodeId, `挂载点节点 ${nodeId} 不存在`);

export const requireInsertTarget = (found: FoundChapter, nodeId: string): StoryNode =>
  requireNode(found, nodeId, `插入目标节点 ${nodeId} 不存在`);

export function resolveAutoConnectFrom(found: FoundChapter, nodeId?: string): Mount | undefined {
  const { snapshot, chapter } = found;
  const outgoing = outgoingBySource(connectionsOf(snapshot, chapter));
  if (nodeId) return { nodeId, handleId: openEndsOf(requireMountNode(found, nodeId), outgoing)[0]?.handleId };
  const end = summarizeChapterTopology(chapter, outgoing).suggestedConnectFrom;
  return end ? { nodeId: end.id, handleId: end.handleId } : undefined;
}

/**
 * Finds the exit for a new scene. Like `resolveAutoConnectFrom`, but prefers the end of the scene before it: from a free
 * trigger, the new scene would cut the film short.
 */
export function resolveStoryEnd(found: FoundChapter, nodeId?: string): Mount | undefined {
  const mount = resolveAutoConnectFrom(found, nodeId);
  const scene = found.chapter.scenes.find(({ id }) => id === mount?.nodeId);
  const end = scene && findEndExit(scene.id, scene.handles, scene.totalDuration);
  if (!end) return mount;
  const isTaken = connectionsOf(found.snapshot, found.chapter).some(leavesThrough(found.chapter, scene.id, end.id));
  return isTaken ? mount : { nodeId: scene.id, handleId: end.id };
}

/** Tells which exit leads to a new node. `found` is the chapter before the change. */
export function describeMount(found: FoundChapter, { nodeId, handleId }: Mount) {
  const node = requireMountNode(found, nodeId);
  const exits = isScene(node)
    ? node.handles.map(({ id, label }) => ({ sourceHandle: id, name: label }))
    : readExits(node).map(({ handleId: sourceHandle, name }) => ({ sourceHandle, name }));
  const free = openEndsOf(node, outgoingBySource(connectionsOf(found.snapshot, found.chapter)));
  const others = free.filter((end) => end.handleId !== handleId);
  return {
    nodeId,
    ...exits.find(({ sourceHandle }) => sourceHandle === handleId),
    ...(others.length > 0 &&
      others.length < free.length && {
        otherFreeExits: others.map((end) => ({ sourceHandle: end.handleId, name: end.handleLabel })),
      }),
  };
}

/** Finds the exit for a new node: that of the connection that the node splits, or a free exit of `fromId`. */
export function resolveInsertionMount(found: FoundChapter, targetId: string, fromId?: string): Mount {
  const { chapter } = found;
  requireInsertTarget(found, targetId);
  const incoming = chapter.connections.filter(({ target }) => target === targetId);
  if (!fromId && incoming.length !== 1) {
    throw new StudioApiError(
      'INVALID_ARGUMENT',
      `插入目标 ${targetId} 有 ${incoming.length} 条入边，请显式指定 connectFromNodeId 说明拆哪一条`,
    );
  }
  const split = incoming.find(({ source }) => !fromId || source === fromId);
  if (split) {
    const handleId = canonicalConnectionHandle(requireMountNode(found, split.source), split.sourceHandle);
    return { nodeId: split.source, handleId };
  }
  const mount = resolveAutoConnectFrom(found, fromId);
  if (mount?.handleId) return mount;
  throw new StudioApiError('CONNECTION_CONFLICT', `挂载点 ${fromId} 没有空闲出口，无法插入到 ${targetId} 之前`);
}
