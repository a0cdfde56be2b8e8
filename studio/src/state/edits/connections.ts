/** Through which exit of its source a connection leaves, and the edits that the canvas makes to connections. */
import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqChapter,
  type PloqConnection,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
  type UnifiedLogicalExit,
} from '#schema';
import { findConnectionExit, optionHandleId, TIMEOUT_HANDLE_ID } from '#core';
import { filterChanged, mapChanged, withFields } from './records.ts';

export type StoryNode = PloqScene | PloqInteraction;

export function isScene(node: StoryNode): node is PloqScene {
  return 'handles' in node;
}

/** An edit makes a new record, so what was read of the others stays good. */
const exitsOf = new WeakMap<PloqInteraction, readonly UnifiedLogicalExit[]>();

/** The exits of an interaction, also of one that still keeps them as options. */
export function readExits(interaction: PloqInteraction): readonly UnifiedLogicalExit[] {
  const known = exitsOf.get(interaction);
  if (known) return known;
  const isOld = interaction.options?.length > 0;
  const healed = isOld ? (normalizeInteractionNode(interaction) as Pick<PloqInteraction, 'stage'>) : interaction;
  const exits = normalizeInteractionExits(healed);
  exitsOf.set(interaction, exits);
  return exits;
}

/** The handle of the exit that a stored handle means; nothing when the node has no such exit. */
export function resolveExitHandle(node: StoryNode, sourceHandle: string): string | undefined {
  if (isScene(node)) return node.handles.find(({ id }) => id === sourceHandle)?.id;
  if (sourceHandle === TIMEOUT_HANDLE_ID) return TIMEOUT_HANDLE_ID;
  const exit = findConnectionExit(readExits(node), sourceHandle);
  return exit && optionHandleId(exit.id);
}

/** The handle from which the canvas draws a connection. Those that name no exit of their scene start at its first one. */
export function resolveRenderHandle(node: StoryNode, sourceHandle: string): string | undefined {
  const handle = resolveExitHandle(node, sourceHandle);
  return handle === undefined && isScene(node) ? (node.handles[0]?.id ?? sourceHandle) : handle;
}

export function findStoryNode({ scenes, interactions }: PloqChapter, nodeId: string): StoryNode | undefined {
  return scenes.find(({ id }) => id === nodeId) ?? interactions.find(({ id }) => id === nodeId);
}

/** The work without the connections of which a node is gone. */
export function withoutLooseEnds(work: PloqSnapshot): PloqSnapshot {
  const nodes = work.chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions]);
  const ids = new Set(nodes.map(({ id }) => id));
  const filter = (connections: PloqConnection[]) =>
    filterChanged(connections, ({ source, target }) => ids.has(source) && ids.has(target));
  return withFields(work, {
    main: withFields(work.main, { globalConnections: filter(work.main.globalConnections) }),
    chapters: mapChanged(work.chapters, (chapter) => withFields(chapter, { connections: filter(chapter.connections) })),
  });
}

/** The chapter's connections with the given one in place of what its exit led to: an exit leads to one node. */
export function replaceVisibleCanvasConnection(chapter: PloqChapter, connection: PloqConnection): PloqConnection[] {
  const source = findStoryNode(chapter, connection.source);
  const exitOf = ({ sourceHandle }: PloqConnection) =>
    (source && resolveRenderHandle(source, sourceHandle)) ?? sourceHandle;
  const exit = exitOf(connection);
  const others = chapter.connections.filter((other) => other.source !== connection.source || exitOf(other) !== exit);
  return [...others, connection];
}

/** Takes the handle as it is stored, and every copy of the connection. */
export function removeVisibleCanvasConnection(
  chapter: PloqChapter,
  globalConnections: readonly PloqConnection[],
  source: string,
  target: string,
  sourceHandle: string,
): { connections: PloqConnection[]; globalConnections: PloqConnection[] } {
  const isOther = (connection: PloqConnection) =>
    connection.source !== source || connection.target !== target || connection.sourceHandle !== sourceHandle;
  return {
    connections: chapter.connections.filter(isOther),
    globalConnections: globalConnections.filter(isOther),
  };
}
