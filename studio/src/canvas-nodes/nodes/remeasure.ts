import { useUpdateNodeInternals } from '@xyflow/react';
import { useLayoutEffect, useRef } from 'react';

/** Connections hang in the air until the canvas has measured where a card's handles went. New cards it measures unasked. */
export function useHandleRemeasure(nodeId: string, layoutKey: string): void {
  const updateNodeInternals = useUpdateNodeInternals();
  const measuredKey = useRef(layoutKey);
  useLayoutEffect(() => {
    if (measuredKey.current === layoutKey) return;
    measuredKey.current = layoutKey;
    updateNodeInternals(nodeId);
  }, [updateNodeInternals, nodeId, layoutKey]);
}
