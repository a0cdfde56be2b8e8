import { edgeKey, groupBy } from '#core';
import type { PloqChapter } from '#schema';
import type { StoryDataSource, StoryDataSourceEdge } from 'vts-runtime-sdk';

type Story = Pick<StoryDataSource, 'nodes' | 'edges' | 'progress'>;

/** Folds each group that the author has named into one of its nodes. */
export function foldGroups(story: Story, { scenes, interactions }: PloqChapter): Story {
  const nameOf = new Map([...scenes, ...interactions].map(({ id, groupName }) => [id, groupName?.trim()]));
  const grouped = story.nodes.filter(({ id }) => nameOf.get(id));
  if (grouped.length === 0) return story;

  const faces = new Map<string, string>();
  for (const group of groupBy(grouped, ({ id }) => nameOf.get(id)).values()) {
    const face = faceOf(group, story);
    for (const { id } of group) faces.set(id, face);
  }
  const shown = (id: string) => faces.get(id) ?? id;
  const { edges, nameOfEdge } = joinEdges(story.edges, faces);
  const joined = (ids: readonly string[]) => ids.map((id) => nameOfEdge.get(id) ?? id);
  const { visitedNodeIds, exploredEdgeIds, liveEdgeIds, currentNodeId } = story.progress;
  return {
    nodes: story.nodes.filter(({ id }) => shown(id) === id),
    edges,
    progress: {
      ...story.progress,
      visitedNodeIds: visitedNodeIds.map(shown),
      exploredEdgeIds: joined(exploredEdgeIds),
      ...(liveEdgeIds && { liveEdgeIds: joined(liveEdgeIds) }),
      currentNodeId: currentNodeId && shown(currentNodeId),
    },
  };
}

/**
 * Picks the node that stands for a group: if possible a visited one, since the chart can lead back only to visited
 * nodes. Scenes by which the group is entered come first.
 */
function faceOf(group: Story['nodes'], { edges, progress }: Story): string {
  const members = new Set(group.map(({ id }) => id));
  const entered = new Set(edges.filter(({ source }) => !members.has(source)).map(({ target }) => target));
  const isWayIn = ({ id, isEntry }: Story['nodes'][number]) => isEntry || entered.has(id);
  const scenes = group.filter(({ type }) => type === 'scene');
  const candidates = [...scenes.filter(isWayIn), ...scenes, ...group.filter(isWayIn), ...group];
  return (candidates.find(({ id }) => progress.visitedNodeIds.includes(id)) ?? candidates[0]!).id;
}

/** Drops the lines within a group, and joins lines that become parallel into one. */
function joinEdges(edges: readonly StoryDataSourceEdge[], faces: ReadonlyMap<string, string>) {
  const joined = new Map<string, StoryDataSourceEdge>();
  const nameOfEdge = new Map<string, string>();
  for (const edge of edges) {
    const source = faces.get(edge.source) ?? edge.source;
    const target = faces.get(edge.target) ?? edge.target;
    const isOfGroup = faces.has(edge.source) || faces.has(edge.target);
    if (isOfGroup && source === target) continue;
    const key = isOfGroup ? edgeKey(source, target) : edge.id;
    const { label, ...first } = joined.get(key) ?? { ...edge, source, target };
    // A joined line keeps its label only if all its choices have the same one.
    joined.set(key, { ...first, ...(label !== undefined && label === edge.label && { label }) });
    nameOfEdge.set(edge.id, first.id);
  }
  return { edges: [...joined.values()], nameOfEdge };
}
