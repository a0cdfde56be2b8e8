/** Every change of where a work's extensions are mounted, and how they are set up there. */
import { defaultOfficialBindingsFor, materializeOfficialCatalogDefaults, officialViewResultVariables } from '#core';
import {
  healControlLayout,
  type PloqExtensionBinding,
  type PloqSnapshot,
  pruneOrphanExtensionResultVariables,
  syncExtensionResultVariables,
} from '#schema';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { CommitMeta, StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import {
  assertBindingTarget,
  findBindingView,
  findManaged,
  inspectManaged,
  type ManagedExtension,
  sanitizeBindingConfig,
  validateChange,
} from './managed.ts';
import { interactionNodeIds } from './nodeMounts.ts';

export type EditContext = Pick<StudioExecutionContext, 'getSnapshot' | 'commitSnapshotPatch'>;

type Bindings = PloqExtensionBinding[];

/** Makes several operations one edit: either all of them happen or none, and one undo takes them back. */
export function inOneEdit<Result>(
  context: EditContext,
  meta: CommitMeta,
  run: (context: EditContext) => Result,
): Result {
  let result!: Result;
  context.commitSnapshotPatch((draft) => {
    result = run({ getSnapshot: () => draft, commitSnapshotPatch: (update) => update(draft) });
  }, meta);
  return result;
}

export function mountingMeta(extensionId: string): CommitMeta {
  return { description: `配置运行扩展 ${extensionId}`, operationId: `runtime:${extensionId}` };
}

function commit(
  context: EditContext,
  extensionId: string,
  change: (managed: ManagedExtension, draft: PloqSnapshot) => Bindings,
  meta?: Partial<CommitMeta>,
): void {
  context.commitSnapshotPatch(
    (draft) => {
      const knownWarnings = inspectManaged(draft);
      const managed = findManaged(draft, extensionId);
      storeBindings(draft, managed, change(managed, draft));
      validateChange(draft, extensionId, knownWarnings);
      if (managed.kind === 'official') {
        draft.officialExtensions = materializeOfficialCatalogDefaults(draft.officialExtensions ?? []);
      }
      const { controlLayout, healed } = healControlLayout(draft.main, draft.runtimeExtensions);
      if (healed) draft.main.controlLayout = controlLayout;
      syncRuntimeExtensionResultVariables(draft);
    },
    { ...mountingMeta(extensionId), ...meta },
  );
}

function storeBindings(draft: PloqSnapshot, { kind, extension, definition }: ManagedExtension, bindings: Bindings) {
  if (kind === 'ordinary') {
    extension.bindings = bindings;
    return;
  }
  // Without a record, an extension that isn't on by default is off.
  const isNeeded = bindings.length > 0 || definition.defaultEnabled;
  const kept = isNeeded ? [{ ...extension, version: definition.version, bindings }] : [];
  const records = draft.officialExtensions ?? [];
  const index = records.findIndex(({ id }) => id === extension.id);
  draft.officialExtensions = index === -1 ? [...records, ...kept] : records.toSpliced(index, 1, ...kept);
}

/** Gives interactions the variables that their mounted views fill, and takes back those of views that are gone. */
export function syncRuntimeExtensionResultVariables(draft: PloqSnapshot): void {
  const work = { ...draft, officialViewResultVariables: officialViewResultVariables() };
  syncExtensionResultVariables(work);
  pruneOrphanExtensionResultVariables(work);
}

/** A new binding is always switched on. */
export function upsertBinding(extensionId: string, wanted: PloqExtensionBinding, context: EditContext): void {
  commit(context, extensionId, (managed, draft) => {
    assertBindingTarget(findBindingView(managed, wanted), wanted, interactionNodeIds(draft));
    const binding = sanitize(draft, managed, wanted);
    const { bindings } = managed.extension;
    const index = bindings.findIndex(({ id }) => id === binding.id);
    return index === -1 ? [...bindings, { ...binding, enabled: true }] : bindings.with(index, binding);
  });
}

/** Settings that the view no longer knows also leave what new mounts start with. */
function sanitize(draft: PloqSnapshot, managed: ManagedExtension, wanted: PloqExtensionBinding): PloqExtensionBinding {
  const { binding, undeclared } = sanitizeBindingConfig(draft, managed, wanted);
  const template = managed.kind === 'ordinary' && managed.extension.viewConfigs[binding.viewId ?? ''];
  if (template) for (const key of undeclared) delete template[key];
  return binding;
}

/** From the settings that are stored by now to the new ones. */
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
      const binding = requireBinding(managed, bindingId);
      const changed = Object.entries(change(binding.config)).filter(([, value]) => value !== undefined);
      const next = sanitize(draft, managed, { ...binding, config: Object.fromEntries(changed) });
      return managed.extension.bindings.map((other) => (other === binding ? next : other));
    },
    { coalesceKey: `binding:${extensionId}:${bindingId}` },
  );
}

export function removeBinding(extensionId: string, bindingId: string, context: EditContext): void {
  commit(context, extensionId, (managed) => {
    const binding = requireBinding(managed, bindingId);
    return managed.extension.bindings.filter((other) => other !== binding);
  });
}

function requireBinding({ extension }: ManagedExtension, bindingId: string): PloqExtensionBinding {
  const binding = extension.bindings.find(({ id }) => id === bindingId);
  if (!binding) throw new StudioApiError('RUNTIME_BINDING_NOT_FOUND', `未找到绑定 ${bindingId}`);
  return binding;
}

function requireOfficial(managed: ManagedExtension, advice: string) {
  if (managed.kind === 'official') return managed;
  const message = `扩展 ${managed.extension.id} 不是官方扩展；普通交互游戏层请用 extensions.configureRuntime ${advice}`;
  throw new StudioApiError('RUNTIME_MOUNT_TYPE_MISMATCH', message);
}

/** Puts the interaction view of an official extension on a node. One that is there already keeps its settings. */
export function mountInteractionLayer(extensionId: string, nodeId: string, context: EditContext): void {
  commit(context, extensionId, (managed, draft) => {
    const { extension, definition } = requireOfficial(managed, '挂载（启用绑定必须带 nodeId）');
    const view = definition.views.find(({ slot }) => slot === 'interaction');
    if (!view) {
      const message = `官方扩展 ${extensionId} 没有 interaction 视图，不能挂载到交互节点`;
      throw new StudioApiError('RUNTIME_VIEW_NOT_FOUND', message);
    }
    const earlier = extension.bindings.find(
      (binding) => binding.nodeId === nodeId && (!binding.viewId || binding.viewId === view.id),
    );
    const id = earlier?.id ?? `official:${extensionId}:${view.id}:${nodeId}`;
    const binding = { id, viewId: view.id, nodeId, config: earlier?.config ?? {}, enabled: true };
    assertBindingTarget(view, binding, interactionNodeIds(draft));
    // Mounting a disabled extension on a node enables it again.
    extension.enabled = true;
    const others = extension.bindings.length > 0 ? extension.bindings : defaultOfficialBindingsFor(definition);
    return [...others.filter((other) => other.id !== id), sanitize(draft, managed, binding)];
  });
}

export function unmountInteractionLayer(extensionId: string, nodeId: string, context: EditContext): void {
  commit(context, extensionId, (managed) => {
    const { extension, definition } = requireOfficial(managed, '解除绑定');
    const layers = definition.views.filter(({ slot }) => slot === 'interaction').map(({ id }) => id);
    return extension.bindings.filter(
      (binding) => binding.nodeId !== nodeId || (binding.viewId && !layers.includes(binding.viewId)),
    );
  });
}
