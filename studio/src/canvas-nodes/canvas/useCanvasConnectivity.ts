import { useCallback, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { useDeferredSnapshot } from '#studio/state/document/useDeferredSnapshot.ts';
import { useInPieces } from '#studio/platform/inPieces.ts';
import { type Colors, createColorMemo, knownColors } from '#studio/connectivity/colorMemo.ts';

export interface CanvasConnectivity {
  /** The work that is analysed, which may lag behind the latest one. */
  connectivitySource: PloqSnapshot | null;
  /** The colours of the connections; undefined until the work has been analysed. */
  connectivityColors: Colors | undefined;
}

/** Computes the colours of the connections, again whenever the work or its media change. */
export function useCanvasConnectivity(
  connectivitySnapshot: PloqSnapshot | null,
  assetResolverVersion: number,
): CanvasConnectivity {
  const connectivitySource = useDeferredSnapshot(connectivitySnapshot);
  const [colorsOf] = useState(createColorMemo);
  const analyze = useCallback(
    () => colorsOf(connectivitySource, assetResolverVersion),
    [colorsOf, connectivitySource, assetResolverVersion],
  );
  const connectivityColors = useInPieces(analyze, knownColors(connectivitySource, assetResolverVersion));
  return { connectivitySource, connectivityColors };
}
