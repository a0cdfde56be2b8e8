import { normalizeInteractionExits } from '#schema';
import type { StoryCanvasNode } from '../graph/model.ts';

/** The nodes that say the words somewhere, in the order of the canvas. */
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
