/** Game layers: views of extensions that are mounted on an interaction node, in place of its buttons or beside them. */
import { z } from 'zod';
import { getOfficialExtension, OFFICIAL_VOICE_ID } from '#core';
import type { PloqExtensionBinding, PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { COMMITTED, inOneEdit, mountingMeta } from '#studio/player-extensibility/mounts/commit.ts';
import { findManaged } from '#studio/player-extensibility/mounts/managed.ts';
import { resolveBindingView } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { resolveOfficialView } from '#studio/player-extensibility/mounts/occupancy.ts';
import {
  findLayerBindings,
  mountInteractionLayer,
  patchInteractionLayerConfig,
  removeBinding,
  upsertBinding,
} from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { defineStudioApi, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { ignoredSettings } from '../givenFields.ts';
import { withCheckedMedia } from '../parameters.ts';
import { interactionAddress, requireInteraction } from './nodes.ts';

/**
 * There is no chapter index here, unlike in interactionAddress, so these operations name a node by
 * its ID alone.
 */
const layerAddress = z.object({
  extensionId: z.string().min(1).describe('官方目录中的扩展 ID，或已编译的普通扩展 ID'),
  nodeId: z.string().min(1).describe('作品中真实的交互节点 ID'),
});

export const configureVoiceIntent = defineStudioApi({
  id: 'interaction.configureVoiceIntent',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置语音意图识别控件',
  description: `兼容别名，等同于用 interaction_mountLayer / interaction_unmountLayer 挂载或卸载 ${OFFICIAL_VOICE_ID}。启用会写入官方交互绑定，播放器只读取它。新的调用请用 interaction_mountLayer 与 interaction_setLayerConfig。`,
  parameters: interactionAddress.extend({
    enabled: z.boolean(),
    freezeMode: z.enum(['smart', 'freeze', 'none']).default('smart').describe('视频冻结策略'),
    align: z.enum(['left', 'center', 'right']).default('right').describe('麦克风控件的位置'),
  }),
  // The node is looked up first, so a wrong address fails before anything changes. When disabling,
  // freezeMode and align have no effect.
  execute: async ({ enabled, freezeMode, align, ...address }, context) => {
    const { id } = requireInteraction(context.getSnapshot(), address);
    if (!enabled) unmount(OFFICIAL_VOICE_ID, id, context);
    else {
      inOneEdit(context, mountingMeta(OFFICIAL_VOICE_ID), (edit) => {
        // Mounting must come first, since a setting can't be written to a node without a binding.
        // Mounting keeps earlier settings, so the patch is what applies the requested ones. Both
        // have defaults: enabling again without align puts the control back to the right.
        mountInteractionLayer(OFFICIAL_VOICE_ID, id, edit);
        patchInteractionLayerConfig(OFFICIAL_VOICE_ID, id, { freezeMode, align }, edit);
      });
    }
    return { success: true };
  },
});

/**
 * Call this after the edit, because kind is looked up in the snapshot current at that moment.
 */
const committed = (extensionId: string, context: StudioExecutionContext) => ({
  ...COMMITTED,
  extensionId,
  kind: findManaged(context.getSnapshot(), extensionId).kind,
  warnings: [],
});

function requireOrdinary(work: PloqSnapshot, extensionId: string, explanation = ''): PloqRuntimeExtension {
  const extension = work.runtimeExtensions?.find(({ id }) => id === extensionId);
  if (!extension)
    throw new StudioApiError('RUNTIME_EXTENSION_NOT_FOUND', `未找到运行扩展 ${extensionId}${explanation}`);
  return extension;
}

export const mountLayer = defineStudioApi({
  id: 'interaction.mountLayer',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '挂载交互游戏层',
  description:
    '写入绑定，把扩展的交互视图挂到交互节点。启用的层独占该节点（1:1），冲突会报错。官方层不需要 viewId；有多个交互视图的普通扩展必须传。重复挂载会保留已有配置。落点与校验同 extensions_configureRuntime。',
  parameters: layerAddress.extend({ viewId: z.string().optional().describe('普通扩展的交互视图') }),
  execute: async ({ extensionId, nodeId, viewId }, context) => {
    // Official extensions don't use the viewId parameter. The binding is read back from a new
    // snapshot to report the ID and view that mounting settled on.
    if (getOfficialExtension(extensionId)) {
      mountInteractionLayer(extensionId, nodeId, context);
      const [mounted] = findLayerBindings(findManaged(context.getSnapshot(), extensionId), nodeId);
      return { ...committed(extensionId, context), bindingId: mounted?.id, viewId: mounted?.viewId };
    }
    const extension = requireOrdinary(context.getSnapshot(), extensionId, '：既不是已编译普通扩展，也不在官方目录');
    const views = extension.views.filter(({ slot }) => slot === 'interaction').map(({ id }) => id);
    // Exactly one view may remain. With views roll and board, viewId board leaves board alone; no
    // viewId leaves both and fails; an unknown viewId leaves none and fails too. The error lists
    // the candidates.
    const [view, ...others] = views.filter((id) => !viewId || id === viewId);
    if (!view || others.length > 0) {
      const message = `扩展 ${extensionId} 的交互视图不唯一或不存在：请显式传 viewId（候选：${views.join(', ') || '无'}）`;
      throw new StudioApiError('RUNTIME_VIEW_NOT_FOUND', message);
    }
    // A binding without a viewId counts as one for the chosen view. It is then reused and not
    // joined by a second binding for the same node.
    const earlier = extension.bindings.find(
      (binding) => binding.nodeId === nodeId && (binding.viewId || view) === view,
    );
    // The ID is derived from its parts, such as layer:dice:roll:ask, so it comes out the same for
    // the same view and node. An existing binding keeps its ID and config, and is switched on
    // again if it was off.
    const id = earlier?.id ?? `layer:${extensionId}:${view}:${nodeId}`;
    const binding = { id, viewId: view, nodeId, config: earlier?.config ?? {}, enabled: true };
    upsertBinding(extensionId, binding, context);
    return committed(extensionId, context);
  },
});

/** Removes an extension's bindings from a node, and gives their number. */
function unmount(extensionId: string, nodeId: string, context: StudioExecutionContext): number {
  const work = context.getSnapshot();
  // An ordinary extension must exist in the work, or this throws. Returning 0 is kept for an
  // extension that is known but not bound to the node.
  if (!getOfficialExtension(extensionId)) requireOrdinary(work, extensionId);
  const bindings = findLayerBindings(findManaged(work, extensionId), nodeId);
  // Returning before inOneEdit means that unmounting twice leaves the snapshot untouched the
  // second time.
  if (bindings.length === 0) return 0;
  inOneEdit(context, mountingMeta(extensionId), (edit) => {
    // The removals go through edit, not context, so that they belong to the one edit.
    for (const { id } of bindings) removeBinding(extensionId, id, edit);
  });
  return bindings.length;
}

export const unmountLayer = defineStudioApi({
  id: 'interaction.unmountLayer',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '卸载交互游戏层',
  description: '移除该节点上此扩展的交互绑定，不影响扩展的全局视图；可重复调用。节点随后回到普通选项。',
  parameters: layerAddress,
  // A result of 0 still counts as success, which makes the call repeatable.
  execute: async ({ extensionId, nodeId }, context) => ({
    success: true,
    extensionId,
    nodeId,
    removed: unmount(extensionId, nodeId, context),
  }),
});

export const setLayerConfig = defineStudioApi({
  id: 'interaction.setLayerConfig',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置交互游戏层参数',
  description:
    '把参数增量写入绑定的 config（唯一的正式落点），按扩展的 configSchema / viewConfigSchemas 校验。只传要改的字段，其余保持不变。旧作品里只存在于节点扩展数据中的官方层，打开时已为它建好绑定，可以直接写。',
  parameters: layerAddress.extend({ config: z.record(z.string(), z.unknown()).describe('要合并进绑定 config 的字段') }),
  execute: async ({ extensionId, nodeId, config }, context) => {
    patchInteractionLayerConfig(extensionId, nodeId, withCheckedMedia(config), context);
    // The binding is read after the patch, because ignoredSettings compares the request with what
    // was stored. A key such as colour that isn't in the stored config is reported as
    // config.colour.
    const [binding] = findLayerBindings(findManaged(context.getSnapshot(), extensionId), nodeId);
    return { ...committed(extensionId, context), ...ignoredSettings({ config }, { config: binding?.config }) };
  },
});

/** Lists the game layers that are bound to a node, official ones first. */
export function projectInteractionLayerBindings(work: PloqSnapshot, nodeId: string) {
  // Official and ordinary extensions share this walk and differ only in how a binding finds its
  // view. Bindings of other nodes, without a view, or with a view in another slot give no entry.
  const entriesOf = (
    extension: Pick<PloqRuntimeExtension, 'id' | 'enabled' | 'bindings'>,
    viewOf: (binding: PloqExtensionBinding) => { id: string; slot: string } | undefined,
  ) =>
    extension.bindings.flatMap((binding) => {
      const view = binding.nodeId === nodeId ? viewOf(binding) : undefined;
      if (view?.slot !== 'interaction') return [];
      // A missing flag counts as enabled; only an explicit false on the extension or the binding
      // turns the layer off. Such a layer is still listed, with enabled false.
      const enabled = extension.enabled !== false && binding.enabled !== false;
      // The spread gives callers a config object of their own, and an empty one if the binding has
      // none.
      return [{ extensionId: extension.id, viewId: view.id, nodeId, enabled, config: { ...binding.config } }];
    });
  const { officialExtensions = [], runtimeExtensions = [] } = work;
  return [
    ...officialExtensions.flatMap((record) => {
      const definition = getOfficialExtension(record.id);
      // A record whose ID isn't in the official catalogue has no definition, so its bindings are
      // left out.
      return entriesOf(record, (binding) => definition && resolveOfficialView(definition, binding, 'interaction'));
    }),
    ...runtimeExtensions.flatMap((extension) =>
      entriesOf(extension, (binding) => resolveBindingView(extension, binding)),
    ),
  ];
}
