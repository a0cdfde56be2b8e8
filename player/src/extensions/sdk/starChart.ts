/** Gives star charts the story's model, routes and layout, with the viewer's progress. */
import type {
  ChartChapter,
  ChartJoint,
  ChartLayoutOptions,
  ChartModel,
  ChartRoute,
  PlayerExtensionContext,
  StarChartLayout,
  StoryDataSource,
  StoryDataSourceEdge,
} from 'vts-runtime-sdk';
import { groupBy, optionHandleId } from '#core';
import type { PloqButtonConfig } from '#schema';
import { drawChart } from '../../story/chart.ts';

type EdgeSets = Pick<ChartChapter, 'walkedIds' | 'liveIds'>;
/**
 * Only the edges matter for the checks, so a caller may pass any object that lists them.
 */
type Route = Pick<ChartRoute, 'edgeIds'>;

/**
 * A source is treated as unchanging: its model is built once, so new progress has to come with a
 * new source object.
 */
const models = new WeakMap<StoryDataSource, ChartModel>();
/** The walked and live edges of all chapters together: a route may lead from one chapter into another. */
const edgeSets = new WeakMap<ChartModel, EdgeSets>();
/** Caches the layouts of each story's latest revision, by the story's list of nodes. */
const layouts = new WeakMap<object, { revision: string; byOptions: Map<string, StarChartLayout> }>();

export function chartFunctions(starMap: () => PloqButtonConfig): Omit<PlayerExtensionContext['starchart'], 'rewindTo'> {
  // A route counts only if every one of its edges does. One without edges never counts, although
  // `every` alone would be true for it.
  const hasAll = (kind: keyof EdgeSets) => (chart: ChartModel, route: Route) => {
    const ids = edgeSetsOf(chart)[kind];
    return route.edgeIds.length > 0 && route.edgeIds.every((id) => ids.has(id));
  };
  return {
    model,
    routes,
    joints,
    walked: hasAll('walkedIds'),
    live: hasAll('liveIds'),
    liveNodes,
    // Reads the star map's settings at each call, so they needn't be known when these functions
    // are made.
    layout: (source, chapterIndex, options = {}) => layout(source, chapterIndex, options, starMap()),
  };
}

function edgeSetsOf(chart: ChartModel): EdgeSets {
  const union = (kind: keyof EdgeSets) => new Set(chart.chapters.flatMap((chapter) => [...chapter[kind]]));
  // Collecting the edges of all chapters is done once for each model, since every route that is
  // checked asks for them.
  if (!edgeSets.has(chart)) edgeSets.set(chart, { walkedIds: union('walkedIds'), liveIds: union('liveIds') });
  return edgeSets.get(chart)!;
}

/**
 * Gives the same model for the same source, which the cache of edge sets depends on, as its key is
 * the model.
 */
function model(source: StoryDataSource): ChartModel {
  if (!models.has(source)) models.set(source, buildModel(source));
  return models.get(source)!;
}

/**
 * Sorts the story's nodes, edges and endings by chapter first, then gives each chapter its own
 * share of the progress. A chapter without any of them gets empty lists.
 */
function buildModel(source: StoryDataSource): ChartModel {
  const { progress, entitlement, sceneExits } = source;
  const byChapter = <T extends { chapterIndex: number }>(all: readonly T[]) => {
    const groups = groupBy(all, ({ chapterIndex }) => String(chapterIndex));
    return (index: number) => groups.get(String(index)) ?? [];
  };
  // Keeps the ids that a chapter really has, in the chapter's order. Progress for nodes or edges
  // that are no longer in the story falls away here.
  const among = (ids: readonly string[]) => {
    const all = new Set(ids);
    return (own: readonly { id: string }[]) => new Set(own.map(({ id }) => id).filter((id) => all.has(id)));
  };
  const [nodesOf, edgesOf, endingsOf] = [byChapter(source.nodes), byChapter(source.edges), byChapter(source.endings)];
  const visited = among(progress.visitedNodeIds);
  const active = among(progress.activeNodeIds);
  const walked = among(progress.exploredEdgeIds);
  // Without a known live line, everything explored counts as live, and `liveKnown` tells a chart
  // which of the two it has. An empty list is a known line and stays empty.
  const live = among(progress.liveEdgeIds ?? progress.exploredEdgeIds);

  const chapters = source.chapters.map(({ index, label, title }): ChartChapter => {
    const [nodes, edges] = [nodesOf(index), edgesOf(index)];
    // Kept in the order of the nodes, because the first scene serves as the entry when no node is
    // marked as one.
    const scenes = nodes.filter(({ type }) => type === 'scene').map(({ id }) => id);
    const visitedIds = visited(nodes);
    return {
      index,
      label,
      title,
      nodes: new Map(nodes.map((node) => [node.id, { kind: node.type, label: node.label }])),
      scenes,
      out: groupBy(edges, (edge) => edge.source),
      edges,
      entry: nodes.find(({ isEntry }) => isEntry)?.id ?? scenes[0] ?? null,
      total: nodes.length,
      visitedIds,
      activeIds: active(nodes),
      walkedIds: walked(edges),
      liveIds: live(edges),
      liveKnown: progress.liveEdgeIds !== undefined,
      currentId: nodes.find(({ id }) => id === progress.currentNodeId)?.id ?? null,
      exits: new Map(scenes.map((id) => [id, sceneExits[id]?.handles ?? []])),
      percent: progress.completion[index]?.percent ?? 0,
      endings: endingsOf(index).map(({ nodeId, variant }) => ({ nodeId, variant, got: visitedIds.has(nodeId) })),
      accessible: progress.chapterAccessible[index] ?? false,
      paid: entitlement.paidChapterIndexes.includes(index),
    };
  });
  // Lets the helpers below find a node's chapter from its id alone, which they need when a route
  // crosses into another chapter.
  const homes = new Map(chapters.flatMap((chapter) => [...chapter.nodes.keys()].map((id) => [id, chapter] as const)));
  return { title: source.meta.title, chapters, chapterOf: (nodeId) => homes.get(nodeId) };
}

