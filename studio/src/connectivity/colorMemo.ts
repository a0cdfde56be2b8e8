import type { PloqSnapshot } from '#schema';
import type { Steps } from '#studio/platform/inPieces.ts';
import { analyzingConnectivity } from './analyze.ts';

export type Colors = Map<string, string>;

/** A cache by work. An analysis covers all chapters, so switching to another chapter needs no new analysis. */
const analyses = new WeakMap<PloqSnapshot, { version: number; colors: Colors }>();

export function knownColors(snapshot: PloqSnapshot | null, version: number): Colors | undefined {
  const known = snapshot && analyses.get(snapshot);
  return known?.version === version ? known.colors : undefined;
}

/**
 * Creates a function that computes the colours of a work. If no colour has changed, it returns the same map, so the
 * canvas isn't drawn again.
 */
export function createColorMemo() {
  let last: Colors | undefined;
  return function* colorsOf(snapshot: PloqSnapshot | null, version: number): Steps<Colors | undefined> {
    if (!snapshot) return undefined;
    const colors = knownColors(snapshot, version) ?? (yield* analyzingConnectivity(snapshot)).edgeColors;
    const isSame = last?.size === colors.size && [...colors].every(([edge, color]) => last?.get(edge) === color);
    if (!last || !isSame) last = colors;
    analyses.set(snapshot, { version, colors: last });
    return last;
  };
}
