/** What the inspector of an interaction reads from the rest of the work. */
import { findOptionConnection, officialViewResultVariables } from '#core';
import {
  normalizeInteractionExits,
  type PloqInteraction,
  type PloqSnapshot,
  resolveMountedResultVariables,
} from '#schema';

/** Finds the exits from which a connection leads on, in this chapter or into another. */
export function findConnectedExits(
  snapshot: Pick<PloqSnapshot, 'chapters' | 'main'> | undefined,
  nodeId: string,
  stage: PloqInteraction['stage'],
): Set<string> {
  const lists = [...(snapshot?.chapters.map(({ connections }) => connections) ?? []), snapshot?.main.globalConnections];
  const leaving = lists.flatMap((connections) => connections?.filter(({ source }) => source === nodeId) ?? []);
  const exits = normalizeInteractionExits({ stage });
  return new Set(exits.map(({ id }) => id).filter((id) => findOptionConnection(leaving, exits, id)));
}

/** The names of the stage variables that are filled by the views on the node. */
export function collectMountedResultVariableNames(snapshot: PloqSnapshot | undefined, nodeId: string): Set<string> {
  const mounts = resolveMountedResultVariables(
    snapshot && { ...snapshot, officialViewResultVariables: officialViewResultVariables() },
    nodeId,
  );
  return new Set(mounts.map(({ variable }) => variable.name));
}

/** Adds the node's chapter to its data, for the host controls. */
export function attachChapterInfo<Data extends { id?: unknown }>(
  data: Data,
  snapshot: Pick<PloqSnapshot, 'chapters'> | null | undefined,
): Data & { _chapterIndex?: number; _chapterTitle?: string } {
  const chapters = snapshot?.chapters ?? [];
  const index = chapters.findIndex(({ interactions }) => interactions.some(({ id }) => id === data.id));
  const chapter = chapters[index];
  return chapter ? { ...data, _chapterIndex: index, _chapterTitle: chapter.title || `第 ${index + 1} 幕` } : data;
}
