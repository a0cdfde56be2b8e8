import { connectivityEdgeSource, type StoryVariables } from '#core';
import type { VariableValue } from '#schema';
import type { Origin } from './graph.ts';

/** One node of the way that led here; going back to it restores what it was entered with. */
export interface Checkpoint {
  chapterIndex: number;
  nodeId: string;
  /** Seconds into the scene. */
  time: number;
  origin?: Origin;
  variables: Record<string, VariableValue>;
  /** The connection by which the node was entered. */
  edgeId?: string;
}

/** The viewer's position and the path to it: enough to resume at the same place. */
export interface SavedPlace {
  chapterIndex: number;
  sceneId: string;
  interactionId: string;
  origin?: Origin;
  time: number;
  /** The last handle of the scene whose decision has been made. */
  behind?: string;
  variables: Record<string, VariableValue>;
  liveEdgeIds: string[];
  history: Checkpoint[];
}

/** What a player has ever seen of a work; it only grows. */
export interface Progress {
  visitedNodeIds: string[];
  exploredEdgeIds: string[];
  completedSceneIds: string[];
  unlockedChapters: number[];
  /** The variables with which each chapter begins, by its position: as it was first entered, or as the one before it was won. */
  chapterEntries: Record<string, Record<string, VariableValue>>;
  /** How each node was entered last, to go back also to those that are not on the present way. */
  lastEntries: Record<string, Checkpoint>;
}

export const EMPTY_PROGRESS: Progress = {
  visitedNodeIds: [],
  exploredEdgeIds: [],
  completedSceneIds: [],
  unlockedChapters: [0],
  chapterEntries: {},
  lastEntries: {},
};

/** The list itself when it holds the value already. */
function withValue<T>(list: readonly T[], value: T): T[] {
  return list.includes(value) ? (list as T[]) : [...list, value];
}

export function withEntered(progress: Progress, checkpoint: Checkpoint): Progress {
  const { nodeId, edgeId, chapterIndex, variables } = checkpoint;
  const { visitedNodeIds, exploredEdgeIds, unlockedChapters, chapterEntries, lastEntries } = progress;
  return {
    ...progress,
    visitedNodeIds: withValue(visitedNodeIds, nodeId),
    exploredEdgeIds: edgeId === undefined ? exploredEdgeIds : withValue(exploredEdgeIds, edgeId),
    unlockedChapters: withValue(unlockedChapters, chapterIndex),
    chapterEntries: chapterEntries[chapterIndex] ? chapterEntries : { ...chapterEntries, [chapterIndex]: variables },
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
  nextIndex: number,
  variables: Checkpoint['variables'],
): Progress => ({
  ...progress,
  unlockedChapters: withValue(progress.unlockedChapters, nextIndex),
  chapterEntries: { ...progress.chapterEntries, [nextIndex]: variables },
});

/** Joins what two pages have seen of a work. For a node or chapter that both have entered, the second holds. */
export function joinProgress(first: Progress, second: Progress): Progress {
  const both = <T>(pick: (progress: Progress) => T[]) => [...new Set([...pick(first), ...pick(second)])];
  return {
    visitedNodeIds: both((progress) => progress.visitedNodeIds),
    exploredEdgeIds: both((progress) => progress.exploredEdgeIds),
    completedSceneIds: both((progress) => progress.completedSceneIds),
    unlockedChapters: both((progress) => progress.unlockedChapters),
    chapterEntries: { ...first.chapterEntries, ...second.chapterEntries },
    lastEntries: { ...first.lastEntries, ...second.lastEntries },
  };
}

export const toRecord = (variables: StoryVariables): Record<string, VariableValue> => Object.fromEntries(variables);

/** The way by which a player last got to a node: each step tells where it came from. */
export function lastWayTo(nodeId: string, lastEntries: Progress['lastEntries']): Checkpoint[] {
  const way = new Map<string, Checkpoint>();
  for (let id: string | undefined = nodeId; id !== undefined && !way.has(id);) {
    const entry: Checkpoint | undefined = lastEntries[id];
    if (entry) way.set(id, entry);
    id = entry?.edgeId === undefined ? undefined : connectivityEdgeSource(entry.edgeId);
  }
  return [...way.values()].toReversed();
}
