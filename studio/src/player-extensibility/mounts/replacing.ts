/** Mounts views in place of old ones, in one edit. The `replace…` functions return the removed mounts. */
import type { PloqExtensionSlot } from '#schema';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { ExtensionViewMount } from './nodeMounts.ts';
import { findSlotOccupiers, type SlotReference } from './occupancy.ts';
import { type MountTarget, planExtensionViewMount } from './planning.ts';
import { type EditContext, inOneEdit, mountingMeta } from './commit.ts';
import { mountInteractionLayer, removeBinding, upsertBinding } from './runtimeExtensionService.ts';

/**
 * Passes the running edit on, so that the removals belong to the same edit as the mount that
 * follows.
 */
const removeAll = (mounted: readonly SlotReference[], edit: EditContext) =>
  mounted.forEach(({ extensionId, bindingId }) => removeBinding(extensionId, bindingId, edit));

export function replaceWithView(
  extensionId: string,
  target: MountTarget,
  slot: PloqExtensionSlot,
  context: EditContext,
): SlotReference[] {
  // The plan comes first, so a refused target throws before any mount is removed.
  return inOneEdit(context, mountingMeta(extensionId), (edit) => {
    const extension = edit.getSnapshot().runtimeExtensions?.find(({ id }) => id === extensionId);
    if (!extension) {
      const message = `未找到已保存的运行扩展 ${extensionId}；请先 compile`;
      throw new StudioApiError('RUNTIME_EXTENSION_NOT_FOUND', message);
    }
    const { binding } = planExtensionViewMount(extension, target, slot);
    // A reused binding may already be in this slot. Without this exception it would be removed,
    // then added again at the end of the list, and reported as replaced.
    const keep = { extensionId, bindingId: binding.id };
    const occupiers = findSlotOccupiers(edit.getSnapshot(), slot, target.nodeId, keep);
    removeAll(occupiers, edit);
    upsertBinding(extensionId, binding, edit);
    return occupiers;
  });
}

/**
 * Leaves the extension's own layer on the node alone, because mountInteractionLayer takes the id
 * and settings from it. Removing it first would lose them.
 */
export function replaceWithOfficialLayer(extensionId: string, nodeId: string, context: EditContext): SlotReference[] {
  return inOneEdit(context, mountingMeta(extensionId), (edit) => {
    const occupiers = findSlotOccupiers(edit.getSnapshot(), 'interaction', nodeId).filter(
      (occupier) => occupier.extensionId !== extensionId,
    );
    removeAll(occupiers, edit);
    mountInteractionLayer(extensionId, nodeId, edit);
    return occupiers;
  });
}

/**
 * The mounts may belong to several extensions, but the edit is described by the first one's id. An
 * id without a stored binding makes removeBinding throw.
 */
export function removeMounts(mounts: readonly ExtensionViewMount[], context: EditContext): void {
  inOneEdit(context, mountingMeta(mounts[0]?.extension.id ?? ''), (edit) =>
    mounts.forEach(({ extension, binding }) => removeBinding(extension.id, binding.id, edit)),
  );
}
