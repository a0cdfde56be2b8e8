/** Builds the nodes and edges that the canvas draws from a chapter. */
import type { Edge, Node } from '@xyflow/react';
import {
  type BackgroundMusic,
  isCinematicClipActive,
  type PloqChapter,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
  resolveAssetUrl,
  resolveSceneVideoUrl,
} from '#schema';
import {
  canEndStory,
  CANVAS_NODE_SIZE,
  collectRewindEdgeKeys,
  createConnectivityEdgeId,
  edgeKey,
  TIMEOUT_HANDLE_ID,
} from '#core';
import { CONNECTIVITY_UNREACHABLE_COLOR } from '#studio/connectivity/analyze.ts';
import { type CommercialSummaries, interactionCommercialSummaries } from '#studio/state/commercial/summaries.ts';
import { buildNodeExtensionMountCounts } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { withFields } from '#studio/state/edits/records.ts';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import { resolveRenderHandle, type StoryNode } from '#studio/state/edits/connections.ts';
import { placeUnplacedNodes } from '#studio/state/edits/placement.ts';

export const NODE_W = CANVAS_NODE_SIZE.width;
export const NODE_H = CANVAS_NODE_SIZE.height;

/**
 * The canvas uses one node type for both sorts of card, so the kind field is what tells this data
 * from an interaction's.
 */
export type SceneNodeData = PloqScene & {
  kind: 'scene';
  duration: number;
  /** Empty without a video. */
  videoUrl: string;
  coverUrl: string;
  canEndStory: boolean;
};

export type InteractionNodeData = PloqInteraction & {
  kind: 'interaction';
  prompt: string;
  /**
   * Counts the outputs of the stage, and is 0 for an interaction without a stage.
   */
  optionCount: number;
  /** The work's variables and props, for their names in the exits' conditions and effects. */
  variables: PloqSnapshot['variables'];
  commercialSummaries: CommercialSummaries;
  videoUrl: string;
  /**
   * Set from the edges that are drawn, so a timeout connection whose target is absent from the
   * snapshot leaves it false.
   */
  hasTimeoutConnection: boolean;
  /**
   * Counts the interaction's own active effects, and stays 0 unless it has opted out of the
   * theme's effects.
   */
  fxSlotCount: number;
  extensionMountCount: number;
};

export type StoryCanvasNode = Node<SceneNodeData | InteractionNodeData, 'story'>;

/** A connection as it is drawn. */
interface DerivedCanvasEdge {
  chapterIndex: number;
  source: string;
  target: string;
  /** The handle as the work stores it. */
  sourceHandle: string;
  /** The handle on the card from which the edge starts. */
  renderHandle: string;
  label: string;
}

interface StoryEdgeData extends Record<string, unknown> {
  onDelete?: () => void;
  /**
   * The stored handle, kept because the edge's own sourceHandle holds the card's handle, while a
   * deletion has to name the connection as the work stores it.
   */
  rawSourceHandle: string;
  /** Whether the chapter has so many lines that they are drawn more simply. */
  isOneOfMany?: boolean;
}

export type StoryCanvasEdge = Edge<StoryEdgeData, 'default'>;

export type DeleteConnection = (source: string, target: string, sourceHandle: string) => void;

/** The chapter to draw: the first one of the canvas's snapshot, which usually has no other. */
export function getVisibleCanvasChapter(snapshot: PloqSnapshot | null | undefined): PloqChapter | null {
  return snapshot?.chapters[0] ?? null;
}

/** Leaves out connections to other chapters and from an interaction's deleted exits. */
function buildEdges(snapshot: PloqSnapshot, chapterIndex: number): DerivedCanvasEdge[] {
  // Nodes of the whole snapshot go into one map, so a connection may cross between its chapters,
  // and one with an end outside it is dropped below.
  const nodes = new Map<string, StoryNode>();
  for (const { scenes, interactions } of snapshot.chapters) {
    for (const node of [...interactions, ...scenes]) nodes.set(node.id, node);
  }
  const connections = [
    ...snapshot.chapters.flatMap((chapter) => chapter.connections),
    ...snapshot.main.globalConnections,
  ];
  return connections.flatMap(({ source, target, sourceHandle }) => {
    const node = nodes.get(source);
    // Both ends must exist before the handle is resolved. An undefined handle means that the card
    // has nowhere to start the line, and the connection is skipped.
    const renderHandle = node && nodes.has(target) ? resolveRenderHandle(node, sourceHandle) : undefined;
    if (renderHandle === undefined) return [];
    return [{ chapterIndex, source, target, sourceHandle, renderHandle, label: deriveEdgeLabel(sourceHandle).label }];
  });
}

