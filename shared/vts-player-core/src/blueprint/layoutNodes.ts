/** The older layout, which stacks nodes in columns. The canvas still uses it to find a chapter's opening scene. */
import { type PloqInteraction, type PloqScene } from '#schema';
import { collectFeeders, longestPathFrom, withoutLinks } from '../starchart/links.ts';
import { collectTargets, findRewinds, type LayoutEdge } from './graph.ts';
import type { BlueprintPosition, BlueprintPositions } from './layoutBlueprintNodes.ts';
import { DEFAULT_NODE } from './nodeSize.ts';

/**
 * Spaces only the sort weights of nodes that have no laid-out parent. The real distance between
 * nodes comes from their heights and `NODE_GAP`.
 */
const ROW_H = 205;

const COLUMN_GAP = 140;
const NODE_GAP = 80;
const START_X = 40;

export interface BranchEdge extends LayoutEdge {
  sourceHandle?: string | undefined;
  /** Whether the edge leaves an interaction by one of its exits or by its timeout. */
  isOption?: boolean | undefined;
  /** Position of the edge's exit among the interaction's exits. */
  branchOrder?: number | undefined;
}

type LayoutScene = Pick<PloqScene, 'id'> & Partial<Pick<PloqScene, 'isEntry' | 'handles'>>;
type LayoutInteraction = Pick<PloqInteraction, 'id'> &
  Partial<Pick<PloqInteraction, 'choicePrompt' | 'videoAssetId' | 'stage' | 'options'>>;

export interface LayoutSnapshot {
  chapters: readonly { scenes: readonly LayoutScene[]; interactions: readonly LayoutInteraction[] }[];
}

export interface LayoutNodesOptions {
  rowHeight?: number;
  startY?: number;
  /** Positions to keep. They don't affect where the other nodes go. */
  pinnedPositions?: Readonly<Record<string, BlueprintPosition>>;
}

/** Computes the left edge of each node. A node's column is the length of the longest path to it. */
function computeRankX(
  nodeIds: readonly string[],
  edges: readonly LayoutEdge[],
  nodeSize: { width: number } = DEFAULT_NODE,
  entryNodeIds: readonly string[] = [],
): Record<string, number> {
  const known = new Set(nodeIds);
  const entries = new Set(entryNodeIds.filter((id) => known.has(id)));
  // Edges into an entry are dropped, so an entry has no feeders and stays in the first column even
  // when the story returns to it. Edges with an unknown end are dropped too.
  const taken = edges.filter(({ source, target }) => known.has(source) && known.has(target) && !entries.has(target));
  const led = new Set(taken.map(({ target }) => target));
  const targets = collectTargets(nodeIds, taken);
  // A cycle may have no node without an incoming edge, so the full list follows at the end and
  // every node is in the search order. Ids may repeat here.
  const searchOrder = [...entries, ...nodeIds.filter((id) => !led.has(id)), ...nodeIds];
  const rewinds = findRewinds(searchOrder, targets, new Set());
  const feeders = collectFeeders(
    nodeIds,
    withoutLinks(nodeIds, (id) => targets.get(id)!, rewinds),
  );
  // Paths are followed backward through the feeders, which gives the longest way to a node. If A
  // leads to B and C, and B leads to C, then C is in column 2 at x = 40 + 2 * (240 + 140) = 800.
  const columns = longestPathFrom(nodeIds, (id) => feeders.get(id)!);
  return Object.fromEntries([...columns].map(([id, column]) => [id, START_X + column * (nodeSize.width + COLUMN_GAP)]));
}

interface InteractionParent {
  parentSceneId: string;
  /** The time at which the story leaves the scene for the node, in seconds. */
  ts: number;
}

/** Finds the scene before each node, and the time at which the story leaves the scene. */
function collectInteractionParents(
  snapshot: LayoutSnapshot,
  edges: readonly BranchEdge[],
): Record<string, InteractionParent> {
  const scenes = new Map(snapshot.chapters.flatMap((chapter) => chapter.scenes).map((scene) => [scene.id, scene]));
  // Options and edges that don't start at a scene give no parent. An unknown handle counts as time
  // 0, and if several edges reach one target, the last one wins.
  const parents = edges.flatMap(({ source, target, sourceHandle = '', isOption }): [string, InteractionParent][] => {
    const scene = scenes.get(source);
    if (!scene || isOption) return [];
    const handle = scene.handles?.find(({ id }) => id === sourceHandle);
    return [[target, { parentSceneId: scene.id, ts: handle?.timestamp ?? 0 }]];
  });
  return Object.fromEntries(parents);
}

