/** The links of a story graph by source node. No search is recursive, or long stories would overflow the stack. */

export function edgeKey(source: string, target: string): string {
  return `${source}>${target}`;
}

/** An empty list that nodes without links share. */
export const NONE: readonly string[] = [];

/** Adds an id to a list. An empty list may be shared, so a new one replaces it. */
export function addTo(lists: Map<string, readonly string[]>, key: string, id: string): void {
  const list = lists.get(key) as string[] | undefined;
  if (list?.length) list.push(id);
  else lists.set(key, [id]);
}

/** Keeps the links that pass the test, by node. A list that stays whole is not copied. */
export function selectLinks(
  nodes: readonly string[],
  targetsOf: (id: string) => readonly string[],
  isSelected: (source: string, target: string) => boolean,
): Map<string, readonly string[]> {
  const links = new Map<string, readonly string[]>();
  for (const id of nodes) {
    const targets = targetsOf(id);
    const passes = (target: string) => isSelected(id, target);
    links.set(id, targets.every(passes) ? targets : targets.filter(passes));
  }
  return links;
}

export function withoutLinks(
  nodes: readonly string[],
  targetsOf: (id: string) => readonly string[],
  cut: ReadonlySet<string>,
): Map<string, readonly string[]> {
  return selectLinks(nodes, targetsOf, (source, target) => cut.size === 0 || !cut.has(edgeKey(source, target)));
}

/** The predecessors of each node, in node order. */
export function collectFeeders(
  nodes: readonly string[],
  links: ReadonlyMap<string, readonly string[]>,
): Map<string, readonly string[]> {
  const feeders = new Map<string, readonly string[]>();
  for (const id of nodes) feeders.set(id, NONE);
  for (const id of nodes) {
    for (const target of links.get(id) ?? NONE) {
      const known = feeders.get(target);
      if (known && known.at(-1) !== id) addTo(feeders, target, id);
    }
  }
  return feeders;
}

/** Length of the longest chain of successors from every node; a loop ends where it meets itself. */
export function longestPathFrom(
  nodes: readonly string[],
  successorsOf: (id: string) => readonly string[],
): Map<string, number> {
  // A node counts 0 while its own length is being found.
  const lengths = new Map<string, number>();
  const open = (id: string) => {
    lengths.set(id, 0);
    return { id, successors: successorsOf(id), next: 0, length: 0 };
  };
  for (const root of nodes) {
    if (lengths.has(root)) continue;
    const path = [open(root)];
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const successor = top.successors[top.next];
      if (successor === undefined) {
        lengths.set(top.id, top.length);
        path.pop();
        continue;
      }
      const length = lengths.get(successor);
      if (length === undefined) {
        path.push(open(successor));
      } else {
        top.length = Math.max(top.length, length + 1);
        top.next++;
      }
    }
  }
  return lengths;
}
