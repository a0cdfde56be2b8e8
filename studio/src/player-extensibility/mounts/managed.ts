/**
 * Treats ordinary extensions, whose code is in the work, and official ones, which are part of the player, in the same
 * way. Checks the bindings of both.
 */
import { getOfficialExtension, type OfficialExtensionDefinition } from '#core';
import {
  configOptionChoices,
  type ConfigSchema,
  type PloqExtensionBinding,
  type PloqExtensionView,
  type PloqOfficialExtension,
  type PloqRuntimeExtension,
  type PloqSnapshot,
  validateRuntimeConfig,
} from '#schema';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { interactionNodeIds, normalizedInteractionNode, resolveBindingView } from './nodeMounts.ts';
import { slotClaimKey } from './slots.ts';

export type ManagedExtension =
  | { kind: 'ordinary'; extension: PloqRuntimeExtension; definition: PloqRuntimeExtension }
  | { kind: 'official'; extension: PloqOfficialExtension; definition: OfficialExtensionDefinition };

/** Finds an extension by id. An official one is found even when the work has no record of it. */
export function findManaged(
  { runtimeExtensions, officialExtensions }: PloqSnapshot,
  extensionId: string,
): ManagedExtension {
  const ordinary = runtimeExtensions?.find(({ id }) => id === extensionId);
  if (ordinary) return { kind: 'ordinary', extension: ordinary, definition: ordinary };
  const definition = getOfficialExtension(extensionId);
  if (!definition) {
    const message = `未找到运行扩展 ${extensionId}：既不是已编译的普通扩展，也不在当前官方目录中`;
    throw new StudioApiError('RUNTIME_EXTENSION_NOT_FOUND', message);
  }
  const { id, version } = definition;
  const record = officialExtensions?.find((other) => other.id === id);
  return { kind: 'official', extension: record ?? { id, version, enabled: true, bindings: [] }, definition };
}

export function findBindingView({ definition }: ManagedExtension, binding: PloqExtensionBinding): PloqExtensionView {
  const view = resolveBindingView<PloqExtensionView>(definition, binding);
  if (!view) throw new StudioApiError('RUNTIME_VIEW_NOT_FOUND', `viewId 不属于扩展：${binding.viewId}`);
  return view;
}

export interface ExtensionWarning {
  code: string;
  message: string;
  extensionId: string;
  bindingId?: string;
  /** The extension whose mount is in the way. */
  relatedExtensionId?: string;
}

/** Lists the errors in a work's mounts. If two claim one place, the `changed` extension's mount gets the warning. */
export function inspectManaged(snapshot: PloqSnapshot, changed?: string): ExtensionWarning[] {
  const warnings: ExtensionWarning[] = [];
  const holders = new Map<string, { extensionId: string; bindingId: string }>();
  const nodeIds = interactionNodeIds(snapshot);

  const inspect = (
    extensionId: string,
    views: readonly PloqExtensionView[],
    bindings: readonly PloqExtensionBinding[],
  ) => {
    const seen = new Set<string>();
    for (const { id: bindingId, viewId, nodeId, enabled } of bindings) {
      const warn = (code: string, message: string, relatedExtensionId?: string) =>
        warnings.push({ code, message, extensionId, bindingId, relatedExtensionId });
      if (seen.has(bindingId)) warn('RUNTIME_DUPLICATE_BINDING', `绑定 id 重复：${bindingId}`);
      seen.add(bindingId);
      const covered = views.filter(({ id }) => !viewId || id === viewId);
      if (covered.length === 0) warn('RUNTIME_VIEW_NOT_FOUND', `绑定 view 不属于扩展：${viewId || '(all)'}`);
      for (const view of covered) {
        const place = nodeId || view.interactionId;
        if (view.slot !== 'interaction') {
          if (nodeId) warn('RUNTIME_NODE_NOT_ALLOWED', `${view.slot} 视图不接受 nodeId`);
        } else if (enabled && !(place && nodeIds.has(place))) {
          const message = `启用的交互游戏层必须绑定当前作品的真实交互节点：${place || '(missing)'}`;
          warn('RUNTIME_INTERACTION_NOT_FOUND', message);
        }
        const key = enabled ? slotClaimKey(view, nodeId) : undefined;
        if (key === undefined) continue;
        const holder = holders.get(key);
        if (holder) {
          const message = `独占槽 ${key} 已由 ${holder.extensionId}/${holder.bindingId} 占用；请先停用或移除旧绑定`;
          warn('RUNTIME_SLOT_CONFLICT', message, holder.extensionId);
        } else {
          holders.set(key, { extensionId, bindingId });
        }
      }
    }
  };

  const ordinary = (snapshot.runtimeExtensions ?? []).filter(({ enabled }) => enabled !== false);
  // A layer that is off keeps its settings and claims nothing.
  const official = (snapshot.officialExtensions ?? []).map(({ id, enabled, bindings }) => ({
    id,
    bindings: enabled === false ? bindings.map((binding) => ({ ...binding, enabled })) : bindings,
    views: getOfficialExtension(id)?.views,
  }));
  const isChanged = ({ id }: { id: string }) => Number(id === changed);
  for (const { id, views, bindings } of [...ordinary, ...official].toSorted((a, b) => isChanged(a) - isChanged(b))) {
    if (views) inspect(id, views, bindings);
    else {
      const message = `官方扩展 ${id} 不在当前宿主目录中`;
      warnings.push({ code: 'RUNTIME_OFFICIAL_CATALOG_MISSING', message, extensionId: id });
    }
  }
  return warnings;
}

