import { useMemo } from 'react';
import type { PloqExtensionSlot } from '#schema';
import { useLanguage } from '#studio/auth/language.tsx';
import { StudioApiError } from '#studio/auth/studioApi.ts';
import { notify } from '#studio/components/notice.tsx';
import { useUiExecutionContext } from '#studio/core-api/uiExecutionContext.tsx';
import { findSlotOccupiers, type SlotReference } from './occupancy.ts';
import { type MountTarget, planExtensionViewMount } from './planning.ts';
import * as service from './runtimeExtensionService.ts';
import { slotLabelOf } from './slots.ts';

export type ExtensionViewMounts = ReturnType<typeof useExtensionViewMounts>;

/** What screens do with the mounts of the open work. Each operation is one edit; what is refused is thrown. */
export function useExtensionViewMounts() {
  const context = useUiExecutionContext();
  const { t } = useLanguage();
  return useMemo(() => {
    const requireContext = () => {
      if (context) return context;
      throw new StudioApiError('NO_ACTIVE_SNAPSHOT', '当前没有打开的作品，无法配置扩展视图挂载');
    };

    /** Mounts a view and takes away those in its place. */
    const replace = (
      extensionId: string,
      slot: PloqExtensionSlot,
      mount: (edit: service.EditContext) => SlotReference[],
    ) => {
      const replaced = service.inOneEdit(requireContext(), service.mountingMeta(extensionId), mount);
      if (replaced.length === 0) return;
      const name = [...new Set(replaced.map((mounted) => mounted.extensionId))].join('、');
      const type = slot === 'interaction' ? t('inspector.interaction.custom_layer_tag') : slotLabelOf(slot);
      notify('success', t('inspector.extView.replaced_toast', '已替换原来的{type}（{name}）', { type, name }));
    };
    const removeAll = (occupiers: SlotReference[], edit: service.EditContext) =>
      occupiers.forEach(({ extensionId, bindingId }) => service.removeBinding(extensionId, bindingId, edit));

    return {
      mountView: (extensionId: string, target: MountTarget, slot: PloqExtensionSlot) =>
        replace(extensionId, slot, (edit) => {
          const extension = edit.getSnapshot().runtimeExtensions?.find(({ id }) => id === extensionId);
          if (!extension) {
            const message = `未找到已保存的运行扩展 ${extensionId}；请先 compile`;
            throw new StudioApiError('RUNTIME_EXTENSION_NOT_FOUND', message);
          }
          const { binding } = planExtensionViewMount(extension, target, slot);
          const keep = { extensionId, bindingId: binding.id };
          const occupiers = findSlotOccupiers(edit.getSnapshot(), slot, target.nodeId, keep);
          removeAll(occupiers, edit);
          service.upsertBinding(extensionId, binding, edit);
          return occupiers;
        }),
      mountInteractionLayer: (extensionId: string, nodeId: string) =>
        replace(extensionId, 'interaction', (edit) => {
          const occupiers = findSlotOccupiers(edit.getSnapshot(), 'interaction', nodeId).filter(
            (occupier) => occupier.extensionId !== extensionId,
          );
          removeAll(occupiers, edit);
          service.mountInteractionLayer(extensionId, nodeId, edit);
          return occupiers;
        }),
      updateBindingConfig: (
        extensionId: string,
        bindingId: string,
        change: Parameters<typeof service.updateBindingConfig>[2],
      ) => service.updateBindingConfig(extensionId, bindingId, change, requireContext()),
      removeMount: (extensionId: string, bindingId: string) =>
        service.removeBinding(extensionId, bindingId, requireContext()),
      unmountInteractionLayer: (extensionId: string, nodeId: string) =>
        service.unmountInteractionLayer(extensionId, nodeId, requireContext()),
    };
  }, [context, t]);
}
