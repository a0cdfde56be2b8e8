import type { StoryCanvasEdge, StoryCanvasNode } from '#studio/canvas-nodes/graph/index.ts';

/** Where a chapter reads from: the leftmost of the scenes that belong to its story, the upper one first. */
export function findOpeningScene(
  nodes: readonly StoryCanvasNode[],
  edges: readonly StoryCanvasEdge[],
): string | undefined {
  const connected = new Set(edges.flatMap(({ source, target }) => [source, target]));
  const isLoose = ({ id }: StoryCanvasNode) => Number(!connected.has(id));
  const scenes = nodes.filter(({ data }) => data.kind === 'scene');
  const inReadingOrder = (a: StoryCanvasNode, b: StoryCanvasNode) =>
    isLoose(a) - isLoose(b) || a.position.x - b.position.x || a.position.y - b.position.y || a.id.localeCompare(b.id);
  return scenes.sort(inReadingOrder)[0]?.id;
}