/**
 * Refuses a change of an extension's mounts only for new errors. Older ones must not block it: for example, a node may
 * have been deleted while a view was mounted on it.
 */
export function validateChange(
  snapshot: PloqSnapshot,
  extensionId: string,
  knownWarnings: readonly ExtensionWarning[],
): void {
  const keyOf = ({ code, message, bindingId }: ExtensionWarning) => JSON.stringify([code, message, bindingId]);
  const known = new Set(knownWarnings.map(keyOf));
  const warnings = inspectManaged(snapshot, extensionId).filter(
    (warning) =>
      (warning.extensionId === extensionId || warning.relatedExtensionId === extensionId) && !known.has(keyOf(warning)),
  );
  const { bindings } = findManaged(snapshot, extensionId).extension;
  const isActive = (bindingId?: string) => bindings.some(({ id, enabled }) => enabled && id === bindingId);
  const blocking = warnings.find(
    ({ code, bindingId }) =>
      code === 'RUNTIME_DUPLICATE_BINDING' || code === 'RUNTIME_SLOT_CONFLICT' || isActive(bindingId),
  );
  if (blocking) throw new StudioApiError(blocking.code, blocking.message, { warnings });
}

/** Checks a binding's node. An interaction view may be set up without a node, but not switched on. */
export function assertBindingTarget(
  { slot }: PloqExtensionView,
  { nodeId, enabled }: PloqExtensionBinding,
  nodeIds: ReadonlySet<string>,
): void {
  if (slot !== 'interaction') {
    if (nodeId) throw new StudioApiError('RUNTIME_NODE_NOT_ALLOWED', `${slot} 视图不接受 nodeId`);
    return;
  }
  if (enabled === false || (nodeId && nodeIds.has(nodeId))) return;
  const message = nodeId
    ? `交互游戏层绑定的节点 ${nodeId} 不是本作品里的交互节点。请先选一个真实交互节点再启用；调试配置不需要绑定节点。`
    : '交互游戏层要启用必须先选一个本作品的交互节点。仅在预览里调参数不需要绑定节点。';
  throw new StudioApiError('RUNTIME_INTERACTION_NOT_FOUND', message);
}

/** Settings of a button that the studio itself edits, so extensions needn't declare them. */
const RESERVED_HUD_KEYS: readonly string[] = ['style'];

/** Removes settings that the view's own schema lacks, and throws on new values that don't fit their declaration. */
export function sanitizeBindingConfig(
  snapshot: PloqSnapshot,
  managed: ManagedExtension,
  binding: PloqExtensionBinding,
): { binding: PloqExtensionBinding; undeclared: string[] } {
  const { viewConfigSchemas, configSchema } = managed.definition;
  const { viewId = '', config, nodeId } = binding;
  const ofView = viewConfigSchemas && Object.hasOwn(viewConfigSchemas, viewId) ? viewConfigSchemas[viewId] : {};
  const schema: ConfigSchema = (viewConfigSchemas ? ofView : configSchema) ?? {};
  const isHudItem = managed.definition.views.some(({ id, slot }) => id === viewId && slot === 'hudItem');
  const isReserved = (key: string) => isHudItem && RESERVED_HUD_KEYS.includes(key);
  const isKept = (key: string) => !viewConfigSchemas || Object.hasOwn(schema, key) || isReserved(key);

  const kept = Object.entries(config).filter(([key]) => isKept(key));
  const stored = managed.extension.bindings.find(({ id }) => id === binding.id)?.config ?? {};
  const isNew = ([key, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(stored[key]);
  const choices = configOptionChoices(normalizedInteractionNode(snapshot, nodeId));
  try {
    validateRuntimeConfig(schema, Object.fromEntries(kept.filter((entry) => isNew(entry) && !isReserved(entry[0]))), {
      // Accepts stored values too, so that authors can correct rows one by one after deleting a branch.
      optionChoices: choices.length > 0 ? [...choices, ...storedCells(stored)] : [],
    });
  } catch (error) {
    const message = `${managed.extension.id}/${binding.id}：${(error as Error).message}`;
    throw new StudioApiError('RUNTIME_CONFIG_INVALID', message);
  }
  return {
    binding: { ...binding, config: structuredClone(Object.fromEntries(kept)) },
    undeclared: Object.keys(config).filter((key) => !isKept(key)),
  };
}

function storedCells(config: Record<string, unknown>) {
  return Object.values(config)
    .flatMap((value): unknown[] => (Array.isArray(value) ? value : []))
    .flatMap((row) => Object.values(row ?? {}))
    .flatMap((cell) => (typeof cell === 'string' ? [{ value: cell, label: cell }] : []));
}
