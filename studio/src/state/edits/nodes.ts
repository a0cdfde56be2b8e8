/** Edits of the story graph. New snapshots share the unchanged records. */
import { isEndHandle } from '#core';
import {
  type BackgroundMusic,
  DEFAULT_ZONE_MUSIC,
  type PloqChapter,
  type PloqConnection,
  type PloqHandle,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
  type PloqZoneMusic,
} from '#schema';
import { findStoryNode, isScene, resolveExitHandle, type StoryNode } from './connections.ts';
import { attachEndExits, handlesPatchFor } from './endExits.ts';
import { filterChanged, mapChanged, withFields, withoutField } from './records.ts';
import { enforceSingleEntry, ensureFallbackEntry, withoutVictories } from './sceneRoles.ts';

export * from './deletedNodes.ts';
export * from './newNodes.ts';
export * from './sceneRoles.ts';

/** Fields to change in a node. Music may be given in part. */
export type NodeFields = Partial<Omit<PloqScene, 'fx' | 'zoneMusic'>> &
  Partial<Omit<PloqInteraction, 'fx' | 'bgm' | 'zoneMusic'>> & {
    /** The same as `totalDuration`. */
    duration?: number;
    fx?: PloqScene['fx'] | PloqInteraction['fx'];
    bgm?: Partial<BackgroundMusic>;
    zoneMusic?: Partial<PloqZoneMusic>;
  };

export interface NodeUpdate {
  nextSnapshot: PloqSnapshot;
  isVideoAssetChanged: boolean;
}

export const findScene = (work: PloqSnapshot | null, sceneId: string): PloqScene | undefined =>
  work?.chapters.flatMap(({ scenes }) => scenes).find(({ id }) => id === sceneId);

/**
 * Chapters without the node stay the same objects. In its chapter the node is rebuilt first, then
 * connections from exits that it has lost are dropped, and last the scenes are settled against
 * what still leaves the node.
 */
export function updateNodeDataInSnapshot(snapshot: PloqSnapshot, nodeId: string, fields: NodeFields): NodeUpdate {
  const scene = findScene(snapshot, nodeId);
  // A missing or falsy id gives false, so taking a video away does not count as a change of video.
  const isVideoAssetChanged = Boolean(fields.videoAssetId) && fields.videoAssetId !== (scene?.videoAssetId ?? '');

  // Narrowed from inside the callback below, so `main` can only be built after `mapChanged` has
  // run.
  let globalConnections = snapshot.main.globalConnections;
  const chapters = mapChanged(snapshot.chapters, (chapter) => {
    const node = findStoryNode(chapter, nodeId);
    if (!node) return chapter;
    const updated = withFields<StoryNode>(node, changesOf(node, fields, isVideoAssetChanged));
    const replaced = replaceNode(chapter, node, updated, fields.isEntry);
    // Connections of other nodes stay. Those of this node are tested only when the update itself
    // brings exits, so a mere change of text cuts nothing off.
    const isAttached = (connection: PloqConnection) =>
      connection.source !== nodeId || !givesExits(node, fields) || keepsExit(node, updated, connection.sourceHandle);
    globalConnections = filterChanged(globalConnections, isAttached);
    const connections = filterChanged(chapter.connections, isAttached);
    // Taken from the filtered list, so that a connection dropped by this same update no longer
    // counts as leading on.
    const leaving = fields.endingType ? connections.filter(({ source }) => source === nodeId) : [];
    return withFields(replaced, { connections, scenes: withoutVictories(replaced.scenes, leaving) });
  });
  const main = withFields(snapshot.main, { globalConnections });
  return { nextSnapshot: { ...snapshot, main, chapters }, isVideoAssetChanged };
}

/**
 * The base for partial music in a node that has none: `{ volume: 40 }` gets its loop and audio id
 * from here.
 */
const SILENCE: BackgroundMusic = { audioAssetId: '', loop: true, volume: 100 };

