/** What is selected on the story canvas, for the canvas and all that works beside it. */

/** The selected node as the canvas and the inspectors hold it. */
export interface SelectedNode {
  id: string;
  kind: 'scene' | 'interaction';
  position: { x: number; y: number };
  /** The node's fields, with what its inspector shows beside them. */
  data: Record<string, unknown>;
}

interface CanvasSelection {
  node: SelectedNode | null;
  ids: readonly string[];
}

let selection: CanvasSelection = { node: null, ids: [] };
let isNotifying = false;
const listeners = new Set<() => void>();

/** Absent fields stay. Listeners hear of all changes of one task at once, after it. */
export function setCanvasSelection(changes: Partial<CanvasSelection>): void {
  const next = { ...selection, ...changes };
  if (next.node === selection.node && isSameSelection(next.ids, selection.ids)) return;
  selection = next;
  if (isNotifying) return;
  isNotifying = true;
  queueMicrotask(() => {
    isNotifying = false;
    [...listeners].forEach((listener) => listener());
  });
}

export function subscribeCanvasSelection(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** The multi-selection, or else the one selected node. */
export function getEffectiveCanvasSelectedIds(): readonly string[] {
  const { ids, node } = selection;
  return ids.length > 0 || !node ? ids : [node.id];
}

export function isSameSelection(a: readonly string[], b: readonly string[]): boolean {
  return a === b || (a.length === b.length && a.every((id, index) => id === b[index]));
}
