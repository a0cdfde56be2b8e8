/** The operations that change where a work's extensions are mounted, and with which settings. */
import { defaultOfficialBindingsFor } from '#core';
import {
  extControlItemId,
  healControlLayout,
  type PloqExtensionBinding,
  type PloqExtensionView,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { CommitMeta } from '#studio/state/operations/executionContext.ts';
import { type Bindings, commit, type EditContext } from './commit.ts';
import { assertBindingTarget, findBindingView, type ManagedExtension, sanitizeBindingConfig } from './managed.ts';
import { interactionNodeIds, resolveBindingView } from './nodeMounts.ts';
import { findSlotOccupiers } from './occupancy.ts';

export { status } from './status.ts';
export { remove, setArtifactEnabled } from './wholeExtensions.ts';

/** Replaces all bindings of an extension; the first that is refused stops the whole change. */
export function configure(extensionId: string, bindings: readonly PloqExtensionBinding[], context: EditContext) {
  const result = commit(context, extensionId, (managed, draft) => {
    const nodeIds = interactionNodeIds(draft);
    return bindings.map((binding, index) => {
      // Looks up the first place of the id. For the ids a, b, a the third binding finds 0, which
      // is below its own index 2, and is refused.
      if (bindings.findIndex(({ id }) => id === binding.id) < index) {
        throw new StudioApiError('RUNTIME_DUPLICATE_BINDING', `绑定 id 重复：${binding.id}`);
      }
      // The target is checked before sanitize, which may also change the extension's stored view
      // settings.
      assertBindingTarget(findBindingView(managed, binding), binding, nodeIds);
      return sanitize(draft, managed, binding);
    });
  });
  return { ...result, warnings: [] };
}

/** Switches one binding on or off, or without an id all of them. */
export function setEnabled(extensionId: string, enabled: boolean, bindingId: string | undefined, context: EditContext) {
  return commit(context, extensionId, (managed, draft) => {
    // The comparison is by identity: an official extension that the work hasn't stored yet isn't
    // in the draft's list. It starts from its default bindings. Switching off then turns off the
    // bindings, while the extension itself keeps its default state.
    if (managed.kind === 'official' && !draft.officialExtensions?.includes(managed.extension)) {
      managed.extension.bindings = defaultOfficialBindingsFor(managed.definition);
      managed.extension.enabled = enabled || managed.definition.defaultEnabled;
    }
    // Comes after the defaults are filled in, so that the id of a default binding is found as
    // well.
    const only = bindingId === undefined ? undefined : requireBinding(managed, bindingId);
    const { bindings } = managed.extension;
    // Switching on needs something to switch. Switching off an extension without bindings just
    // returns the empty list.
    if (enabled && bindings.length === 0) {
      throw new StudioApiError('RUNTIME_BINDING_REQUIRED', '没有绑定，请先 configureRuntime');
    }
    return bindings.map((binding) => (!only || binding === only ? { ...binding, enabled } : binding));
  });
}

/** Adds a binding, or replaces the one with the same id. A new binding is always switched on. */
export function upsertBinding(extensionId: string, wanted: PloqExtensionBinding, context: EditContext) {
  const result = commit(context, extensionId, (managed, draft) => {
    assertBindingTarget(findBindingView(managed, wanted), wanted, interactionNodeIds(draft));
    const binding = sanitize(draft, managed, wanted);
    const { bindings } = managed.extension;
    const index = bindings.findIndex(({ id }) => id === binding.id);
    // A replaced binding keeps its place in the list and takes the enabled flag it was given, so
    // an upsert can also switch it off.
    return index === -1 ? [...bindings, { ...binding, enabled: true }] : bindings.with(index, binding);
  });
  return { ...result, warnings: [] };
}

/** Removes undeclared settings, also from `viewConfigs`, so that new mounts don't get them. */
function sanitize(draft: PloqSnapshot, managed: ManagedExtension, wanted: PloqExtensionBinding): PloqExtensionBinding {
  // Call this only inside a commit, since it deletes keys from the managed extension itself,
  // besides returning the new binding. Official extensions have no viewConfigs to tidy.
  const { binding, undeclared } = sanitizeBindingConfig(draft, managed, wanted);
  const template = managed.kind === 'ordinary' && managed.extension.viewConfigs[binding.viewId ?? ''];
  if (template) for (const key of undeclared) delete template[key];
  return binding;
}

/** Makes the new settings from the latest stored ones. */
export type ConfigChange = (config: PloqExtensionBinding['config']) => PloqExtensionBinding['config'];

export function updateBindingConfig(
  extensionId: string,
  bindingId: string,
  change: ConfigChange,
  context: EditContext,
): void {
  commit(
    context,
    extensionId,
    (managed, draft) => {
      // The stored object itself is needed, because the lines below find its place by identity.
      const binding = requireBinding(managed, bindingId);
      const next = sanitize(draft, managed, { ...binding, config: withoutAbsent(change(binding.config)) });
      const view = resolveBindingView<PloqExtensionView>(managed.definition, binding);
      // Outside interactions, the settings of an ordinary extension belong to the view, so a
      // change made on one mount also reaches the view's entry in viewConfigs and its other
      // enabled mounts.
      if (managed.kind === 'ordinary' && view && view.slot !== 'interaction') {
        // Must precede storeViewConfig, which reads the bindings from the extension and updates
        // only enabled ones. Otherwise a change to a binding that is switched off would be lost.
        managed.extension.bindings = managed.extension.bindings.map((other) => (other === binding ? next : other));
        return storeViewConfig(managed.extension, view, next.config);
      }
      return managed.extension.bindings.map((other) => (other === binding ? next : other));
    },
    { coalesceKey: `binding:${extensionId}:${bindingId}` },
  );
}

/**
 * Lets a change drop a setting by making it undefined. Other empty values stay: an undefined a and
 * a null b leave only b.
 */
const withoutAbsent = (config: PloqExtensionBinding['config']) =>
  Object.fromEntries(Object.entries(config).filter(([, value]) => value !== undefined));

/** Changes a view's settings. Only for ordinary extensions. */
export function setViewConfig(extensionId: string, viewId: string, change: ConfigChange, context: EditContext) {
  const operationId = `runtime:${extensionId}:view:${viewId}`;
  const { success, persistence } = commit(
    context,
    extensionId,
    (managed, draft) => {
      if (managed.kind === 'official') {
        throw new StudioApiError('RUNTIME_VIEW_CONFIG_UNSUPPORTED', `官方扩展不支持视图配置：${extensionId}`);
      }
      // A view without stored settings hands the change an empty object.
      const config = withoutAbsent(change(managed.extension.viewConfigs[viewId] ?? {}));
      // This binding is never stored. It only carries the settings through the lookup and the
      // sanitizing, which both work on bindings.
      const trial = { id: `view:${viewId}`, viewId, config, enabled: false };
      const view = findBindingView(managed, trial);
      // The cleaned result replaces the view's whole entry, so undeclared keys go with the old one
      // and the wrapper sanitize isn't needed.
      return storeViewConfig(managed.extension, view, sanitizeBindingConfig(draft, managed, trial).binding.config);
    },
    { description: `保存视图配置 ${extensionId}/${viewId}`, operationId, coalesceKey: operationId },
  );
  return { success, extensionId, viewId, persistence, warnings: [] };
}

/** Stores a view's settings. Enabled mounts take them over, except those on interactions, which keep their own. */
function storeViewConfig(
  extension: PloqRuntimeExtension,
  view: PloqExtensionView,
  config: PloqExtensionBinding['config'],
): Bindings {
  // Empty settings are stored as no entry at all, so resetting the last setting also removes the
  // view from viewConfigs.
  if (Object.keys(config).length > 0) extension.viewConfigs[view.id] = config;
  else delete extension.viewConfigs[view.id];
  // Each mount gets its own copy. With a shared object, deleting a key from the view's entry would
  // change the mounts too. The caller must return this list to commit, as it isn't assigned here.
  return extension.bindings.map((binding) =>
    view.slot !== 'interaction' && binding.enabled && binding.viewId === view.id
      ? { ...binding, config: structuredClone(config) }
      : binding,
  );
}

/** Changes an official view's binding for the whole work, as opposed to its bindings on nodes. */
function changeOfficialView(
  extensionId: string,
  viewId: string,
  change: (binding: PloqExtensionBinding, managed: ManagedExtension, draft: PloqSnapshot) => PloqExtensionBinding,
  context: EditContext,
  meta: Partial<CommitMeta>,
): void {
  commit(
    context,
    extensionId,
    (managed, draft) => {
      if (managed.kind !== 'official') {
        throw new StudioApiError('RUNTIME_EXTENSION_NOT_FOUND', `官方扩展不在当前目录：${extensionId}`);
      }
      const { extension, definition } = managed;
      const view = definition.views.find(({ id }) => id === viewId);
      if (!view) throw new StudioApiError('RUNTIME_VIEW_NOT_FOUND', `viewId 不属于官方扩展：${viewId}`);
      // A new record that only stores settings must not switch the extension on.
      if (!draft.officialExtensions?.includes(extension)) extension.enabled = definition.defaultEnabled;
      // With no bindings stored, the defaults are written out along with the change. If the
      // defaults are A and B, changing A stores the new A and B; without this step B would be
      // missing from the list.
      const bindings = extension.bindings.length > 0 ? extension.bindings : defaultOfficialBindingsFor(definition);
      const stored = findViewBinding(bindings, viewId);
      // Used when the view has no binding without a node yet. For an interaction view it starts
      // switched off, since without a node it only holds the settings for later mounts.
      const fresh = {
        id: `official:${extensionId}:${viewId}`,
        viewId,
        config: {},
        enabled: view.slot !== 'interaction',
      };
      const next = change(stored ?? fresh, managed, draft);
      // An existing binding is replaced where it stands, and a new one goes last.
      return stored ? bindings.with(bindings.indexOf(stored), next) : [...bindings, next];
    },
    { operationId: `runtime:official:${extensionId}`, ...meta },
  );
}

/**
 * Skips bindings on nodes. What it finds applies to the whole work or, for an interaction view,
 * serves as the source of settings for new mounts.
 */
export const findViewBinding = (bindings: readonly PloqExtensionBinding[], viewId: string) =>
  bindings.find((binding) => binding.viewId === viewId && !binding.nodeId);

export function setOfficialViewEnabled(extensionId: string, viewId: string, enabled: boolean, context: EditContext) {
  changeOfficialView(
    extensionId,
    viewId,
    (binding, managed, draft) => {
      const { slot } = findBindingView(managed, binding);
      if (slot === 'interaction') {
        const message = `交互视图 ${extensionId}/${viewId} 必须从交互节点面板挂载（需要 nodeId），不支持全局启停`;
        throw new StudioApiError('RUNTIME_INTERACTION_MOUNT_REQUIRED', message);
      }
      // Switching a view on also needs the extension on, but switching it off leaves the extension
      // and its other views as they are.
      if (enabled) switchOn(managed.extension, draft);
      if (enabled && slot === 'hudItem') {
        // Gives the button a place in the row.
        const { controlLayout } = healControlLayout(draft.main, draft.runtimeExtensions);
        // The set keeps the first occurrence: a button already in the row stays where it is, and a
        // new one goes to the end.
        const hudItems = [...new Set([...controlLayout.hudItems, extControlItemId(extensionId, viewId)])];
        draft.main.controlLayout = { ...controlLayout, hudItems };
      }
      return { ...binding, enabled };
    },
    context,
    { description: `切换官方扩展视图 ${extensionId}/${viewId}` },
  );
}

/** Changes the settings of an official view. New mounts of an interaction view start with them. */
export function setOfficialViewConfig(extensionId: string, viewId: string, change: ConfigChange, context: EditContext) {
  // Touches only the binding without a node and never switches anything on. Layers already on
  // nodes keep their settings.
  changeOfficialView(
    extensionId,
    viewId,
    (binding, managed, draft) =>
      sanitize(draft, managed, { ...binding, config: withoutAbsent(change(binding.config)) }),
    context,
    { description: `配置官方扩展视图 ${extensionId}/${viewId}`, coalesceKey: `official:${extensionId}:${viewId}` },
  );
}

/**
 * Throws for an unknown id, so removing the same binding twice fails the second time. The view's
 * entry in viewConfigs stays.
 */
export function removeBinding(extensionId: string, bindingId: string, context: EditContext) {
  return commit(context, extensionId, (managed) => {
    const binding = requireBinding(managed, bindingId);
    return managed.extension.bindings.filter((other) => other !== binding);
  });
}

/**
 * Returns the stored object, not a copy. Callers compare it by identity to replace or remove
 * exactly this binding.
 */
function requireBinding({ extension }: ManagedExtension, bindingId: string): PloqExtensionBinding {
  const binding = extension.bindings.find(({ id }) => id === bindingId);
  if (!binding) throw new StudioApiError('RUNTIME_BINDING_NOT_FOUND', `未找到绑定 ${bindingId}`);
  return binding;
}

/**
 * Returning the value narrows its type, so that callers get the official definition. The advice
 * completes the error message.
 */
function requireOfficial(managed: ManagedExtension, advice: string) {
  if (managed.kind === 'official') return managed;
  const message = `扩展 ${managed.extension.id} 不是官方扩展；普通交互游戏层请用 extensions.configureRuntime ${advice}`;
  throw new StudioApiError('RUNTIME_MOUNT_TYPE_MISMATCH', message);
}

/** Switches an official extension on, but not its game layers where others have taken their places meanwhile. */
function switchOn(extension: ManagedExtension['extension'], draft: PloqSnapshot): void {
  // Only bindings on nodes are tested; those for the whole work never count as taken.
  const isTaken = ({ nodeId }: PloqExtensionBinding) =>
    nodeId && findSlotOccupiers(draft, 'interaction', nodeId).length > 0;
  // Has to run while the extension is still off, because findSlotOccupiers ignores the mounts of
  // extensions that are off. Once it is on, its own layers would count as occupiers and be
  // switched off. If it had layers on n1 and n2 and another extension took n1, only n2 comes back.
  if (!extension.enabled) for (const binding of extension.bindings.filter(isTaken)) binding.enabled = false;
  extension.enabled = true;
}

/** Mounts an official extension's interaction view on a node. A view that is already there keeps its settings. */
export function mountInteractionLayer(extensionId: string, nodeId: string, context: EditContext): void {
  commit(context, extensionId, (managed, draft) => {
    const { extension, definition } = requireOfficial(managed, '挂载（启用绑定必须带 nodeId）');
    const view = definition.views.find(({ slot }) => slot === 'interaction');
    if (!view) {
      const message = `官方扩展 ${extensionId} 没有 interaction 视图，不能挂载到交互节点`;
      throw new StudioApiError('RUNTIME_VIEW_NOT_FOUND', message);
    }
    // A binding on this node that names no view counts as the interaction view's, so it is reused
    // instead of doubled.
    const earlier = extension.bindings.find(
      (binding) => binding.nodeId === nodeId && (!binding.viewId || binding.viewId === view.id),
    );
    const id = earlier?.id ?? `official:${extensionId}:${view.id}:${nodeId}`;
    // The settings come from the layer already on the node, else from the view's binding without a
    // node, else they start empty.
    const config = (earlier ?? findViewBinding(extension.bindings, view.id))?.config ?? {};
    const binding = { id, viewId: view.id, nodeId, config, enabled: true };
    // Checks the node before switchOn changes the extension.
    assertBindingTarget(view, binding, interactionNodeIds(draft));
    switchOn(extension, draft);
    const others = extension.bindings.length > 0 ? extension.bindings : defaultOfficialBindingsFor(definition);
    // Dropping the earlier binding by id also undoes a switch-off that switchOn may have given it.
    // The mounted layer moves to the end of the list.
    return [...others.filter((other) => other.id !== id), sanitize(draft, managed, binding)];
  });
}

/** The bindings that put an extension's interaction views on a node. */
export function findLayerBindings({ extension, definition }: ManagedExtension, nodeId: string): Bindings {
  // Unlike mounting, which uses the first interaction view, this covers them all. Bindings that
  // are switched off are found too.
  const layers = definition.views.filter(({ slot }) => slot === 'interaction').map(({ id }) => id);
  return extension.bindings.filter(
    (binding) => binding.nodeId === nodeId && (!binding.viewId || layers.includes(binding.viewId)),
  );
}

/** Changes settings of a node's game layer. Each key of the patch replaces one setting whole; the others stay. */
export function patchInteractionLayerConfig(
  extensionId: string,
  nodeId: string,
  patch: PloqExtensionBinding['config'],
  context: EditContext,
): void {
  commit(context, extensionId, (managed, draft) => {
    // If several layers are on the node, only the first in the list is changed.
    const [binding] = findLayerBindings(managed, nodeId);
    if (!binding) {
      throw new StudioApiError(
        'RUNTIME_BINDING_NOT_FOUND',
        `扩展 ${extensionId} 在节点 ${nodeId} 没有交互绑定，请先挂载`,
      );
    }
    // The merge is shallow: with a as {x: 1, y: 2} and b as 1, a patch of a to {x: 3} leaves a
    // without y and b at 1.
    const next = sanitize(draft, managed, { ...binding, config: { ...binding.config, ...patch } });
    return managed.extension.bindings.map((other) => (other === binding ? next : other));
  });
}

export function unmountInteractionLayer(extensionId: string, nodeId: string, context: EditContext): void {
  commit(context, extensionId, (managed) => {
    // A node without layers isn't an error here: the bindings come back unchanged. The binding
    // without a node stays, so its settings remain for the next mount.
    const layers = findLayerBindings(requireOfficial(managed, '解除绑定'), nodeId);
    return managed.extension.bindings.filter((binding) => !layers.includes(binding));
  });
}