/** Completes an update: merges music given in part, and adapts the exits. */
function changesOf(
  node: NodeFields,
  { duration, ...fields }: NodeFields,
  isVideoAssetChanged: boolean,
): Partial<StoryNode> {
  // The full names win: `duration: 12` alone gives `totalDuration: 12`, but with `totalDuration:
  // 15` beside it the result is 15. `duration` itself is never stored, while `label` stays in
  // `fields` and is stored along with `slugline`.
  const { totalDuration = duration, label, slugline = label, bgm, zoneMusic } = fields;
  // An absent duration or slugline must add no key, because `withFields` would write the
  // `undefined` over the stored value. Merged music is a new object, so it makes a new node even
  // if its values are equal.
  const changes = {
    ...fields,
    ...(totalDuration !== undefined && { totalDuration }),
    ...(slugline !== undefined && { slugline }),
    ...(bgm && { bgm: { ...(node.bgm ?? SILENCE), ...bgm } }),
    ...(zoneMusic && { zoneMusic: { ...(node.zoneMusic ?? DEFAULT_ZONE_MUSIC), ...zoneMusic } }),
  };
  // Spread last, so handles from the patch replace those that the caller gave.
  return { ...changes, ...handlesPatchFor(node, changes, isVideoAssetChanged) } as Partial<StoryNode>;
}

function replaceNode(
  chapter: PloqChapter,
  node: StoryNode,
  updated: StoryNode,
  isEntry: boolean | undefined,
): PloqChapter {
  const replace = <T extends StoryNode>(other: T) => (other === node ? (updated as T) : other);
  if (!isScene(node)) return withFields(chapter, { interactions: mapChanged(chapter.interactions, replace) });
  const scenes = mapChanged(chapter.scenes, replace);
  const settled = isEntry ? enforceSingleEntry(scenes, node.id) : scenes;
  // An undefined `isEntry` leaves the entries as they are; only an explicit false asks for a
  // fallback.
  return withFields(chapter, { scenes: isEntry === false ? ensureFallbackEntry(settled) : settled });
}

/**
 * Judged by the caller's fields alone, so handles that come only from `changesOf` cut no
 * connection. For an interaction the mere key counts, even with an undefined value.
 */
function givesExits(node: StoryNode, fields: NodeFields): boolean {
  return isScene(node) ? Array.isArray(fields.handles) : 'options' in fields || 'stage' in fields;
}

/** Whether a connection's exit survives an update. An exit with a similar id must not take over the connection. */
function keepsExit(before: StoryNode, after: StoryNode, sourceHandle: string): boolean {
  const exit = resolveExitHandle(after, sourceHandle);
  // If the id led to exit p before and to q now, the connection goes. If it led to none before,
  // the fallback makes both sides equal and the connection stays.
  return exit !== undefined && exit === (resolveExitHandle(before, sourceHandle) ?? exit);
}

/**
 * Fits exits to a new video: the end exit, or else the last one, moves to its end. All loops go, since they belong to
 * the old video.
 */
export function buildDurationSyncHandlesPatch(
  handles: readonly PloqHandle[],
  duration: number,
): { handles: PloqHandle[] } {
  const ends = handles.filter(isEndHandle);
  // Needs at least one handle, as `reduce` has no start value. Of several at the same time, the
  // first in the list is taken.
  const last = (ends.length > 0 ? ends : handles).reduce((latest, handle) =>
    handle.timestamp > latest.timestamp ? handle : latest,
  );
  // With exits at 4 and 8 and an end exit at 10, a duration of 6 gives 4, 6 and 6; a duration of
  // 20 gives 4, 8 and 20.
  return {
    handles: handles.map((handle) => ({
      ...handle,
      timestamp: handle === last ? duration : Math.min(handle.timestamp, duration),
      loopDuration: 0,
    })),
  };
}

// Connections

