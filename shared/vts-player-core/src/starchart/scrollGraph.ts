/**
 * Turns a story graph, even with loops, into a layered tree of depths, parents and ordered children. No search is
 * recursive, or long stories would overflow the stack.
 */
import { addTo, collectFeeders, edgeKey, longestPathFrom, NONE, selectLinks, withoutLinks } from './links.ts';

export interface ScrollGraphInput {
  sceneIds: ReadonlySet<string>;
  forwardOf: (id: string) => readonly string[];
  /** Where the story should start, if that node is shown. */
  rootId: string | undefined;
  inView: (id: string) => boolean;
  /** Returns the node that stands for a folded one. Folded nodes are not part of the model. */
  rep: (id: string) => string;
  /** The caller's order, smaller first. */
  orderIndexOf: (id: string) => number;
  directFeedersOf: (id: string) => Iterable<string>;
  /** Links to cut in any case, by `edgeKey`. */
  rewindPairsOf?: () => Iterable<string>;
  /** Keeps the caller's order instead of putting the main line first. */
  preserveAuthorOrder: boolean;
}

export interface ScrollGraphModel {
  /** In the caller's order. */
  nodes: string[];
  start: string | undefined;
  /** Length of the longest chain that leads to the node, counted from the start. */
  depthOf: Map<string, number>;
  /** Length of the longest chain of children below the node. */
  heightOf: Map<string, number>;
  parentOf: Map<string, string>;
  childrenOf: Map<string, string[]>;
  /** Children that several branches lead into. */
  mergeChildrenByParent: Map<string, string[]>;
  feedersOf: Map<string, readonly string[]>;
  isMerge: (id: string) => boolean;
  /** Targets of the links that were not cut. */
  forwardOf: (id: string) => readonly string[];
}

export function buildScrollGraphModel(input: ScrollGraphInput): ScrollGraphModel {
  const { sceneIds, inView, rep, orderIndexOf } = input;
  const nodes = [...sceneIds]
    .filter((id) => inView(id) && rep(id) === id)
    .toSorted((a, b) => orderIndexOf(a) - orderIndexOf(b));
  const start = nodes.includes(input.rootId ?? '') ? input.rootId : nodes[0];
  const isMerge = (id: string) => hasDistinctMembers(input.directFeedersOf(id));

  const cut = new Set(input.rewindPairsOf?.());
  const known = new Set(nodes);
  const shownLinks = selectLinks(nodes, input.forwardOf, (_, target) => known.has(target));
  for (const key of loopClosingLinks(nodes, start, shownLinks)) cut.add(key);
  const links = withoutLinks(nodes, input.forwardOf, cut);
  const feedersOf = collectFeeders(nodes, links);
  const depthOf = longestPathFrom(nodes, (id) => feedersOf.get(id) ?? NONE);
  const startDepth = depthOf.get(start ?? '') ?? 0;
  if (startDepth !== 0) for (const [id, depth] of depthOf) depthOf.set(id, depth - startDepth);

  const tree = chooseTree(nodes, links, feedersOf, depthOf, isMerge);
  if (!input.preserveAuthorOrder) {
    for (const children of tree.childrenOf.values()) putMainLineFirst(children, tree.heightOf);
  }
  return { nodes, start, depthOf, ...tree, feedersOf, isMerge, forwardOf: (id) => links.get(id) ?? [] };
}

/** Finds the links that close a loop: within a loop, each link back to the start or to an earlier node. */
function loopClosingLinks(
  nodes: readonly string[],
  start: string | undefined,
  links: ReadonlyMap<string, readonly string[]>,
): string[] {
  const rank = new Map(nodes.map((id, index) => [id, id === start ? -1 : index]));
  const leadsBack = (id: string, target: string) => rank.get(target)! <= rank.get(id)!;
  // Most stories only lead on, and then there is no loop to look for.
  if (!nodes.some((id) => links.get(id)!.some((target) => leadsBack(id, target)))) return [];
  const component = stronglyConnectedComponents(nodes, links);
  return nodes.flatMap((id) =>
    links
      .get(id)!
      .filter((target) => component.get(id) === component.get(target) && leadsBack(id, target))
      .map((target) => edgeKey(id, target)),
  );
}

