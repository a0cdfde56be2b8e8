/** Deletes story nodes, and restores them with their connections, unlock rules and extension layers. */
import type {
  PloqChapter,
  PloqCommercial,
  PloqCommercialPoint,
  PloqConnection,
  PloqInteraction,
  PloqScene,
  PloqSnapshot,
} from '#schema';
import { findStoryNode, resolveExitHandle } from './connections.ts';
import { layersOfNodes, type NodeLayer, withLayers } from './nodeLayers.ts';
import { filterChanged, mapChanged, withFields } from './records.ts';
import { enforceSingleEntry, ensureFallbackEntry } from './sceneRoles.ts';

/** What a deletion keeps for its undo and for the recycle bin. */
export interface DeletedNodesRecord {
  /** The chapter's index at the time of the deletion. Chapters move, so the nodes go back by `chapterUnitId`. */
  chapterIndex: number;
  chapterUnitId: string;
  chapterLabel: string;
  scenes: PloqScene[];
  interactions: PloqInteraction[];
  /** The chapter's connections from or to a deleted node. */
  connections: PloqConnection[];
  globalConnections: PloqConnection[];
  /** The unlock rules of the deleted exits; absent when the work had no `commercial` record. */
  commercialPoints?: PloqCommercialPoint[];
  /** Absent in older records. */
  layers?: NodeLayer[];
}

export function buildDeletedNodesSnapshot(
  snapshot: PloqSnapshot,
  chapterIndex: number,
  nodeIds: ReadonlySet<string>,
): DeletedNodesRecord | null {
  const chapter = snapshot.chapters[chapterIndex];
  if (!chapter) return null;
  const isDeleted = ({ id }: { id: string }) => nodeIds.has(id);
  const scenes = chapter.scenes.filter(isDeleted);
  const interactions = chapter.interactions.filter(isDeleted);
  if (scenes.length + interactions.length === 0) return null;
  const touches = ({ source, target }: PloqConnection) => nodeIds.has(source) || nodeIds.has(target);
  const commercialPoints = captureDeletedCommercialPoints(snapshot, chapter.unitId, nodeIds);
  return {
    chapterIndex,
    chapterUnitId: chapter.unitId,
    chapterLabel: chapter.label,
    scenes,
    interactions,
    connections: chapter.connections.filter(touches),
    globalConnections: snapshot.main.globalConnections.filter(touches),
    ...(commercialPoints && { commercialPoints }),
    layers: layersOfNodes(snapshot, nodeIds),
  };
}

function captureDeletedCommercialPoints(
  { main }: PloqSnapshot,
  chapterUnitId: string,
  nodeIds: ReadonlySet<string>,
): PloqCommercialPoint[] | undefined {
  return main.commercial?.points.filter(
    ({ target }) =>
      target.kind === 'selectExit' && target.chapterUnitId === chapterUnitId && nodeIds.has(target.interactionId),
  );
}

/** Removes nodes and their connections. `OpenWork.edit` then drops the unlock rules of their exits. */
export function removeNodesFromSnapshot(
  snapshot: PloqSnapshot,
  chapterUnitId: string,
  nodeIds: ReadonlySet<string>,
): PloqSnapshot | null {
  const isKept = ({ id }: { id: string }) => !nodeIds.has(id);
  const isApart = ({ source, target }: PloqConnection) => !nodeIds.has(source) && !nodeIds.has(target);
  const chapter = snapshot.chapters.find(({ unitId }) => unitId === chapterUnitId);
  if (!chapter || [...chapter.scenes, ...chapter.interactions].every(isKept)) return null;
  const next = withFields(chapter, {
    scenes: ensureFallbackEntry(filterChanged(chapter.scenes, isKept)),
    interactions: filterChanged(chapter.interactions, isKept),
    connections: filterChanged(chapter.connections, isApart),
  });
  const globalConnections = filterChanged(snapshot.main.globalConnections, isApart);
  return {
    ...snapshot,
    main: withFields(snapshot.main, { globalConnections }),
    chapters: mapChanged(snapshot.chapters, (other) => (other === chapter ? next : other)),
  };
}

/** Whether any deleted node is missing. After a crash, the chapter may still have them all. */
export const lacksNodes = (chapter: PloqChapter, { scenes, interactions }: DeletedNodesRecord): boolean =>
  [...scenes, ...interactions].some(({ id }) => !findStoryNode(chapter, id));

export function restoreDeletedNodesIntoSnapshot(
  snapshot: PloqSnapshot,
  record: DeletedNodesRecord,
): { nextSnapshot: PloqSnapshot; chapterIndex: number } | null {
  const chapterIndex = snapshot.chapters.findIndex(({ unitId }) => unitId === record.chapterUnitId);
  const chapter = snapshot.chapters[chapterIndex];
  if (!chapter || !lacksNodes(chapter, record)) return null;
  const isGone = ({ id }: { id: string }) => !findStoryNode(chapter, id);
  const scenes = record.scenes.filter(isGone);
  const interactions = record.interactions.filter(isGone);

  const entry = scenes.find(({ isEntry }) => isEntry);
  const connections = record.connections.filter((connection) => isExitFree(chapter, connection));
  const allScenes = [...chapter.scenes, ...scenes];
  const next: PloqChapter = {
    ...chapter,
    scenes: entry ? enforceSingleEntry(allScenes, entry.id) : ensureFallbackEntry(allScenes),
    interactions: interactions.length > 0 ? [...chapter.interactions, ...interactions] : chapter.interactions,
    connections: [...chapter.connections, ...connections],
  };
  const { globalConnections, commercial } = snapshot.main;
  const restoredCommercial = restoreDeletedCommercialPoints(commercial, record.commercialPoints);
  const main = withFields(snapshot.main, {
    ...(record.globalConnections.length > 0 && {
      globalConnections: [...globalConnections, ...record.globalConnections],
    }),
    ...(restoredCommercial && { commercial: restoredCommercial }),
  });
  const restored = { ...snapshot, main, chapters: snapshot.chapters.with(chapterIndex, next) };
  const layers = record.layers?.filter(({ binding }) => interactions.some(({ id }) => id === binding.nodeId));
  return { nextSnapshot: withLayers(restored, layers ?? []), chapterIndex };
}

/** Whether a connection's exit is free. Since the deletion it may have been removed or connected elsewhere. */
function isExitFree(chapter: PloqChapter, { source, sourceHandle }: PloqConnection): boolean {
  const node = findStoryNode(chapter, source);
  if (!node) return true;
  const exit = resolveExitHandle(node, sourceHandle);
  const isTaken = chapter.connections.some(
    (other) => other.source === source && resolveExitHandle(node, other.sourceHandle) === exit,
  );
  return exit !== undefined && !isTaken;
}

/** Restores unlock rules with their old identities, so that what viewers have unlocked stays unlocked. */
function restoreDeletedCommercialPoints(
  commercial: PloqCommercial | undefined,
  points: readonly PloqCommercialPoint[] = [],
): PloqCommercial | undefined {
  const present = new Set(commercial?.points.map(({ pointId }) => pointId));
  const missing = points.filter(({ pointId }) => !present.has(pointId));
  if (missing.length === 0) return commercial;
  return { ...commercial, points: [...(commercial?.points ?? []), ...missing] };
}
