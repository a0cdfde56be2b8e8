/** What the studio asks of the player page that shows one module at a time. The page answers with preview events. */
import type { ModuleAddress } from './previewEvents.ts';
import type { SentWork } from './workChanges.ts';

export const PREVIEW_BRIDGE_VERSION = 1;

/** The message, sent without an envelope, by which the shown module asks to quit the work. */
export const PREVIEW_EXIT_NOTICE = 'vts:preview-exit-notice';

/** Overrides parts of the viewer's progress in a module's preview. */
export interface ModuleProgress {
  visitedNodeIds?: string[];
  exploredEdgeIds?: string[];
  liveEdgeIds?: string[];
  activeNodeIds?: string[];
  currentNodeId?: string | null;
  chapterIndex?: number;
}

export type ModuleHostCommand =
  | ({ type: 'PATCH_STORY'; revision?: string } & SentWork)
  | { type: 'MOUNT_MODULE'; address: ModuleAddress; projectRoot?: string }
  | { type: 'UPDATE_MODULE_PROPS'; address: ModuleAddress; patch: Record<string, unknown> }
  | { type: 'CAPTURE_REQUEST'; requestId: string; address: ModuleAddress }
  | { type: 'DISPATCH_ESCAPE' | 'UNMOUNT' };

/** Reads "ext:EXTENSION" or "ext:EXTENSION:VIEW", with the ids of both. A view's id may contain colons. */
export function parseExtensionModuleToken(module: string): { extensionId: string; viewId: string | null } | null {
  const [, extensionId, viewId] = /^ext:([^:]+)(?::(.*))?$/s.exec(module) ?? [];
  return extensionId ? { extensionId, viewId: viewId || null } : null;
}
