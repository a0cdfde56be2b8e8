/** Switches a whole extension on or off, or removes it from the work. */
import { materializeOfficialCatalogDefaults } from '#core';
import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { COMMITTED, type EditContext, followMounts, inOneEdit, storeOfficialRecord } from './commit.ts';
import { findManaged } from './managed.ts';
import { activeSlotOwners, listClaims, type SlotReference } from './occupancy.ts';

/** Switches an extension on or off. Its code, bindings and settings stay in the work. */
export function setArtifactEnabled(extensionId: string, enabled: boolean, context: EditContext) {
  const description = `${enabled ? '启用' : '停用'}运行扩展 ${extensionId}`;
  return inOneEdit(context, { description, operationId: `runtime:${extensionId}:artifact` }, (edit) => {
    const draft = edit.getSnapshot();
    const extension = draft.runtimeExtensions?.find(({ id }) => id === extensionId);
    if (!extension) {
      const message = `未找到运行扩展 ${extensionId}；只有已编译进当前作品的扩展才能启停`;
      throw new StudioApiError('RUNTIME_EXTENSION_NOT_FOUND', message);
    }
    const replacedBindings = enabled && !extension.enabled ? takeSlotsBack(draft, extension) : [];
    extension.enabled = enabled;
    followMounts(draft);
    return { ...COMMITTED, extensionId, enabled, replacedBindings };
  });
}

/** Gives an extension its slots back: switches off the mounts that others put there meanwhile, and returns these. */
function takeSlotsBack(draft: PloqSnapshot, extension: PloqRuntimeExtension): (SlotReference & { slot: string })[] {
  const owners = activeSlotOwners(draft, extension.id);
  return listClaims(extension).flatMap(([slot]) => {
    const owner = owners.get(slot);
    if (!owner) return [];
    const binding = findManaged(draft, owner.extensionId).extension.bindings.find(({ id }) => id === owner.bindingId);
    if (!binding?.enabled) return [];
    binding.enabled = false;
    return [{ ...owner, slot }];
  });
}

export function remove(extensionId: string, context: EditContext) {
  const meta = { description: `移除运行扩展 ${extensionId}`, operationId: `runtime:${extensionId}` };
  return inOneEdit(context, meta, (edit) => {
    const draft = edit.getSnapshot();
    const { kind, extension, definition } = findManaged(draft, extensionId);
    if (kind === 'ordinary') {
      draft.runtimeExtensions = draft.runtimeExtensions?.filter((other) => other !== extension);
    } else {
      // A record that is off stays, since without one the catalogue's default could switch the extension on again.
      storeOfficialRecord(draft, extensionId, { ...extension, version: definition.version, enabled: false });
      draft.officialExtensions = materializeOfficialCatalogDefaults(draft.officialExtensions ?? []);
    }
    followMounts(draft);
    return { ...COMMITTED, extensionId, kind, sourceFilesDeleted: false };
  });
}