export function updateChapterConnectionsInSnapshot(
  snapshot: PloqSnapshot,
  chapterIndex: number,
  connections: readonly PloqConnection[],
  globalConnections?: PloqConnection[] | null,
): PloqSnapshot {
  const chapters = mapChanged(snapshot.chapters, (chapter) => {
    if (chapter !== snapshot.chapters[chapterIndex]) return chapter;
    const attached = attachEndExits(chapter.scenes, connections);
    // A scene that led on before keeps its good ending, which counts again once what follows it is deleted.
    const continued = new Set(chapter.connections.map(({ source }) => source));
    const first = attached.connections.filter(({ source }) => !continued.has(source));
    return { ...chapter, ...attached, scenes: withoutVictories(attached.scenes, first) };
  });
  // An empty list replaces the stored one; only null or undefined keeps it.
  const main = globalConnections ? { ...snapshot.main, globalConnections } : snapshot.main;
  return { ...snapshot, main, chapters };
}

// Many nodes at once, in any chapter

export function batchUpdateZoneMusicInSnapshot(
  snapshot: PloqSnapshot,
  nodeIds: readonly string[],
  zoneMusic?: PloqZoneMusic | null,
): PloqSnapshot | null {
  const ids = new Set(nodeIds);
  return updateNodes(snapshot, (node) => {
    if (!ids.has(node.id)) return node;
    // Each node gets its own copy, so giving music makes new nodes even when the values are equal.
    // Taking it away changes only nodes that have the field.
    return zoneMusic ? { ...node, zoneMusic: { ...zoneMusic } } : withoutField(node, 'zoneMusic');
  });
}

export function batchUpdateGroupNameInSnapshot(
  snapshot: PloqSnapshot,
  nodeIds: readonly string[],
  groupName?: string | null,
): PloqSnapshot | null {
  const ids = new Set(nodeIds);
  // A name of blanks becomes empty and so removes the group, just as null does.
  const name = groupName?.trim();
  return updateNodes(snapshot, (node) => {
    if (!ids.has(node.id) || node.groupName === name) return node;
    return name ? { ...node, groupName: name } : withoutField(node, 'groupName');
  });
}

export function updateNodePositionsInSnapshot(
  snapshot: PloqSnapshot,
  updates: readonly { id: string; x: number; y: number }[],
): PloqSnapshot | null {
  // Rounding comes before the comparison, so a move from 12 to 12.4 is no change. If an id occurs
  // twice, its last position wins.
  const positions = new Map(updates.map(({ id, x, y }) => [id, { x: Math.round(x), y: Math.round(y) }]));
  return updateNodes(snapshot, (node) => {
    const position = positions.get(node.id);
    const { x, y } = node.canvasPosition ?? {};
    return !position || (x === position.x && y === position.y) ? node : { ...node, canvasPosition: position };
  });
}

/** Drops the chapter's stored positions, so that the automatic layout applies. */
export function clearNodePositionsInSnapshot(snapshot: PloqSnapshot, chapterIndex: number): PloqSnapshot | null {
  return updateNodes(snapshot, (node, chapter) =>
    chapter === snapshot.chapters[chapterIndex] ? withoutField(node, 'canvasPosition') : node,
  );
}

/**
 * Returns null when no node changes. This relies on `change` giving back the same object for a
 * node that it leaves alone, since a mere copy would count as a change.
 */
export function updateNodes(
  snapshot: PloqSnapshot,
  change: <T extends StoryNode>(node: T, chapter: PloqChapter) => T,
): PloqSnapshot | null {
  const chapters = mapChanged(snapshot.chapters, (chapter) =>
    withFields(chapter, {
      scenes: mapChanged(chapter.scenes, (scene) => change(scene, chapter)),
      interactions: mapChanged(chapter.interactions, (interaction) => change(interaction, chapter)),
    }),
  );
  return chapters === snapshot.chapters ? null : { ...snapshot, chapters };
}
