/** The figures and tables that the workbench shows of the open work. */
import { useCallback, useDeferredValue, useMemo } from 'react';
import { type PloqSnapshot, ploqToVts, type VtsItems, type VtsPackage, type VtsVariable } from '#schema';
import { useInPieces } from '../inPieces.ts';
import { type BlueprintDurations, describeDurations, findLongestPath } from './storyDurations.ts';
import { useDeferredSnapshot } from './useDeferredSnapshot.ts';

export interface VariableRow {
  key: string;
  type: VtsVariable['type'];
  initial: string;
  description: string;
}

export type ItemRow = Pick<VtsItems['items'][number], 'id' | 'type' | 'name' | 'description' | 'icon'>;

export interface StoryRows {
  variablesRows: VariableRow[];
  itemsRows: ItemRow[];
}

export interface DerivedData extends BlueprintDurations {
  /** The work with the selected chapter alone. */
  chapterSnapshot: PloqSnapshot | null;
  /** That chapter compiled for the player; null when it can't be. */
  chapterVtsResult: VtsPackage | null;
  rows: StoryRows;
  nodeCount: number;
  edgeCount: number;
  projectName: string;
}

export interface DerivedDataInput {
  snapshot: PloqSnapshot | null;
  /** The whole work, compiled. */
  vtsResult: VtsPackage | null;
  selectedChapterIndex: number;
  language?: string;
}

export function useDerivedData({
  snapshot,
  vtsResult,
  selectedChapterIndex,
  language = 'zh',
}: DerivedDataInput): DerivedData {
  const editingSnapshot = useDeferredSnapshot(snapshot);
  const compiledWork = useDeferredValue(vtsResult);

  const chapterSnapshot = useMemo(
    () => reduceToChapter(editingSnapshot, selectedChapterIndex),
    [editingSnapshot, selectedChapterIndex],
  );
  const chapterVtsResult = useMemo(
    () => (chapterSnapshot ? compileChapter(chapterSnapshot) : compiledWork),
    [chapterSnapshot, compiledWork],
  );
  const rows = useMemo(() => deriveRowsFromVts(chapterVtsResult), [chapterVtsResult]);
  const counts = useMemo(() => countGraph(chapterSnapshot), [chapterSnapshot]);
  const longestPath = useInPieces(
    useCallback(() => findLongestPath(editingSnapshot), [editingSnapshot]),
    0,
  );
  const durations = useMemo(
    () => describeDurations(editingSnapshot, longestPath, language),
    [editingSnapshot, longestPath, language],
  );
  return {
    chapterSnapshot,
    chapterVtsResult,
    rows,
    ...counts,
    projectName: snapshot?.main.meta.title ?? '',
    ...durations,
  };
}

/** The whole work when there is no such chapter. */
export function reduceToChapter(snapshot: PloqSnapshot | null, chapterIndex: number): PloqSnapshot | null {
  const chapter = snapshot?.chapters[chapterIndex];
  if (!chapter) return snapshot;
  const { main, variables, markdown, resources, runtimeExtensions = [] } = snapshot;
  return { main, variables, markdown, ...(resources && { resources }), runtimeExtensions, chapters: [chapter] };
}

/** A failure is reported where the whole work is compiled. */
function compileChapter(chapterSnapshot: PloqSnapshot): VtsPackage | null {
  try {
    return ploqToVts(chapterSnapshot);
  } catch {
    return null;
  }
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

export function deriveRowsFromVts(compiled: Pick<VtsPackage, 'variables' | 'items'> | null): StoryRows {
  if (!compiled) return { variablesRows: [], itemsRows: [] };
  return {
    variablesRows: Object.entries(compiled.variables).map(([key, { type, defaultValue, description = '' }]) => ({
      key,
      type,
      initial: String(defaultValue),
      description,
    })),
    itemsRows: compiled.items.items.map(({ id, type, name, description, icon }) => ({
      id,
      type,
      name,
      description,
      icon,
    })),
  };
}
