/** Finds the exit from which a connection leaves its node, and edits connections. */
import type { PloqChapter, PloqConnection, PloqInteraction, PloqScene, PloqSnapshot } from '#schema';
import { findConnectionExit, optionHandleId, readExits, TIMEOUT_HANDLE_ID } from '#core';
import { filterChanged, mapChanged, withFields } from './records.ts';

export type StoryNode = PloqScene | PloqInteraction;

export function isScene(node: StoryNode): node is PloqScene {
  return 'handles' in node;
}

/** Turns a stored handle into the exit's current one; undefined when the node has no such exit. */
export function resolveExitHandle(node: StoryNode, sourceHandle: string): string | undefined {
  if (isScene(node)) return node.handles.find(({ id }) => id === sourceHandle)?.id;
  if (sourceHandle === TIMEOUT_HANDLE_ID) return TIMEOUT_HANDLE_ID;
  const exit = findConnectionExit(readExits(node), sourceHandle);
  return exit && optionHandleId(exit.id);
}

/** Returns the handle at which a connection is drawn. A scene's first handle stands in for an unknown one. */
export function resolveRenderHandle(node: StoryNode, sourceHandle: string): string | undefined {
  const handle = resolveExitHandle(node, sourceHandle);
  return handle === undefined && isScene(node) ? (node.handles[0]?.id ?? sourceHandle) : handle;
}

export function findStoryNode({ scenes, interactions }: PloqChapter, nodeId: string): StoryNode | undefined {
  return scenes.find(({ id }) => id === nodeId) ?? interactions.find(({ id }) => id === nodeId);
}

/** Removes connections whose source or target node is gone. */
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

/** Adds a connection and removes the former one of the same exit, since an exit leads to one node only. */
export function replaceVisibleCanvasConnection(chapter: PloqChapter, connection: PloqConnection): PloqConnection[] {
  const source = findStoryNode(chapter, connection.source);
  const exitOf = ({ sourceHandle }: PloqConnection) =>
    (source && resolveRenderHandle(source, sourceHandle)) ?? sourceHandle;
  const exit = exitOf(connection);
  const others = chapter.connections.filter((other) => other.source !== connection.source || exitOf(other) !== exit);
  return [...others, connection];
}

/** Removes a connection from the chapter's and the global list. `sourceHandle` is the stored one, not the drawn one. */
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