/** Edges have no text, since the exits' names are on the cards. */
function deriveEdgeLabel(sourceHandle: string): { label: string; isOption: boolean } {
  return { label: '', isOption: sourceHandle.startsWith('option-') || sourceHandle === TIMEOUT_HANDLE_ID };
}

/**
 * Derives the edges first, because the timeout flags, the rewinds and the final canvas edges are
 * all worked out from that same filtered list. Without a snapshot the graph is empty. The
 * chapterIndex goes into the edge ids and the keys for connectivityColors, so it must match the
 * index with which those keys were made; it doesn't choose which chapters are drawn.
 */
export function buildGraph(
  snapshot: PloqSnapshot | null | undefined,
  selectedNodeId: string | null,
  onDeleteConnection?: DeleteConnection,
  connectivityColors?: ReadonlyMap<string, string>,
  chapterIndex = 0,
): { nodes: StoryCanvasNode[]; edges: StoryCanvasEdge[] } {
  if (!snapshot) return { nodes: [], edges: [] };
  const scenes = snapshot.chapters.flatMap((chapter) => chapter.scenes);
  const interactions = snapshot.chapters.flatMap((chapter) => chapter.interactions);
  const nodeIds = [...scenes, ...interactions].map(({ id }) => id);
  const entryIds = scenes.filter(({ isEntry }) => isEntry).map(({ id }) => id);
  const derived = buildEdges(snapshot, chapterIndex);

  // Places are worked out chapter by chapter and then merged by node id.
  const firstPlaces = new Map(snapshot.chapters.flatMap((chapter) => [...placeUnplacedNodes(chapter)]));
  // A saved position wins over a computed first place, and the origin is the last resort. The
  // position is copied, so that the canvas node doesn't share the object that the work holds.
  const toNode = (data: SceneNodeData | InteractionNodeData): StoryCanvasNode => ({
    id: data.id,
    type: 'story',
    position: { ...(data.canvasPosition ?? firstPlaces.get(data.id) ?? { x: 0, y: 0 }) },
    data,
    selected: data.id === selectedNodeId,
  });
  const timedOut = new Set(
    derived.filter((edge) => edge.sourceHandle === TIMEOUT_HANDLE_ID).map(({ source }) => source),
  );
  const mountCounts = buildNodeExtensionMountCounts(snapshot);
  // Rewinds are keyed by source and target without the handle, so parallel lines between the same
  // two nodes are styled alike.
  const rewinds = collectRewindEdgeKeys(nodeIds, derived, entryIds);
  return {
    nodes: [
      ...scenes.map((scene) => toNode(sceneData(snapshot, scene))),
      ...interactions.map((interaction) =>
        toNode(
          interactionData(snapshot, interaction, timedOut.has(interaction.id), mountCounts.get(interaction.id) ?? 0),
        ),
      ),
    ],
    edges: toCanvasEdges(derived, rewinds, connectivityColors, onDeleteConnection),
  };
}

/** Caches each node's data, so that an unchanged node gets the same object and its card isn't drawn again. */
const dataOf = new WeakMap<StoryNode, StoryNode>();

/**
 * Lays the derived fields over the data of the last build, or over the node itself on the first.
 * The cache is keyed by the node object, so an edit has to replace the node: one changed in place
 * would still find its earlier data here.
 */
function withDerived<T extends StoryNode, Derived extends object>(node: T, derived: Derived): T & Derived {
  const data = withFields(dataOf.get(node) ?? node, derived);
  dataOf.set(node, data);
  return data as T & Derived;
}

/**
 * Fills in defaults, so that a scene without a volume gives the same data as one set to 100.
 * Whether it can end the story depends on the snapshot too, so this field may change while the
 * scene itself does not.
 */
function sceneData(snapshot: PloqSnapshot, scene: PloqScene): SceneNodeData {
  return withDerived(scene, {
    kind: 'scene' as const,
    duration: scene.totalDuration,
    videoUrl: resolveSceneVideoUrl(snapshot.resources, scene.videoAssetId ?? ''),
    videoVolume: scene.videoVolume ?? 100,
    coverUrl: resolveAssetUrl(snapshot.resources, 'images', scene.coverAssetId ?? ''),
    canEndStory: canEndStory(snapshot, scene),
  });
}