export function layoutNodes(
  snapshot: LayoutSnapshot,
  nodeIds: readonly string[],
  edges: readonly BranchEdge[],
  { rowHeight = ROW_H, startY = 0, pinnedPositions = {} }: LayoutNodesOptions = {},
): BlueprintPositions {
  const known = new Set(nodeIds);
  // Each chapter offers its marked entry, or else its first scene. A chapter without scenes offers
  // none, and neither does one whose chosen scene isn't among the laid-out nodes.
  const entries = new Set(
    snapshot.chapters
      .map(({ scenes }) => (scenes.find(({ isEntry }) => isEntry) ?? scenes[0])?.id)
      .filter((id) => id !== undefined && known.has(id)) as string[],
  );
  const scenes = snapshot.chapters.flatMap((chapter) => chapter.scenes);
  const sceneIndex = new Map(scenes.map(({ id }, index) => [id, index]));
  const interactions = new Map(snapshot.chapters.flatMap((c) => c.interactions).map((node) => [node.id, node]));
  const parents = new Map(Object.entries(collectInteractionParents(snapshot, edges)));
  const incoming = new Map<string, BranchEdge[]>(nodeIds.map((id) => [id, []]));
  for (const edge of edges) if (known.has(edge.source)) incoming.get(edge.target)?.push(edge);
  // Vertical centers of the nodes placed so far. Columns are filled from left to right, so a
  // parent in the same or a later column has no center yet and `parentCenter` passes over it.
  const centers = new Map<string, number>();

  const plainEdges = (id: string) => incoming.get(id)!.filter(({ isOption }) => !isOption);
  const optionEdges = (id: string) => incoming.get(id)!.filter(({ isOption }) => isOption);
  /** Center of the first parent that has been laid out. Scenes count before interactions. */
  const parentCenter = (id: string) =>
    [...plainEdges(id), ...optionEdges(id)].map(({ source }) => centers.get(source)).find((y) => y !== undefined);

  // Orders nodes whose parents have the same center. An entry goes far up; a scene reached from a
  // scene's handle counts by time (120 gives 6), one reached by options by its lowest exit (order
  // 2 gives 0.2), and others by story order (index 10 gives 0.1).
  const sceneOffset = (id: string) => {
    if (entries.has(id)) return -5e5;
    const [way] = plainEdges(id);
    const handles = scenes[sceneIndex.get(way?.source ?? '') ?? -1]?.handles;
    const handle = handles?.find((candidate) => candidate.id === way?.sourceHandle);
    if (handle) return handle.timestamp * 0.05;
    const orders = optionEdges(id).map(({ branchOrder = 0 }) => branchOrder);
    return orders.length > 0 ? Math.min(...orders) * 0.1 : sceneIndex.get(id)! * 0.01;
  };
  // The weight only sorts a column and is never used as a position. Without a laid-out parent, the
  // scene index stands in: index 3 with a row height of 205 gives (3 - 100) * 205 = -19885. Nodes
  // that aren't scenes use the number of scenes as their index, and so come after them.
  const sortWeight = (id: string) => {
    const index = sceneIndex.get(id);
    const weight = parentCenter(id) ?? ((index ?? scenes.length) - 100) * rowHeight;
    if (index !== undefined) return weight + sceneOffset(id);
    return weight + (interactions.has(id) ? (parents.get(id)?.ts ?? 0) * 0.05 : 0);
  };
  // The option edge with the lowest known order, or undefined if no option with an order leads
  // here.
  const branchOf = (id: string) =>
    optionEdges(id)
      .filter(({ branchOrder }) => branchOrder !== undefined)
      .toSorted((a, b) => a.branchOrder! - b.branchOrder!)[0];

  const positions = new Map<string, BlueprintPosition>();
  for (const column of groupByColumn(computeRankX(nodeIds, edges, DEFAULT_NODE, [...entries]))) {
    const ranked = column.map(([id, x]) => ({ id, x, weight: sortWeight(id), branch: branchOf(id) }));
    // Exits of the same interaction keep their own order, whatever their weights. Otherwise the
    // weight decides, and weights within 0.001 of each other count as equal and leave it to the
    // ids.
    ranked.sort((a, b) => {
      const isSameChoice = a.branch && b.branch && a.branch.source === b.branch.source;
      const order = isSameChoice ? a.branch!.branchOrder! - b.branch!.branchOrder! : 0;
      if (order !== 0) return order;
      return Math.abs(a.weight - b.weight) > 0.001 ? a.weight - b.weight : collator.compare(a.id, b.id);
    });
    const heights = ranked.map(({ id }) => nodeHeight(interactions.get(id)));
    const stack = stackCenters(heights);
    const entry = ranked.findIndex(({ id }) => entries.has(id));
    // A column with an entry is moved so that its topmost entry is centered on `startY`. Any other
    // column is centered on the mean of its parents' centers: two nodes of height 165 have centers
    // 0 and 245, so with parents at 0 the shift is -122.5 and they end up at -122.5 and 122.5.
    const shift =
      entry >= 0
        ? startY - stack[entry]!
        : (mean(ranked.map(({ id }) => parentCenter(id))) ?? startY) - (stack[0]! + stack.at(-1)!) / 2;
    for (const [index, { id, x }] of ranked.entries()) {
      const center = stack[index]! + shift;
      // Positions hold the top edge, while `centers` keeps the middle, which later columns align
      // to.
      positions.set(id, { x, y: center - heights[index]! / 2 });
      centers.set(id, center);
    }
  }
  // Pins are applied last, when no column reads `centers` any more. Pins for nodes outside this
  // layout are ignored.
  for (const [id, position] of Object.entries(pinnedPositions)) if (positions.has(id)) positions.set(id, position);
  return Object.fromEntries(positions);
}

