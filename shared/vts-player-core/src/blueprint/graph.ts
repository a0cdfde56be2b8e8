/** What both layouts ask of a chapter's graph. Chains may be thousands of nodes long: no search nests calls. */
import { addTo, edgeKey, NONE } from '../starchart/links.ts';

export interface LayoutEdge {
  source: string;
  target: string;
}

/** Targets of every node, each once, in edge order. Links to oneself and to unknown nodes do not count. */
export function collectTargets(nodes: Iterable<string>, edges: readonly LayoutEdge[]): Map<string, readonly string[]> {
  const targets = new Map<string, readonly string[]>();
  for (const id of nodes) targets.set(id, NONE);
  for (const { source, target } of edges) {
    const known = targets.get(source);
    if (known && source !== target && targets.has(target) && !known.includes(target)) addTo(targets, source, target);
  }
  return targets;
}

/** Edges that run back against the story: into an entry, or into a node that the search is still below. */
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
  /** Whether the search is still below a node that it has visited. */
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
