import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

const pendingStartScene = createSignalStore<string | null>(null);

/** Makes the simulator's next load of the story begin at this node. */
export function requestSandboxStartScene(nodeId: string): void {
  pendingStartScene.set(nodeId);
}

/** Gives the requested start node and forgets it, so that it counts for one load only. */
export function consumeSandboxStartScene(): string | null {
  const nodeId = pendingStartScene.get();
  pendingStartScene.set(null);
  return nodeId;
}

const simulatorReloads = createSignalStore(0);

/** Restarts the simulator with a fresh player page. */
export function triggerSimulatorReload(): void {
  simulatorReloads.set((count) => count + 1);
}

export function useSimulatorReloadSignal(): number {
  return useSignalStore(simulatorReloads);
}