/**
 * One shared object instead of a new literal per build, so that an interaction without music keeps
 * the same bgm value and its cached data can stay unchanged.
 */
const SILENCE: BackgroundMusic = { audioAssetId: '', loop: true, volume: 100 };

function interactionData(
  { main, resources, variables }: PloqSnapshot,
  interaction: PloqInteraction,
  hasTimeoutConnection: boolean,
  extensionMountCount: number,
): InteractionNodeData {
  // Only an explicit false turns the theme's effects off; an unset field counts as inheriting.
  // With three own clips of which two are active, the count is 2 after opting out and 0 otherwise.
  const ownEffects = interaction.inheritThemeFx === false ? Object.values(interaction.fx ?? {}) : [];
  // Unset fields get their defaults here, so the card and its comparison needn't handle them: a
  // missing timeout becomes -1, and missing inherit flags become true.
  return withDerived(interaction, {
    kind: 'interaction' as const,
    prompt: interaction.choicePrompt,
    optionCount: interaction.stage?.outputs?.length ?? 0,
    variables,
    commercialSummaries: interactionCommercialSummaries(main.commercial, interaction.id),
    videoVolume: interaction.videoVolume ?? 100,
    transitionTiming: interaction.transitionTiming ?? 'immediate',
    videoUrl: resolveSceneVideoUrl(resources, interaction.videoAssetId ?? ''),
    inheritTheme: interaction.inheritTheme ?? true,
    inheritThemeBgm: interaction.inheritThemeBgm ?? true,
    timeoutSeconds: interaction.timeoutSeconds ?? -1,
    bgm: interaction.bgm ?? SILENCE,
    fxSlotCount: ownEffects.filter(isCinematicClipActive).length,
    hasTimeoutConnection,
    extensionMountCount,
  });
}

/**
 * The limit itself still counts as few: 300 edges are drawn in full, and with 301 each edge gets
 * the isOneOfMany mark.
 */
const MANY_EDGES = 300;

const SOLID = { stroke: STUDIO_TOKEN.muted, strokeWidth: 1.2 };
const DOTTED = { ...SOLID, strokeDasharray: '2 6' };
const DASHED = { ...SOLID, strokeDasharray: '5 4' };

function toCanvasEdges(
  edges: readonly DerivedCanvasEdge[],
  rewinds: ReadonlySet<string>,
  connectivityColors: ReadonlyMap<string, string> | undefined,
  onDeleteConnection: DeleteConnection | undefined,
): StoryCanvasEdge[] {
  // Counts how often a name has come up, since edge ids must be unique on the canvas.
  const timesSeen = new Map<string, number>();
  return edges.map(({ chapterIndex, source, target, sourceHandle, renderHandle, label }) => {
    // Uses the card's handle, so two stored handles that resolve to the same one give the same
    // name. The second and third such edges become name#2 and name#3, numbered by their order in
    // the list.
    const name = `e:${chapterIndex}:${source}:${renderHandle}>${target}`;
    const count = (timesSeen.get(name) ?? 0) + 1;
    timesSeen.set(name, count);
    // The lookup needs the stored handle, unlike the name above.
    const color = connectivityColors?.get(createConnectivityEdgeId(chapterIndex, source, target, sourceHandle));
    // The colour serves as a mark here: it selects the dashed style, and the line keeps its muted
    // stroke.
    const isUnreachable = color === CONNECTIVITY_UNREACHABLE_COLOR;
    // A rewind that is also unreachable is dotted, since that test comes first. The optional data
    // keys are left out entirely when they don't apply, so an edge without onDelete can't be
    // deleted through its data.
    return {
      id: count === 1 ? name : `${name}#${count}`,
      source,
      target,
      sourceHandle: renderHandle,
      type: 'default',
      label,
      animated: false,
      style: rewinds.has(edgeKey(source, target)) ? DOTTED : isUnreachable ? DASHED : SOLID,
      data: {
        rawSourceHandle: sourceHandle,
        ...(edges.length > MANY_EDGES && { isOneOfMany: true }),
        ...(onDeleteConnection && { onDelete: () => onDeleteConnection(source, target, sourceHandle) }),
      },
    };
  });
}