const collator = new Intl.Collator();

function groupByColumn(rankX: Record<string, number>): [string, number][][] {
  const columns = new Map<number, [string, number][]>();
  for (const [id, x] of Object.entries(rankX)) {
    // Grouping tolerates small differences in x: values from 410 to just under 430 share column
    // 420. Each node still keeps its exact x.
    const column = Math.round(x / 20) * 20;
    const group = columns.get(column);
    if (group) group.push([id, x]);
    else columns.set(column, [[id, x]]);
  }
  return [...columns].toSorted(([a], [b]) => a - b).map(([, group]) => group);
}

function nodeHeight(interaction: LayoutInteraction | undefined): number {
  if (!interaction) return DEFAULT_NODE.height;
  const { choicePrompt, videoAssetId, stage, options = [] } = interaction;
  const frame = (choicePrompt ? 45 : 0) + (videoAssetId ? 135 : 0);
  // Stage outputs replace the options unless there are none. With a prompt, a video and two exits,
  // one of which has conditions, the height is 45 + 135 + 58 + 37 = 275.
  const exits = stage?.outputs?.length ? stage.outputs : options;
  if (exits.length === 0) return Math.max(48, frame + 12);
  const rows = exits.map(({ requiredConditions, variableEffects }) =>
    requiredConditions?.length || variableEffects?.length ? 58 : 37,
  );
  return Math.max(48, frame + sum(rows));
}

/** Centers of nodes stacked downward, the first one at 0. */
function stackCenters(heights: readonly number[]): number[] {
  let center = 0;
  return heights.map((height, index) => {
    // Half of each neighbor's height plus the gap: heights 165 and 275 put the second center at
    // 220 + 80 = 300.
    if (index > 0) center += (heights[index - 1]! + height) / 2 + NODE_GAP;
    return center;
  });
}

/**
 * Skips unknown values. With none left it returns undefined rather than NaN, so the caller's `??`
 * can fall back to `startY`.
 */
function mean(values: readonly (number | undefined)[]): number | undefined {
  const known = values.filter((value) => value !== undefined);
  return known.length > 0 ? sum(known) / known.length : undefined;
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
