/** Finds which extension occupies a slot that takes only one view at a time. */
import { getOfficialExtension } from '#core';
import type {
  PloqExtensionBinding,
  PloqExtensionSlot,
  PloqExtensionView,
  PloqRuntimeExtension,
  PloqSnapshot,
} from '#schema';
import { resolveBindingView } from './nodeMounts.ts';
import { isReplaceableSlot, slotClaimKey } from './slots.ts';

export interface SlotReference {
  extensionId: string;
  bindingId: string;
  viewId: string;
}

interface Mounting {
  id: string;
  enabled: boolean;
  bindings: readonly PloqExtensionBinding[];
}

/** Finds the view that a binding puts into a slot. Without a `viewId`, it is the slot's first view. */
export function resolveOfficialView<View extends PloqExtensionView>(
  { views }: { views: readonly View[] },
  binding: PloqExtensionBinding,
  slot: PloqExtensionSlot,
): View | undefined {
  const view = binding.viewId ? resolveBindingView({ views }, binding) : views.find((other) => other.slot === slot);
  return view?.slot === slot ? view : undefined;
}

/** Finds the mounts that a new one would replace. */
export function findSlotOccupiers(
  snapshot: PloqSnapshot,
  slot: PloqExtensionSlot,
  nodeId: string,
  keep?: Omit<SlotReference, 'viewId'>,
): SlotReference[] {
  if (!isReplaceableSlot(slot)) return [];
  const wanted = slotClaimKey({ id: '', slot }, nodeId);
  const occupiersOf = (
    { id, enabled, bindings }: Mounting,
    findView: (binding: PloqExtensionBinding) => PloqExtensionView | undefined,
  ) =>
    bindings.flatMap((binding) => {
      const isKept = id === keep?.extensionId && binding.id === keep.bindingId;
      const view = enabled !== false && binding.enabled && !isKept ? findView(binding) : undefined;
      const holdsIt = view?.slot === slot && slotClaimKey(view, binding.nodeId) === wanted;
      return holdsIt ? [{ extensionId: id, bindingId: binding.id, viewId: view.id }] : [];
    });
  const { runtimeExtensions = [], officialExtensions = [] } = snapshot;
  return [
    ...runtimeExtensions.flatMap((extension) =>
      occupiersOf(extension, (binding) => resolveBindingView(extension, binding)),
    ),
    ...officialExtensions.flatMap((record) => {
      const definition = getOfficialExtension(record.id);
      return definition ? occupiersOf(record, (binding) => resolveOfficialView(definition, binding, slot)) : [];
    }),
  ];
}

/** Maps each claim key to the ordinary extension's mount that occupies it. */
export function activeSlotOwners(
  { runtimeExtensions = [] }: PloqSnapshot,
  excludeExtensionId: string,
): Map<string, SlotReference> {
  const owners = new Map<string, SlotReference>();
  for (const extension of runtimeExtensions) {
    if (extension.enabled === false || extension.id === excludeExtensionId) continue;
    for (const [key, claimant] of listClaims(extension)) if (!owners.has(key)) owners.set(key, claimant);
  }
  return owners;
}

/** Lists the places taken by an extension's enabled mounts. */
export function listClaims({ id, bindings, views }: PloqRuntimeExtension): [key: string, claimant: SlotReference][] {
  return bindings.flatMap(({ id: bindingId, viewId, nodeId, enabled }) =>
    views.flatMap((view): [string, SlotReference][] => {
      const key = enabled && (!viewId || view.id === viewId) ? slotClaimKey(view, nodeId) : undefined;
      return key === undefined ? [] : [[key, { extensionId: id, bindingId, viewId: view.id }]];
    }),
  );
}
