/** Data that the workbench derives from the open work. */
import { useCallback, useMemo } from 'react';
import type { PloqSnapshot } from '#schema';
import { useInPieces } from '#studio/platform/inPieces.ts';
import { type BlueprintDurations, describeDurations, findLongestPath } from './storyDurations.ts';
import { useDeferredSnapshot } from './useDeferredSnapshot.ts';

export interface DerivedData extends BlueprintDurations {
  nodeCount: number;
  edgeCount: number;
  projectName: string;
}

/** Returns the work reduced to the selected chapter. */
export function useChapterSnapshot(snapshot: PloqSnapshot | null, chapterIndex: number): PloqSnapshot | null {
  const deferred = useDeferredSnapshot(snapshot);
  const unitId = snapshot?.chapters[chapterIndex]?.unitId;
  // The deferred work may still have another chapter at this index, so look up the id.
  const index = deferred?.chapters.findIndex((chapter) => chapter.unitId === unitId) ?? -1;
  const [work, place] = index < 0 ? [snapshot, chapterIndex] : [deferred, index];
  return useMemo(() => reduceToChapter(work, place), [work, place]);
}

export function useDerivedData(snapshot: PloqSnapshot | null, chapterIndex: number, language = 'zh'): DerivedData {
  const deferred = useDeferredSnapshot(snapshot);
  const longestPath = useInPieces(
    useCallback(() => findLongestPath(deferred), [deferred]),
    0,
  );
  const durations = useMemo(
    () => describeDurations(deferred, longestPath, language),
    [deferred, longestPath, language],
  );
  const counts = countGraph(reduceToChapter(deferred, chapterIndex));
  return { ...counts, projectName: snapshot?.main.meta.title ?? '', ...durations };
}

/** Reduces a work to one chapter. Returns the whole work if there is no such chapter. */
function reduceToChapter(snapshot: PloqSnapshot | null, chapterIndex: number): PloqSnapshot | null {
  const chapter = snapshot?.chapters[chapterIndex];
  if (!chapter) return snapshot;
  const { main, variables, markdown, resources, runtimeExtensions = [] } = snapshot;
  return { main, variables, markdown, ...(resources && { resources }), runtimeExtensions, chapters: [chapter] };
}

function countGraph(snapshot: PloqSnapshot | null): Pick<DerivedData, 'nodeCount' | 'edgeCount'> {
  let nodeCount = 0;
  let edgeCount = 0;
  for (const { scenes, interactions, connections } of snapshot?.chapters ?? []) {
    nodeCount += scenes.length + interactions.length;
    edgeCount += connections.length;
  }
  return { nodeCount, edgeCount };
}
