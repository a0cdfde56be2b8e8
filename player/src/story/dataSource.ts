/** Describes a work and the viewer's progress as plain data, for star charts and extensions. */
import type { StoryDataSource, StoryDataSourceEdge, StoryDataSourceNode } from 'vts-runtime-sdk';
import {
  canEndStory,
  createConnectivityEdgeId,
  findConnectionExit,
  hasReached,
  optionHandleId,
  sceneLength,
  TIMEOUT_HANDLE_ID,
} from '#core';
import { givenStickerName, isMadeName, type PloqConnection, type PloqSnapshot } from '#schema';
import { type InteractionNode, StoryGraph, type StoryNode } from './graph.ts';
import type { StoryRunner } from './runner.ts';

/** What the viewer has seen, and where they are. Previews make up both. */
export interface StoryWay extends Omit<StoryDataSource['progress'], 'completion' | 'chapterAccessible'> {
  unlockedChapters: readonly number[];
  paidChapterIndexes?: readonly number[];
}

export type StoryTopology = Omit<StoryDataSource, 'progress' | 'entitlement' | 'timeline'>;

const topologies = new WeakMap<PloqSnapshot, StoryTopology>();
let described = 0;

/** Describes the work with the initial values of its variables. Cached by snapshot. */
export function describeStory(snapshot: PloqSnapshot, graph?: StoryGraph): StoryTopology {
  if (!topologies.has(snapshot)) topologies.set(snapshot, readTopology(snapshot, graph ?? new StoryGraph(snapshot)));
  return topologies.get(snapshot)!;
}

function readTopology(snapshot: PloqSnapshot, graph: StoryGraph): StoryTopology {
  const { bundleId: workId, title, screenOrientation } = snapshot.main.meta;
  const chapters = snapshot.chapters.map(({ unitId, label, title }, index) => ({ index, unitId, label, title }));
  const nodes = snapshot.chapters.flatMap(({ scenes, interactions }) =>
    [...scenes, ...interactions].flatMap(({ id }) => graph.find(id) ?? []),
  );
  const ways = nodes.map((node) => ({
    node,
    edges: graph.connectionsFrom(node.id).map((connection) => describeConnection(node, connection)),
  }));
  const entries = new Set(chapters.map(({ index }) => graph.entryOf(index)?.id));
  const { importantInfo, props } = snapshot.variables;
  return {
    interfaceVersion: 1,
    revision: String(++described),
    meta: { workId, title, orientation: screenOrientation === 'landscape' ? 'horizontal' : 'vertical' },
    chapters,
    nodes: nodes.map((node) => describeNode(node, entries)),
    edges: ways.flatMap(({ edges }) => edges),
    sceneExits: Object.fromEntries(
      ways.filter(({ node }) => node.kind === 'scene').map(({ node, edges }) => [node.id, chainOf(node.id, edges)]),
    ),
    endings: nodes
      .filter((node) => (node.kind === 'scene' ? canEndStory(snapshot, node.scene) : isLastPage(node, graph)))
      .map((node) => ({
        nodeId: node.id,
        chapterIndex: node.chapterIndex,
        variant: node.kind === 'scene' && node.scene.endingType === 'victory' ? 'completion' : 'failure',
      })),
    variables: {
      global: Object.fromEntries([
        ...importantInfo.map(({ name, initialValue: value }) => [name, { value, declared: 'importantInfo' }] as const),
        ...props.map(({ id, defaultValue: value }) => [id, { value, declared: 'prop' }] as const),
      ]),
      stage: {},
    },
  };
}

/** Whether nothing follows an interaction. One in mid-film returns to the film. */
function isLastPage({ id }: InteractionNode, graph: StoryGraph): boolean {
  if (graph.connectionsFrom(id).length > 0) return false;
  const origin = graph.originOf(id);
  const film = origin && graph.find(origin.sceneId);
  return film?.kind !== 'scene' || hasReached(origin!.time, sceneLength(film.scene) ?? Number.MAX_SAFE_INTEGER);
}

