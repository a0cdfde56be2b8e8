/** Plans a mount before it is stored: which binding it uses, and with which settings. */
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { PloqExtensionBinding, PloqExtensionSlot, PloqExtensionView, PloqRuntimeExtension } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { defaultConfigFromSchema } from './configFields.ts';
import { resolveBindingView } from './nodeMounts.ts';
import { slotLabelOf, viewsForSlot } from './slots.ts';
import { readExtensionConfigSchema, viewConfigFor } from './viewConfig.ts';

export interface MountTarget {
  view: Pick<PloqExtensionView, 'id' | 'slot'>;
  /** Empty for views that aren't mounted on an interaction. */
  nodeId: string;
  /** The new settings. When absent, a reused binding keeps its own. */
  config?: Record<string, unknown>;
  /** The id of the binding to reuse or create. */
  bindingId?: string;
}

export function isViewTargetBound(
  { bindings }: Pick<PloqRuntimeExtension, 'bindings'>,
  { id, slot }: Pick<PloqExtensionView, 'id' | 'slot'>,
  nodeId?: string,
): boolean {
  if (slot === 'overlay') return false;
  const wanted = slot === 'interaction' ? nodeId : undefined;
  return bindings.some(
    (binding) => binding.enabled && binding.viewId === id && (binding.nodeId || undefined) === (wanted || undefined),
  );
}

/** The views to which a binding can be switched: all of the same slot, including its present one. */
export function switchableViewsForBinding(
  extension: Pick<PloqRuntimeExtension, 'views'>,
  binding: PloqExtensionBinding,
): PloqExtensionView[] {
  const view = resolveBindingView(extension, binding);
  return view ? viewsForSlot(extension.views, view.slot) : [];
}

export function createMountTarget(
  extension: PloqRuntimeExtension,
  view: MountTarget['view'],
  nodeId: string,
): MountTarget {
  // The author may have set up a binding before choosing the node. It keeps its settings.
  const isSetUp = view.slot === 'interaction' && findReusableBinding(extension, { view, nodeId });
  return { view, nodeId, ...(!isSetUp && { config: viewConfigFor(extension, view.id) }) };
}

function findReusableBinding(
  { bindings }: Pick<PloqRuntimeExtension, 'bindings'>,
  { view, nodeId, bindingId }: MountTarget,
): PloqExtensionBinding | undefined {
  const wanted = bindingId && bindings.find(({ id }) => id === bindingId);
  if (wanted) return wanted;
  const ofView = bindings.filter(({ viewId }) => viewId === view.id);
  if (view.slot === 'overlay') return undefined;
  if (view.slot !== 'interaction') return ofView[0];
  return ofView.find((binding) => binding.nodeId === nodeId) ?? ofView.find((binding) => !binding.nodeId);
}

function nextInspectorBindingId(usedIds: readonly string[], viewId: string): string {
  const base = `inspector:${viewId}`;
  let id = base;
  for (let number = 2; usedIds.includes(id); number++) id = `${base}#${number}`;
  return id;
}

export interface MountPlan {
  binding: PloqExtensionBinding;
  /** The stored binding that `binding` replaces. */
  claim?: PloqExtensionBinding;
}

export function planExtensionViewMount(
  extension: PloqRuntimeExtension,
  target: MountTarget,
  slot: PloqExtensionSlot,
): MountPlan {
  if (extension.enabled === false) {
    throw new StudioApiError(
      'RUNTIME_EXTENSION_DISABLED',
      translate('extensions.log.extension_switched_off', '该扩展已在扩展库停用，请先启用后再挂载'),
    );
  }
  const view = extension.views.find(({ id }) => id === target.view.id);
  if (view?.slot !== slot || target.view.slot !== slot) {
    const problem = translate('extensions.log.view_not_made', '视图 {id} 不是「{slotLabel}」类型，不能挂到该设置位', {
      id: target.view.id,
      slotLabel: slotLabelOf(slot),
    });
    throw new StudioApiError(
      'RUNTIME_MOUNT_TYPE_MISMATCH',
      translate('extensions.log.doesnt_fit_here', '挂载类型不匹配：{problem}', { problem }),
    );
  }
  const claim = findReusableBinding(extension, target);
  const usedIds = extension.bindings.map(({ id }) => id);
  const config = claim
    ? (target.config ?? claim.config)
    : { ...defaultConfigFromSchema(readExtensionConfigSchema(extension, view.id)), ...target.config };
  const binding: PloqExtensionBinding = {
    id: claim?.id ?? target.bindingId ?? nextInspectorBindingId(usedIds, view.id),
    viewId: view.id,
    ...(slot === 'interaction' && { nodeId: target.nodeId }),
    config: structuredClone(config),
    enabled: true,
  };
  return { binding, claim };
}

/** Moves an item one step up or down in the list. */
export function planControlItemSwap(hudItems: readonly string[], movingId: string, direction: 'up' | 'down'): string[] {
  const index = hudItems.indexOf(movingId);
  return planControlItemMove(hudItems, movingId, direction === 'up' ? index - 1 : index + 1);
}

export function planControlItemMove(hudItems: readonly string[], movingId: string, targetIndex: number): string[] {
  const index = hudItems.indexOf(movingId);
  if (index === -1) return [...hudItems];
  const place = Math.min(Math.max(Math.trunc(targetIndex), 0), hudItems.length - 1);
  return hudItems.toSpliced(index, 1).toSpliced(place, 0, movingId);
}
