/** What the add menu can do with a runtime extension on an interaction. */
import { type PloqExtensionView, type PloqRuntimeExtension, runtimeExtensionDisplayName } from '#schema';
import {
  createMountTarget,
  isViewTargetBound,
  type MountTarget,
} from '#studio/player-extensibility/mounts/planning.ts';
import { viewsForSlot } from '#studio/player-extensibility/mounts/slots.ts';
import type { ExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';

/**
 * The outcome for one extension on one node: 'mount' carries a target that is ready for use,
 * 'pick' carries the views still open to choice, and 'unavailable' says why nothing can be added.
 */
export type ExtensionMountAction =
  | { kind: 'mount'; target: MountTarget }
  | { kind: 'pick'; views: PloqExtensionView[] }
  | { kind: 'unavailable'; reason: 'no-eligible-view' | 'already-mounted' };

/**
 * With three interaction views, one of them bound to this node, two remain and the result is
 * 'pick'. With two bound, the last one is mounted directly. With all three bound, the result is
 * 'already-mounted'.
 */
function resolveExtensionMountAction(extension: PloqRuntimeExtension, nodeId: string): ExtensionMountAction {
  const eligible = viewsForSlot(extension.views, 'interaction');
  // Tested before the bound views are filtered out. Otherwise an extension without any interaction
  // view would also end with an empty list and be reported as 'already-mounted'.
  if (eligible.length === 0) return { kind: 'unavailable', reason: 'no-eligible-view' };
  const [view, ...others] = eligible.filter((candidate) => !isViewTargetBound(extension, candidate, nodeId));
  if (!view) return { kind: 'unavailable', reason: 'already-mounted' };
  if (others.length > 0) return { kind: 'pick', views: [view, ...others] };
  return { kind: 'mount', target: createMountTarget(extension, view, nodeId) };
}

export interface ExtensionMountMenuEntry {
  extensionId: string;
  name: string;
  action: ExtensionMountAction;
}

export function buildExtensionMountMenuEntries(
  extensions: readonly PloqRuntimeExtension[],
  nodeId: string,
): ExtensionMountMenuEntry[] {
  // Only an explicit false drops an extension; a missing flag counts as enabled. Extensions with
  // nothing to mount keep their entry, so the menu can give the reason.
  return extensions
    .filter(({ enabled }) => enabled !== false)
    .map((extension) => ({
      extensionId: extension.id,
      name: runtimeExtensionDisplayName(extension),
      action: resolveExtensionMountAction(extension, nodeId),
    }));
}

/** Mounts the only available view, or lets the author choose among several. */
export function pickExtensionMount(
  { extensionId, action }: ExtensionMountMenuEntry,
  mounts: Pick<ExtensionViewMounts, 'mountView'>,
  chooseView: (extensionId: string) => void,
): void {
  if (action.kind === 'mount') mounts.mountView(extensionId, action.target, 'interaction');
  else if (action.kind === 'pick') chooseView(extensionId);
}