function describeNode(node: StoryNode, entries: ReadonlySet<string | undefined>): StoryDataSourceNode {
  const { id, chapterIndex, kind: type } = node;
  if (type === 'interaction') {
    const { label: name, choicePrompt, canvasPosition } = node.interaction;
    const label = (isMadeName(name) && choicePrompt.trim()) || name;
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
  const label = exit && choiceText(node, exit);
  return { ...edge, sourceHandleKind: kind, sourceHandleTimestamp: 0, ...(label && { label }) };
}

/** The text of a choice: the sticker's name, the exit's or the sticker's own text, the first that the author wrote. */
function choiceText({ interaction }: InteractionNode, exit: InteractionNode['exits'][number]): string {
  const sticker = interaction.stage?.entities.find(({ id }) => id === exit.boundEntityIds[0]);
  const name = (sticker && givenStickerName(sticker)) || exit.name;
  const texts = [name, exit.name, sticker?.dataBinding.sourceType === 'none' ? sticker.visual.text : ''];
  return texts.find((text) => text && !isMadeName(text)) ?? name;
}

/** Lists a scene's exits as a chain: a chart attaches each handle to the node that the handle before it led to. */
function chainOf(sceneId: string, edges: readonly StoryDataSourceEdge[]): StoryDataSource['sceneExits'][string] {
  const inTime = edges.toSorted((a, b) => a.sourceHandleTimestamp - b.sourceHandleTimestamp);
  const attachments = new Map<string, string>();
  let last = sceneId;
  const handles = inTime.map(({ id: edgeId, sourceHandle: handleId, sourceHandleTimestamp: timestamp, target }) => {
    if (!attachments.has(handleId)) {
      attachments.set(handleId, last);
      last = target;
    }
    return { handleId, timestamp, targetId: target, edgeId, attachToNodeId: attachments.get(handleId)! };
  });
  return { handles };
}

export function withProgress(
  story: StoryTopology,
  { unlockedChapters, paidChapterIndexes = [], ...way }: StoryWay,
): StoryDataSource {
  const visited = new Set(way.visitedNodeIds);
  const completion = Object.fromEntries(
    story.chapters.map(({ index }) => [index, { total: 0, visited: 0, percent: 0 }]),
  );
  for (const { id, chapterIndex } of story.nodes) {
    const chapter = completion[chapterIndex]!;
    chapter.total++;
    if (visited.has(id)) chapter.visited++;
    chapter.percent = Math.round((chapter.visited / chapter.total) * 100);
  }
  const chapterAccessible = story.chapters.map(({ index }) => unlockedChapters.includes(index));
  const current = story.nodes.find(({ id }) => id === way.currentNodeId);
  const interactionId = current?.type === 'interaction' ? current.id : null;
  return {
    ...story,
    // Visited nodes and explored edges are never removed, so their counts tell whether anything was added.
    revision: [story.revision, visited.size, way.exploredEdgeIds.length].join('.'),
    progress: { ...way, completion, chapterAccessible },
    entitlement: { paidChapterIndexes },
    timeline: {
      state: 'idle',
      chapterIndex: current?.chapterIndex ?? null,
      sceneId: interactionId ? (way.activeNodeIds.find((id) => id !== interactionId) ?? null) : (current?.id ?? null),
      interactionId,
      videoRelativeTime: 0,
      elapsed: 0,
    },
  };
}

/** Reads the viewer's progress from a running story. */
export function wayOf({ snapshot, graph, view, origin, journey }: StoryRunner): StoryWay {
  const { visitedNodeIds, exploredEdgeIds, openUnitIds } = journey.progress;
  const currentNodeId = view?.node.id ?? null;
  const activeNodeIds = [view?.kind === 'interaction' ? origin?.sceneId : undefined, currentNodeId ?? undefined];
  return {
    source: 'live',
    // The lists are copies: a view that sorts a list in place must not reorder the viewer's saved progress.
    visitedNodeIds: [...visitedNodeIds],
    exploredEdgeIds: exploredEdgeIds.map((id) => graph.edgeIdNow(id)),
    // The chapter in which the work begins is always open. A chapter without scenes never is.
    unlockedChapters: [...snapshot.chapters.keys()].filter(
      (index) =>
        graph.entryOf(index) && (index === graph.start()!.chapterIndex || openUnitIds.includes(graph.unitIdOf(index))),
    ),
    liveEdgeIds: journey.liveEdgeIds,
    activeNodeIds: activeNodeIds.filter((id) => id !== undefined),
    currentNodeId,
  };
}
