import { connectivityEdgeSource, type StoryVariables } from '#core';
import type { VariableValue } from '#schema';
import type { Origin } from './graph.ts';

/** One step of the viewer's path, with the variables at that moment. */
export interface Checkpoint {
  nodeId: string;
  /** Seconds into the scene. */
  time: number;
  origin?: Origin;
  variables: Record<string, VariableValue>;
  /** The connection by which the node was entered. */
  edgeId?: string;
  /** The stage left the interaction by itself, before the viewer could answer. */
  isPassedOver?: boolean;
}

/** The viewer's position and the path to it: enough to resume at the same place. */
export interface SavedPlace {
  /** The chapter's id, which stays the same when the author moves the chapter. */
  unitId: string;
  sceneId: string;
  interactionId: string;
  origin?: Origin;
  time: number;
  /** The scene's handles up to this one count as passed. */
  behind?: string;
  variables: Record<string, VariableValue>;
  liveEdgeIds: string[];
  history: Checkpoint[];
}

/** What a viewer has ever seen of a work, on any path. */
export interface Progress {
  visitedNodeIds: string[];
  exploredEdgeIds: string[];
  completedSceneIds: string[];
  /** The chapters that were entered, or opened by winning the one before, by `unitId`. */
  openUnitIds: string[];
  /**
   * The variables with which each chapter begins, by `unitId`: those when it was first entered, when the chapter before
   * it was won, or when the story last began in it.
   */
  chapterStarts: Record<string, Record<string, VariableValue>>;
  /** The variables with which each chapter was last won, by `unitId`. */
  victories: Record<string, Record<string, VariableValue>>;
  /** Each node's latest entry, so that the viewer can also go back to nodes outside the present path. */
  lastEntries: Record<string, Checkpoint>;
  /** The variables when a scene was last completed. After a finished story, only these tell what the viewer holds. */
  lastVariables: Record<string, VariableValue>;
}

export const EMPTY_PROGRESS: Progress = {
  visitedNodeIds: [],
  exploredEdgeIds: [],
  completedSceneIds: [],
  openUnitIds: [],
  chapterStarts: {},
  victories: {},
  lastEntries: {},
  lastVariables: {},
};

/** Adds the value, or returns the same list if it is in there already. */
function withValue<T>(list: readonly T[], value: T): T[] {
  return list.includes(value) ? (list as T[]) : [...list, value];
}

/** `isBeginning`: the story begins here, so what the chapter began with in an earlier play no longer counts. */
export function withEntered(progress: Progress, checkpoint: Checkpoint, unitId: string, isBeginning = false): Progress {
  const { nodeId, edgeId, variables } = checkpoint;
  const { visitedNodeIds, exploredEdgeIds, openUnitIds, chapterStarts, lastEntries } = progress;
  return {
    ...progress,
    visitedNodeIds: withValue(visitedNodeIds, nodeId),
    exploredEdgeIds: edgeId === undefined ? exploredEdgeIds : withValue(exploredEdgeIds, edgeId),
    openUnitIds: withValue(openUnitIds, unitId),
    chapterStarts: chapterStarts[unitId] && !isBeginning ? chapterStarts : { ...chapterStarts, [unitId]: variables },
    lastEntries: { ...lastEntries, [nodeId]: checkpoint },
  };
}

export const withCompleted = (progress: Progress, sceneId: string): Progress => ({
  ...progress,
  completedSceneIds: withValue(progress.completedSceneIds, sceneId),
});

/** A victory opens the next chapter, and the variables carry over into it. */
export const withChapterWon = (
  progress: Progress,
  nextUnitId: string,
  variables: Checkpoint['variables'],
): Progress => ({
  ...progress,
  openUnitIds: withValue(progress.openUnitIds, nextUnitId),
  chapterStarts: { ...progress.chapterStarts, [nextUnitId]: variables },
});

/** Joins two records of progress. For a node or chapter in both, the second counts. */
export function joinProgress(first: Progress, second: Progress): Progress {
  const both = <T>(pick: (progress: Progress) => T[]) => [...new Set([...pick(first), ...pick(second)])];
  return {
    visitedNodeIds: both((progress) => progress.visitedNodeIds),
    exploredEdgeIds: both((progress) => progress.exploredEdgeIds),
    completedSceneIds: both((progress) => progress.completedSceneIds),
    openUnitIds: both((progress) => progress.openUnitIds),
    chapterStarts: { ...first.chapterStarts, ...second.chapterStarts },
    victories: { ...first.victories, ...second.victories },
    lastEntries: { ...first.lastEntries, ...second.lastEntries },
    lastVariables: { ...first.lastVariables, ...second.lastVariables },
  };
}

export const toRecord = (variables: StoryVariables): Record<string, VariableValue> => Object.fromEntries(variables);

/** Rebuilds a path to a node from the latest entries: each entry's connection names the node before it. */
export function lastWayTo(nodeId: string, lastEntries: Progress['lastEntries']): Checkpoint[] {
  const way = new Map<string, Checkpoint>();
  for (let id: string | undefined = nodeId; id !== undefined && !way.has(id);) {
    const entry: Checkpoint | undefined = lastEntries[id];
    if (entry) way.set(id, entry);
    id = entry?.edgeId === undefined ? undefined : connectivityEdgeSource(entry.edgeId);
  }
  return [...way.values()].toReversed();
}
