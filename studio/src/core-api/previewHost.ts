/** Gives tool operations access to the module host in the open skin preview. */
import type { ModuleAddress } from '#core';
import type { PloqSnapshot } from '#schema';

export interface PreviewHostBridge {
  /** Brings the page up to date with the work, and gives the work's revision. */
  patchStory: (snapshot: PloqSnapshot) => string;
  mountModule: (address: ModuleAddress) => void;
  /** Describes what is drawn; null when nothing is mounted or the page does not answer in time. */
  capture: (timeoutMs?: number) => Promise<object | null>;
  /** The module that was asked for last, which may not be drawn yet. */
  getMountedAddress: () => ModuleAddress | null;
  /** The view that the page says it has drawn. */
  getMountedView: () => { extensionId: string; viewId: string; slot: string } | null;
  isReady: () => boolean;
}

let active: PreviewHostBridge | null = null;

export const getPreviewHostBridge = (): PreviewHostBridge | null => active;

/** Registers the host of the preview that has just opened, in place of the last one. */
export function registerPreviewHostBridge(bridge: PreviewHostBridge): () => void {
  active = bridge;
  return () => {
    if (active === bridge) active = null;
  };
}
