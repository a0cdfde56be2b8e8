/** Searches in a chapter's graph. Chains may be thousands of nodes long, so no search is recursive. */
import { addTo, edgeKey, NONE } from '../starchart/links.ts';

export interface LayoutEdge {
  source: string;
  target: string;
}

/** Lists each node's targets, each once, in edge order. A node's links to itself or to unknown nodes don't count. */
export function collectTargets(nodes: Iterable<string>, edges: readonly LayoutEdge[]): Map<string, readonly string[]> {
  const targets = new Map<string, readonly string[]>();
  for (const id of nodes) targets.set(id, NONE);
  for (const { source, target } of edges) {
    const known = targets.get(source);
    if (known && source !== target && targets.has(target) && !known.includes(target)) addTo(targets, source, target);
  }
  return targets;
}

/** Finds the edges that lead back in the story, to an entry or to an earlier node. */
export function collectRewindEdgeKeys(
  nodeIds: readonly string[],
  edges: readonly LayoutEdge[],
  entryIds: readonly string[] = [],
): Set<string> {
  const targets = collectTargets(nodeIds, edges);
  const entries = entryIds.filter((id) => targets.has(id));
  return findRewinds([...entries, ...nodeIds], targets, new Set(entries));
}

export function findRewinds(
  searchOrder: readonly string[],
  targetsOf: ReadonlyMap<string, readonly string[]>,
  entries: ReadonlySet<string>,
): Set<string> {
  const rewinds = new Set<string>();
  /** By visited node: true while the node is on the current search path. */
  const isOpen = new Map<string, boolean>();
  for (const root of searchOrder) {
    if (isOpen.has(root)) continue;
    const path = [{ id: root, next: 0 }];
    isOpen.set(root, true);
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const target = targetsOf.get(top.id)?.[top.next++];
      if (target === undefined) {
        isOpen.set(top.id, false);
        path.pop();
      } else if (entries.has(target) || isOpen.get(target)) {
        rewinds.add(edgeKey(top.id, target));
      } else if (!isOpen.has(target)) {
        isOpen.set(target, true);
        path.push({ id: target, next: 0 });
      }
    }
  }
  return rewinds;
}
