import type { PloqChapter } from '#schema';
import { type BranchEdge, findConnectionExit, layoutNodes, TIMEOUT_HANDLE_ID } from '#core';
import { readExits } from '#studio/state/edits/connections.ts';

/**
 * Where a chapter reads from: the leftmost of the scenes that belong to its story, the upper one first. Scenes that nobody
 * has placed yet stand where the story leads to them.
 */
export function findOpeningScene(chapter: PloqChapter | null): string | undefined {
  if (!chapter) return undefined;
  const nodes = [...chapter.scenes, ...chapter.interactions];
  const placed = nodes.flatMap(({ id, canvasPosition }) => (canvasPosition ? [[id, canvasPosition] as const] : []));
  const pinnedPositions = Object.fromEntries(placed);
  const ids = nodes.map(({ id }) => id);
  // In a large chapter the layout takes a moment, and most chapters have been placed whole.
  const positions =
    placed.length === ids.length
      ? pinnedPositions
      : layoutNodes({ chapters: [chapter] }, ids, branchEdges(chapter), { pinnedPositions });
  const connected = new Set(chapter.connections.flatMap(({ source, target }) => [source, target]));
  const scenes = chapter.scenes.map(({ id }) => ({ id, isLoose: Number(!connected.has(id)), ...positions[id]! }));
  scenes.sort((a, b) => a.isLoose - b.isLoose || a.x - b.x || a.y - b.y || a.id.localeCompare(b.id));
  return scenes[0]?.id;
}

/** The chapter's connections; those that leave a choice know which of its exits they take. */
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
