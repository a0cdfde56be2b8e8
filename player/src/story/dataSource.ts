/** A work and the player's way through it as plain data, for whatever draws the story as a whole. */
import { createConnectivityEdgeId, findConnectionExit, optionHandleId, TIMEOUT_HANDLE_ID } from '#core';
import type { PloqConnection, PloqSnapshot } from '#schema';
import { StoryGraph, type StoryNode } from './graph.ts';
import type { StoryRunner } from './runner.ts';

export interface StoryDataSourceNode {
  id: string;
  type: 'scene' | 'interaction';
  chapterIndex: number;
  label: string;
  summary?: string;
  isEntry?: boolean;
  endingType?: 'victory' | 'failure';
  coverRef?: string;
  canvasPosition?: { x: number; y: number };
}

export interface StoryDataSourceEdge {
  id: string;
  source: string;
  target: string;
  sourceHandle: string;
  sourceHandleKind: 'handle' | 'option' | 'timeout';
  sourceHandleTimestamp: number;
  chapterIndex: number;
  /** The text of the choice. */
  label?: string;
}

export interface StoryDataSourceProgress {
  /** "authored-only" without a running player. */
  source: 'live' | 'authored-only';
  visitedNodeIds: string[];
  /** Every connection ever walked. */
  exploredEdgeIds: string[];
  /** Those of the way from the entry to where the player is now. */
  liveEdgeIds: string[];
  activeNodeIds: string[];
  currentNodeId: string | null;
  completion: Record<number, { total: number; visited: number; percent: number }>;
  chapterAccessible: boolean[];
}

export interface StoryDataSource {
  interfaceVersion: 1;
  chapters: { index: number; unitId: string; label: string; title: string }[];
  nodes: StoryDataSourceNode[];
  edges: StoryDataSourceEdge[];
  progress: StoryDataSourceProgress;
}

/** What the viewer has seen and the current position; a chart shown without playback supplies its own. */
export interface StoryWay extends Pick<
  StoryDataSourceProgress,
  'source' | 'visitedNodeIds' | 'exploredEdgeIds' | 'liveEdgeIds' | 'activeNodeIds' | 'currentNodeId'
> {
  unlockedChapters: readonly number[];
}

export type StoryTopology = Omit<StoryDataSource, 'progress'>;

export function describeStory(snapshot: PloqSnapshot, graph = new StoryGraph(snapshot)): StoryTopology {
  const chapters = snapshot.chapters.map(({ unitId, label, title }, index) => ({ index, unitId, label, title }));
  const nodes = snapshot.chapters.flatMap(({ scenes, interactions }) =>
    [...scenes, ...interactions].flatMap(({ id }) => graph.find(id) ?? []),
  );
  const edges = nodes.flatMap((node) =>
    graph.connectionsFrom(node.id).map((connection) => describeConnection(node, connection)),
  );
  const entries = new Set(chapters.map(({ index }) => graph.entryOf(index)?.id));
  return { interfaceVersion: 1, chapters, nodes: nodes.map((node) => describeNode(node, entries)), edges };
}

function describeNode(node: StoryNode, entries: ReadonlySet<string | undefined>): StoryDataSourceNode {
  const { id, chapterIndex, kind: type } = node;
  if (type === 'interaction') {
    const { label, canvasPosition } = node.interaction;
    return { id, type, chapterIndex, label, ...(canvasPosition && { canvasPosition }) };
  }
  const { label, summary, endingType, coverAssetId, canvasPosition } = node.scene;
  return {
    id,
    type,
    chapterIndex,
    label,
    ...(summary && { summary }),
    ...(entries.has(id) && { isEntry: true }),
    ...(endingType && { endingType }),
    ...(coverAssetId && { coverRef: coverAssetId }),
    ...(canvasPosition && { canvasPosition }),
  };
}

function describeConnection(node: StoryNode, connection: PloqConnection): StoryDataSourceEdge {
  const { source, target, sourceHandle } = connection;
  const { chapterIndex } = node;
  const id = createConnectivityEdgeId(chapterIndex, source, target, sourceHandle);
  const edge = { id, source, target, sourceHandle, chapterIndex };
  if (node.kind === 'scene') {
    const timestamp = node.scene.handles.find((handle) => handle.id === sourceHandle)?.timestamp ?? 0;
    return { ...edge, sourceHandleKind: 'handle', sourceHandleTimestamp: timestamp };
  }
  const isTimeout = sourceHandle === TIMEOUT_HANDLE_ID;
  const exit = isTimeout ? undefined : findConnectionExit(node.exits, sourceHandle);
  const kind = isTimeout ? 'timeout' : exit || sourceHandle.startsWith(optionHandleId('')) ? 'option' : 'handle';
  return { ...edge, sourceHandleKind: kind, sourceHandleTimestamp: 0, ...(exit?.name && { label: exit.name }) };
}

export function withProgress(story: StoryTopology, { unlockedChapters, ...way }: StoryWay): StoryDataSource {
  const visited = new Set(way.visitedNodeIds);
  const completion: StoryDataSourceProgress['completion'] = Object.fromEntries(
    story.chapters.map(({ index }) => [index, { total: 0, visited: 0, percent: 0 }]),
  );
  for (const { id, chapterIndex } of story.nodes) {
    const chapter = completion[chapterIndex]!;
    chapter.total++;
    if (visited.has(id)) chapter.visited++;
    chapter.percent = Math.round((chapter.visited / chapter.total) * 100);
  }
  const chapterAccessible = story.chapters.map(({ index }) => unlockedChapters.includes(index));
  return { ...story, progress: { ...way, completion, chapterAccessible } };
}

type Playing = Pick<StoryRunner, 'view' | 'origin' | 'progress' | 'liveEdgeIds'>;

/** How far the player of a running story has come. */
export function wayOf({ view, origin, progress, liveEdgeIds }: Playing): StoryWay {
  const { visitedNodeIds, exploredEdgeIds, unlockedChapters } = progress;
  const currentNodeId = view?.node.id ?? null;
  const activeNodeIds = [view?.kind === 'interaction' ? origin?.sceneId : undefined, currentNodeId ?? undefined];
  return {
    source: 'live',
    visitedNodeIds,
    exploredEdgeIds,
    unlockedChapters,
    liveEdgeIds,
    activeNodeIds: activeNodeIds.filter((id) => id !== undefined),
    currentNodeId,
  };
}
