/*
 * Works out the order in which branches leave their nodes. All handles of scenes and interactions
 * are first numbered in one shared map; each connection then looks up its handle there, so
 * registration must be finished before connections are read.
 */
import type { PloqChapter } from '#schema';
import { edgeKey } from '../starchart/links.ts';

/** Sorts branches whose handle is unknown after all others. */
const UNKNOWN_HANDLE_ORDER = Number.MAX_SAFE_INTEGER;

/** Maps each link's `edgeKey` to its place in the author's order: scene handles by time, exits as listed. */
export function collectChildOrder(
  chapter: Pick<PloqChapter, 'scenes' | 'interactions' | 'connections'>,
): Record<string, number> {
  const handleOrder = new Map<string, number>();
  const register = (handles: readonly { id: string }[]) => {
    // An id that turns up again keeps its first number.
    for (const [index, { id }] of handles.entries()) if (!handleOrder.has(id)) handleOrder.set(id, index);
  };
  for (const { handles } of chapter.scenes) {
    register(handles.toSorted((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0)));
  }
  // Options count only where the stage lists no outputs.
  for (const { stage, options } of chapter.interactions) register(stage?.outputs?.length ? stage.outputs : options);

  const orderOf = (handle: string | undefined) => {
    if (!handle) return UNKNOWN_HANDLE_ORDER;
    // 'option-out-x' is tried as it stands, then as 'out-x', then as 'x'.
    const names = [handle, handle.replace(/^option-/, ''), handle.replace(/^option-(?:out-|opt-)/, '')];
    return names.map((name) => handleOrder.get(name)).find((order) => order !== undefined) ?? UNKNOWN_HANDLE_ORDER;
  };
  const order = new Map<string, number>();
  for (const { source, target, sourceHandle } of chapter.connections) {
    const key = edgeKey(source, target);
    // Parallel links share one key and keep the earliest place: 1 and 0 give 0.
    order.set(key, Math.min(order.get(key) ?? Infinity, orderOf(sourceHandle)));
  }
  return Object.fromEntries(order);
}
