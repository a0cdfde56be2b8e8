import { previewWay } from '../module-host/modules.ts';
import type { StoryTopology, StoryWay } from '../story/dataSource.ts';

export const PRESETS = { full: '全量模拟', initial: '创作基线', 'spoiler-free': '防剧透检查' } as const;
export type Preset = keyof typeof PRESETS;

export const readPreset = (name: string | null): Preset =>
  name && Object.hasOwn(PRESETS, name) ? (name as Preset) : 'full';

/** The progress in each preset: all seen and bought, the authored work alone, or a viewer who has seen nothing yet. */
export function presetWay(story: StoryTopology, preset: Preset): StoryWay {
  if (preset === 'full') {
    return { ...previewWay(story, { chapterIndex: 0 }), paidChapterIndexes: story.chapters.map(({ index }) => index) };
  }
  const unseen = {
    visitedNodeIds: [],
    exploredEdgeIds: [],
    activeNodeIds: [],
    currentNodeId: null,
    unlockedChapters: [0],
  };
  return preset === 'initial' ? { ...unseen, source: 'authored-only' } : { ...unseen, source: 'live', liveEdgeIds: [] };
}