/** Kosaraju's method: finish order of one search, then a search against the links in reverse of that order. */
function stronglyConnectedComponents(
  nodes: readonly string[],
  links: ReadonlyMap<string, readonly string[]>,
): Map<string, number> {
  const finished: string[] = [];
  const seen = new Set<string>();
  for (const root of nodes) {
    if (seen.has(root)) continue;
    seen.add(root);
    const path = [{ id: root, next: 0 }];
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const target = links.get(top.id)?.[top.next++];
      if (target === undefined) {
        finished.push(top.id);
        path.pop();
      } else if (!seen.has(target)) {
        seen.add(target);
        path.push({ id: target, next: 0 });
      }
    }
  }

  const backward = collectFeeders(nodes, links);
  const component = new Map<string, number>();
  for (const [number, root] of finished.toReversed().entries()) {
    const open = component.has(root) ? [] : [root];
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      if (component.has(id)) continue;
      component.set(id, number);
      open.push(...(backward.get(id) ?? []));
    }
  }
  return component;
}

function hasDistinctMembers(ids: Iterable<string>): boolean {
  let first: string | undefined;
  for (const id of ids) {
    first ??= id;
    if (id !== first) return true;
  }
  return false;
}

type Tree = Pick<ScrollGraphModel, 'heightOf' | 'parentOf' | 'childrenOf' | 'mergeChildrenByParent'>;

/** Chooses a parent for each node. Parents depend on heights and heights on parents, so a few rounds adapt both. */
function chooseTree(
  nodes: readonly string[],
  links: ReadonlyMap<string, readonly string[]>,
  feedersOf: ReadonlyMap<string, readonly string[]>,
  depthOf: ReadonlyMap<string, number>,
  isMerge: (id: string) => boolean,
): Tree {
  // Starts with the last node: most links lead to later nodes, whose lengths are then known already.
  const lastFirst = nodes.toReversed();
  let heightOf = longestPathFrom(lastFirst, (id) => links.get(id)!.filter((target) => feedersOf.has(target)));
  let parentOf = pickParents(nodes, feedersOf, depthOf, heightOf);
  let children = new Map<string, string[]>();
  for (let pass = 0; pass < 4; pass++) {
    children = groupByParent(nodes, parentOf);
    const heights = longestPathFrom(lastFirst, (id) => children.get(id) ?? NONE);
    const parents = pickParents(nodes, feedersOf, depthOf, heights);
    const isStable = nodes.every((id) => heights.get(id) === heightOf.get(id) && parents.get(id) === parentOf.get(id));
    heightOf = heights;
    parentOf = parents;
    if (isStable) break;
  }

  const childrenOf = new Map<string, string[]>();
  const mergeChildrenByParent = new Map<string, string[]>();
  for (const [parent, ids] of children) {
    const merges = ids.filter(isMerge);
    if (merges.length > 0) mergeChildrenByParent.set(parent, merges);
    if (merges.length < ids.length) childrenOf.set(parent, merges.length > 0 ? ids.filter((id) => !isMerge(id)) : ids);
  }
  return { heightOf, parentOf, childrenOf, mergeChildrenByParent };
}

/** Picks each node's deepest predecessor as its parent; at equal depth, the one with the longest chain below. */
function pickParents(
  nodes: readonly string[],
  feedersOf: ReadonlyMap<string, readonly string[]>,
  depthOf: ReadonlyMap<string, number>,
  heightOf: ReadonlyMap<string, number>,
): Map<string, string> {
  const isBetter = (feeder: string, chosen: string) => {
    const deeper = depthOf.get(feeder)! - depthOf.get(chosen)!;
    return deeper > 0 || (deeper === 0 && heightOf.get(feeder)! > heightOf.get(chosen)!);
  };
  const parents = new Map<string, string>();
  for (const id of nodes) {
    // Among equal feeders, the first in the caller's order stays.
    let parent: string | undefined;
    for (const feeder of feedersOf.get(id) ?? []) {
      if (parent === undefined || isBetter(feeder, parent)) parent = feeder;
    }
    if (parent !== undefined) parents.set(id, parent);
  }
  return parents;
}

function groupByParent(nodes: readonly string[], parentOf: ReadonlyMap<string, string>): Map<string, string[]> {
  const groups = new Map<string, string[]>();
  for (const id of nodes) {
    const parent = parentOf.get(id);
    if (parent !== undefined) addTo(groups, parent, id);
  }
  return groups;
}

function putMainLineFirst(children: string[], heightOf: ReadonlyMap<string, number>): void {
  const mainLine = children.reduce((best, id) => (heightOf.get(id)! > heightOf.get(best)! ? id : best), children[0]!);
  children.splice(children.indexOf(mainLine), 1);
  children.unshift(mainLine);
}
