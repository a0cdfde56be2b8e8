import { useUpdateNodeInternals } from '@xyflow/react';
import { useEffectEvent, useLayoutEffect } from 'react';

/** Connections hang in the air until the canvas has measured where a card's handles went. */
export function useHandleRemeasure(nodeId: string, layoutKey: string): void {
  const updateNodeInternals = useUpdateNodeInternals();
  const remeasure = useEffectEvent(() => updateNodeInternals(nodeId));
  useLayoutEffect(() => remeasure(), [nodeId, layoutKey]);
}
