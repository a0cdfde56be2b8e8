/** How tool operations reach the module host that the skin preview has open. */
import type { ModuleAddress } from '#core';
import type { PloqSnapshot } from '#schema';

export interface PreviewHostBridge {
  /** Gives the revision of the work, also when the page has it already. */
  patchStory: (snapshot: PloqSnapshot) => string;
  mountModule: (address: ModuleAddress) => void;
  /** Describes what is drawn; null when the page does not answer in time. */
  capture: (timeoutMs?: number) => Promise<object | null>;
  /** What was last asked for, which says nothing of what is drawn. */
  getMountedAddress: () => ModuleAddress | null;
  /** The view that the page says it has drawn. */
  getMountedView: () => { extensionId: string; viewId: string; slot: string } | null;
  isReady: () => boolean;
}

let active: PreviewHostBridge | null = null;

export const getPreviewHostBridge = (): PreviewHostBridge | null => active;

/** Takes the place of any other. */
export function registerPreviewHostBridge(bridge: PreviewHostBridge): () => void {
  active = bridge;
  return () => {
    if (active === bridge) active = null;
  };
}
