import { normalizeInteractionExits } from '#schema';
import type { StoryCanvasNode } from '../graph/model.ts';

/** Finds the nodes that have the query in one of their texts, in the order in which the canvas lists them. */
export function findNodes(nodes: readonly StoryCanvasNode[], query: string): StoryCanvasNode[] {
  const words = query.trim().toLowerCase();
  if (!words) return [];
  return nodes.filter(({ id, data }) => textsOf(id, data).some((text) => text?.toLowerCase().includes(words)));
}

function textsOf(id: string, data: StoryCanvasNode['data']): (string | undefined)[] {
  const texts = [id, data.label, data.groupName, data.videoAssetId];
  return data.kind === 'scene'
    ? [...texts, data.summary, data.slugline]
    : [
        ...texts,
        data.prompt,
        normalizeInteractionExits(data)
          .map(({ name }) => name)
          .join(' '),
      ];
}