/**
 * An unknown id gives undefined here and an empty list in the next two, so a search simply ends at
 * a node that is missing.
 */
const kindOf = (chart: ChartModel, id: string) => chart.chapterOf(id)?.nodes.get(id)?.kind;
const edgesFrom = (chart: ChartModel, id: string) => chart.chapterOf(id)?.out.get(id) ?? [];
const chainOf = (chart: ChartModel, sceneId: string) => chart.chapterOf(sceneId)?.exits.get(sceneId) ?? [];

/**
 * Draws one joint for each interaction on a scene's line: several handles to the same one share a
 * joint, which hangs where the first of them does. Handles that lead straight to scenes make none.
 */
function joints(chart: ChartModel, sceneId: string): ChartJoint[] {
  const circles = chainOf(chart, sceneId).filter(({ targetId }) => kindOf(chart, targetId) === 'interaction');
  return [...groupBy(circles, ({ targetId }) => targetId)].map(([targetId, handles]) => ({
    targetId,
    edgeIds: handles.map(({ edgeId }) => edgeId),
    attachTo: handles[0]!.attachToNodeId,
  }));
}

/**
 * Finds the routes from a scene to other scenes. A later handle's route includes the interactions that the viewer
 * passes before it.
 */
function routes(chart: ChartModel, sceneId: string): ChartRoute[] {
  const found: ChartRoute[] = [];
  // Grows with the chain. After `at2` to `door` in a scene with a later handle `at6`, it holds
  // `door` and the edge `at2`, so the routes of `at6` begin with both.
  let passed: Pick<ChartRoute, 'via' | 'edgeIds'> = { via: [], edgeIds: [] };
  // Goes through the handles in the chain's order, as each one's routes depend on those before it.
  // Edges that share a handle are searched together.
  for (const [, handles] of groupBy(chainOf(chart, sceneId), ({ handleId }) => handleId)) {
    const own = edgesFrom(chart, sceneId).filter(({ id }) => handles.some(({ edgeId }) => edgeId === id));
    found.push(...waysToScenes(chart, own, passed).filter(({ to }) => to !== sceneId));
    const { targetId, edgeId } = handles[0]!;
    // A handle that leads straight to a scene adds nothing to what later handles pass.
    if (kindOf(chart, targetId) !== 'interaction') continue;
    passed = { via: [...passed.via, targetId], edgeIds: [...passed.edgeIds, edgeId] };
  }
  return found;
}

/**
 * Finds one route to each scene: the shortest on the viewer's present path, else the shortest that was ever walked,
 * else the shortest.
 */
function waysToScenes(chart: ChartModel, first: StoryDataSourceEdge[], passed: Pick<ChartRoute, 'via' | 'edgeIds'>) {
  const { walkedIds, liveIds } = edgeSetsOf(chart);
  // Setting a scene again replaces its route but keeps its place, so the order of the routes comes
  // from the first, unrestricted search and doesn't shift with progress.
  const ways = new Map<string, ChartRoute>();
  // Later searches replace earlier routes, so the viewer's present path wins.
  for (const allowed of [undefined, walkedIds, liveIds]) {
    const seen = new Set<string>();
    // Serves as the queue of a breadth-first search: the loop also reaches what is pushed during
    // it. Fewer edges come first, so the first way to a target is a shortest one.
    const next = first.map((edge) => ({ edge, way: { ...passed, text: '' } }));
    for (const { edge, way } of next) {
      // The first search has no `allowed` and takes every edge. An edge that is refused doesn't
      // mark its target as seen, so another edge may still reach it; the mark itself keeps circles
      // from running forever.
      if (seen.has(edge.target) || allowed?.has(edge.id) === false) continue;
      seen.add(edge.target);
      // The text is that of the last labelled edge on the way; an edge without a label keeps the
      // one before.
      const further = { via: way.via, edgeIds: [...way.edgeIds, edge.id], text: edge.label ?? way.text };
      // A way ends at the first scene it meets, and only other nodes are passed through and listed
      // in `via`.
      if (kindOf(chart, edge.target) === 'scene') ways.set(edge.target, { ...further, to: edge.target });
      else {
        const through = { ...further, via: [...way.via, edge.target] };
        next.push(...edgesFrom(chart, edge.target).map((onward) => ({ edge: onward, way: through })));
      }
    }
  }
  return [...ways.values()];
}

