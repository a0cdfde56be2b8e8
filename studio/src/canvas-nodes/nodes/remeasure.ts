import { useUpdateNodeInternals } from '@xyflow/react';
import { useLayoutEffect, useRef } from 'react';

/**
 * Makes the canvas measure a card's handles again when `layoutKey` has changed, since connections are drawn
 * to the measured places. New cards are measured anyway.
 */
export function useHandleRemeasure(nodeId: string, layoutKey: string): void {
  const updateNodeInternals = useUpdateNodeInternals();
  const measuredKey = useRef(layoutKey);
  useLayoutEffect(() => {
    if (measuredKey.current === layoutKey) return;
    measuredKey.current = layoutKey;
    updateNodeInternals(nodeId);
  }, [updateNodeInternals, nodeId, layoutKey]);
}
