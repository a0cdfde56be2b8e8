/*
 * Binds the mount operations to the open work's edit context and the current language. Mounting a
 * view or an interaction layer goes through a replacement, and the mounts that had to give way are
 * then named in a toast; the other operations are handed on without a message. The returned object
 * stays the same until the context or the translation function changes, so components can use it
 * as a dependency.
 */
import { useMemo } from 'react';
import {
  type ControlLayout,
  type PloqEscapeDialogRef,
  type PloqExtensionSlot,
  runtimeExtensionDisplayName,
} from '#schema';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { notify } from '#studio/components/notice.tsx';
import { useUiExecutionContext } from '#studio/state/operations/workContext.ts';
import * as controls from './controlLayout.ts';
import { findManaged, type ManagedExtension } from './managed.ts';
import type { ExtensionViewMount } from './nodeMounts.ts';
import { officialName } from './officialTexts.ts';
import type { SlotReference } from './occupancy.ts';
import type { MountTarget } from './planning.ts';
import { removeMounts, replaceWithOfficialLayer, replaceWithView } from './replacing.ts';
import * as service from './runtimeExtensionService.ts';
import { slotLabelOf } from './slots.ts';

/**
 * An official extension's name comes from the translated texts, an ordinary one's from its own
 * record.
 */
const nameOf = (managed: ManagedExtension, t: TranslateFn) =>
  managed.kind === 'official' ? officialName(t, managed.definition) : runtimeExtensionDisplayName(managed.extension);

/**
 * Derived from the hook, so a new operation appears in the type without a second declaration.
 */
export type ExtensionViewMounts = ReturnType<typeof useExtensionViewMounts>;

/** The operations on the open work's mounts, for components. Each is one edit, and throws when it is refused. */
export function useExtensionViewMounts() {
  const context = useUiExecutionContext();
  const { t } = useLanguage();
  return useMemo(() => {
    // Checked when an operation is called, not while rendering, so a component can use the hook
    // with no work open.
    const requireContext = () => {
      if (context) return context;
      throw new StudioApiError(
        'NO_ACTIVE_SNAPSHOT',
        t('extensions.log.no_work_open', '当前没有打开的作品，无法配置扩展视图挂载'),
      );
    };
    const tellReplaced = (slot: PloqExtensionSlot, replaced: readonly SlotReference[]) => {
      if (replaced.length === 0) return;
      // The names are looked up in the work as it is after the replacement.
      const work = requireContext().getSnapshot();
      // One extension can lose several mounts at once, and the set names it once: two mounts of
      // Rain and one of Snow give "Rain、Snow".
      const name = [...new Set(replaced.map(({ extensionId }) => nameOf(findManaged(work, extensionId), t)))].join(
        '、',
      );
      const type =
        slot === 'interaction' ? t('inspector.interaction.custom_layer_tag', '交互游戏层') : slotLabelOf(slot);
      notify('success', t('inspector.extView.replaced_toast', '已替换原来的{type}（{name}）', { type, name }));
    };
    return {
      // The replacement is an argument and so runs first. If it throws, no message is shown.
      mountView: (extensionId: string, target: MountTarget, slot: PloqExtensionSlot) =>
        tellReplaced(slot, replaceWithView(extensionId, target, slot, requireContext())),
      mountInteractionLayer: (extensionId: string, nodeId: string) =>
        tellReplaced('interaction', replaceWithOfficialLayer(extensionId, nodeId, requireContext())),
      unmountInteractionLayer: (extensionId: string, nodeId: string) =>
        service.unmountInteractionLayer(extensionId, nodeId, requireContext()),
      removeMount: (extensionId: string, bindingId: string) =>
        service.removeBinding(extensionId, bindingId, requireContext()),
      updateBindingConfig: (extensionId: string, bindingId: string, change: service.ConfigChange) =>
        service.updateBindingConfig(extensionId, bindingId, change, requireContext()),
      // The call reaches the imported function, not this member of the same name.
      removeMounts: (mounts: readonly ExtensionViewMount[]) => removeMounts(mounts, requireContext()),
      setViewConfig: (extensionId: string, viewId: string, change: service.ConfigChange) =>
        service.setViewConfig(extensionId, viewId, change, requireContext()),
      setOfficialViewEnabled: (extensionId: string, viewId: string, enabled: boolean) =>
        service.setOfficialViewEnabled(extensionId, viewId, enabled, requireContext()),
      setOfficialViewConfig: (extensionId: string, viewId: string, change: service.ConfigChange) =>
        service.setOfficialViewConfig(extensionId, viewId, change, requireContext()),
      moveControlItem: (id: string, besideId: string) => controls.moveControlItem(id, besideId, requireContext(), t),
      setHudStyle: (patch: Partial<ControlLayout['hudStyle']>) => controls.setHudStyle(patch, requireContext()),
      setEscapeDialog: (choice: PloqEscapeDialogRef | undefined) => controls.setEscapeDialog(choice, requireContext()),
    };
  }, [context, t]);
}