/**
 * Takes both ends of each live edge. The current node is added separately, since it may have no
 * live edge yet. An unknown chapter gives an empty set.
 */
function liveNodes(chart: ChartModel, chapterIndex: number): Set<string> {
  const chapter = chart.chapters.find(({ index }) => index === chapterIndex);
  const live = chapter?.edges.filter(({ id }) => chapter.liveIds.has(id)) ?? [];
  const ends = live.flatMap(({ source, target }) => [source, target]);
  return new Set(chapter?.currentId ? [...ends, chapter.currentId] : ends);
}

function layout(
  source: StoryDataSource,
  chapterIndex: number,
  options: ChartLayoutOptions,
  starMap: PloqButtonConfig,
): StarChartLayout {
  const { revision, nodes } = source;
  // Sources that differ only in progress share the list of nodes, so they meet in one entry. A new
  // revision drops all layouts of the old one, whatever their options.
  if (layouts.get(nodes)?.revision !== revision) layouts.set(nodes, { revision, byOptions: new Map() });
  const { byOptions } = layouts.get(nodes)!;
  const { orientation, nodeWidth, nodeHeight, dotWidth, dotHeight, presentation } = options;
  // Every option that `arrange` reads must be part of this key, or two different looks would share
  // one layout.
  const key = JSON.stringify([chapterIndex, orientation, nodeWidth, nodeHeight, dotWidth, dotHeight, presentation]);
  if (!byOptions.has(key)) byOptions.set(key, arrange(source, chapterIndex, options, starMap));
  return byOptions.get(key)!;
}

function arrange(
  source: StoryDataSource,
  chapterIndex: number,
  options: ChartLayoutOptions,
  starMap: PloqButtonConfig,
): StarChartLayout {
  // A size given as an option wins over the star map's own, and presentation settings are merged
  // one by one, so a caller can change a single one.
  const look = {
    ...starMap,
    nodeWidth: options.nodeWidth ?? starMap.nodeWidth,
    nodeHeight: options.nodeHeight ?? starMap.nodeHeight,
    dotWidth: options.dotWidth ?? starMap.dotWidth,
    dotHeight: options.dotHeight ?? starMap.dotHeight,
    presentation: { ...starMap.presentation, ...options.presentation },
  };
  // The full size returned below includes the offset at which the drawing begins, so it reaches
  // from zero to the right and bottom edges.
  const { nodes, edges, bounds } = drawChart(source, chapterIndex, look, options.orientation).place();
  const originals = new Map(source.nodes.map((node) => [node.id, node]));
  const endings = new Set(source.endings.map(({ nodeId }) => nodeId));
  return {
    nodes: nodes.map(({ id, type, label, x, y, width, height }) => {
      // Relies on the drawing containing only nodes of this source.
      const original = originals.get(id)!;
      return {
        id,
        type,
        label,
        x,
        y,
        width,
        height,
        isEntry: Boolean(original.isEntry),
        isEnding: endings.has(id),
        original,
      };
    }),
    edges: edges.map(({ edge, points, isReturn }) => {
      const { id, source: from, target, sourceHandle, sourceHandleKind, label } = edge as StoryDataSourceEdge;
      const prefix = optionHandleId('');
      // `option-back` becomes `back`. Other handles keep their full name here, and `optionId` is
      // left out for them unless the edge is of the kind `option`.
      const optionId = sourceHandle.startsWith(prefix) ? sourceHandle.slice(prefix.length) : sourceHandle;
      return {
        id,
        source: from,
        target,
        sourceHandle,
        ...(sourceHandleKind === 'option' && { optionId }),
        ...(label && { label }),
        lineStyle: isReturn ? 'dashed' : 'solid',
        waypoints: points,
      };
    }),
    width: bounds.x + bounds.width,
    height: bounds.y + bounds.height,
    regions: look.presentation.regions,
    lanes: look.presentation.lanes,
  };
}
