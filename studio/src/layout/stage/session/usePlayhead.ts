import { useSyncExternalStore } from 'react';
import type { StageTransportController, StageTransportState } from './transport.ts';

const subscribeNone = () => () => {};

/** Draws again with every step of the playhead, so it belongs in the smallest view that shows time. */
export function usePlayheadTime(
  source: Pick<StageTransportController, 'subscribeTime' | 'getTime'> | null | undefined,
  fallback = 0,
): number {
  return useSyncExternalStore(source?.subscribeTime ?? subscribeNone, () => source?.getTime() ?? fallback);
}

export function useTransportState(transport: StageTransportController): StageTransportState['state'] {
  return useSyncExternalStore(transport.subscribeState, () => transport.getState().state);
}
