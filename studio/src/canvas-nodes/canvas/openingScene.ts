import type { PloqChapter } from '#schema';
import { type BranchEdge, findConnectionExit, layoutNodes, readExits, TIMEOUT_HANDLE_ID } from '#core';

/**
 * Finds the scene that the canvas shows first: the leftmost of the connected ones, or of all if none is connected. If
 * several are equally far left, the upper one is taken.
 */
export function findOpeningScene(chapter: PloqChapter | null): string | undefined {
  if (!chapter) return undefined;
  const nodes = [...chapter.scenes, ...chapter.interactions];
  const placed = nodes.flatMap(({ id, canvasPosition }) => (canvasPosition ? [[id, canvasPosition] as const] : []));
  const pinnedPositions = Object.fromEntries(placed);
  const ids = nodes.map(({ id }) => id);
  // The layout is slow in a large chapter, so it only runs if a node has no stored place.
  const positions =
    placed.length === ids.length
      ? pinnedPositions
      : layoutNodes({ chapters: [chapter] }, ids, branchEdges(chapter), { pinnedPositions });
  const connected = new Set(chapter.connections.flatMap(({ source, target }) => [source, target]));
  const scenes = chapter.scenes.map(({ id }) => ({ id, isLoose: Number(!connected.has(id)), ...positions[id]! }));
  scenes.sort((a, b) => a.isLoose - b.isLoose || a.x - b.x || a.y - b.y || a.id.localeCompare(b.id));
  return scenes[0]?.id;
}

/** The chapter's connections for the layout. Those that leave an interaction get the order of their exit. */
function branchEdges({ interactions, connections }: PloqChapter): BranchEdge[] {
  const exitsOf = new Map(interactions.map((interaction) => [interaction.id, readExits(interaction)]));
  return connections.map(({ source, target, sourceHandle }) => {
    const exits = exitsOf.get(source);
    if (!exits) return { source, target, sourceHandle };
    const exit = findConnectionExit(exits, sourceHandle);
    const isTimeout = sourceHandle === TIMEOUT_HANDLE_ID;
    const branchOrder = isTimeout ? exits.length : exit && exits.indexOf(exit);
    return { source, target, sourceHandle, isOption: branchOrder !== undefined, branchOrder };
  });
}
