/** Carries an extension's bindings and settings over to its newly compiled record. */
import {
  isPlainObject,
  type PloqExtensionBinding,
  type PloqExtensionView,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { projectAssetContentKey } from '#studio/state/files/assetFiles.ts';
import { interactionNodeIds } from '../mounts/nodeMounts.ts';
import { activeSlotOwners } from '../mounts/occupancy.ts';
import { slotClaimKey, slotLabelOf } from '../mounts/slots.ts';

interface BindingDiagnostic {
  code: 'RUNTIME_BINDING_DISABLED';
  bindingId: string;
  message: string;
}

export interface CarriedOver {
  record: PloqRuntimeExtension;
  /** The new paths of renamed files, by their old ones. */
  renames: Map<string, string>;
  diagnostics: BindingDiagnostic[];
}

/** A binding, and the reason why it can't be switched on, if there is one. */
type Verdict = [binding: PloqExtensionBinding, obstacle: string | undefined];

export const firstBindingId = (extensionId: string): string => `runtime:${extensionId}`;

export function carryOver(
  compiled: PloqRuntimeExtension,
  earlier: PloqRuntimeExtension | undefined,
  snapshot: PloqSnapshot,
): CarriedOver {
  const { bindings, viewConfigs, diagnostics } = reconcileBindings(earlier, compiled, snapshot);
  const renames = detectAssetRenames(earlier?.assets ?? {}, compiled.assets);
  // The folder's watcher recompiles sources that the agent has saved. They keep the agent's channel.
  const isEcho =
    compiled.source.channel === 'dev' &&
    earlier?.source.channel === 'agent' &&
    earlier.source.digest === compiled.source.digest;
  const record = {
    ...compiled,
    enabled: earlier?.enabled ?? true,
    bindings: bindings.map((binding) => ({ ...binding, config: migrateAssetRefs(binding.config, renames) })),
    viewConfigs: migrateAssetRefs(viewConfigs, renames),
    source: isEcho ? earlier.source : compiled.source,
  };
  return { record, renames, diagnostics };
}

function reconcileBindings(
  earlier: PloqRuntimeExtension | undefined,
  compiled: PloqRuntimeExtension,
  snapshot: PloqSnapshot,
) {
  const viewConfigs = { ...earlier?.viewConfigs };
  const nodeIds = interactionNodeIds(snapshot);
  const keep = (before: PloqRuntimeExtension) =>
    before.bindings.flatMap((binding): Verdict[] => {
      const views = viewsOf(binding, compiled.views);
      // An interaction view's binding that is off and has no node only stores settings. They move to `viewConfigs`,
      // unless the view has settings there.
      const standsFor = binding.enabled || binding.nodeId ? [] : views.filter(isInteraction);
      if (standsFor.length === 0) return [[binding, findObstacle(binding, before.views, views, nodeIds)]];
      if (Object.keys(binding.config).length > 0) for (const { id } of standsFor) viewConfigs[id] ??= binding.config;
      return [];
    });
  const verdicts = earlier ? keep(earlier) : firstBindings(compiled, snapshot);
  return {
    viewConfigs,
    bindings: verdicts.map(([binding, obstacle]) => (obstacle ? { ...binding, enabled: false } : binding)),
    // A binding that was off before isn't reported again, or every compile would repeat the message.
    diagnostics: verdicts.flatMap(([{ id: bindingId, enabled }, message]): BindingDiagnostic[] =>
      message && enabled ? [{ code: 'RUNTIME_BINDING_DISABLED', bindingId, message }] : [],
    ),
  };
}

const isInteraction = ({ slot }: PloqExtensionView) => slot === 'interaction';

const viewsOf = ({ viewId }: PloqExtensionBinding, views: readonly PloqExtensionView[]) =>
  views.filter(({ id }) => !viewId || id === viewId);

/** Binds a new extension's views that need no node. A binding is off if its place is taken. */
function firstBindings({ id: extensionId, views }: PloqRuntimeExtension, snapshot: PloqSnapshot): Verdict[] {
  const owners = activeSlotOwners(snapshot, extensionId);
  return views
    .filter((view) => !isInteraction(view))
    .map((view, index) => {
      const id = firstBindingId(extensionId) + (index > 0 ? `:${view.id}` : '');
      const key = slotClaimKey(view);
      const owner = key === undefined ? undefined : owners.get(key);
      if (key !== undefined && !owner) owners.set(key, { extensionId, bindingId: id, viewId: view.id });
      const obstacle = owner && `「${slotLabelOf(view.slot)}」已由 ${owner.extensionId} 占用`;
      return [{ id, viewId: view.id, config: {}, enabled: true }, obstacle];
    });
}

function findObstacle(
  binding: PloqExtensionBinding,
  earlierViews: readonly PloqExtensionView[],
  views: readonly PloqExtensionView[],
  nodeIds: ReadonlySet<string>,
): string | undefined {
  const { viewId, nodeId } = binding;
  const isStillThere = (before: PloqExtensionView) =>
    views.some(
      (view) =>
        view.id === before.id &&
        view.slot === before.slot &&
        (!isInteraction(view) || Boolean(nodeId) || view.interactionId === before.interactionId),
    );
  const areAllThere = viewsOf(binding, earlierViews).every(isStillThere);
  if (views.length === 0 && (viewId || !areAllThere)) return '绑定视图已删除';
  if (!areAllThere) return '绑定视图已删除、槽位或默认目标已改变';
  const fits = (view: PloqExtensionView) =>
    isInteraction(view) ? nodeIds.has(nodeId || (view.interactionId ?? '')) : !nodeId;
  return views.every(fits) ? undefined : '绑定节点不存在或与视图槽位不兼容';
}

type AssetMap = PloqRuntimeExtension['assets'];

/** Finds renamed files. A missing file counts as renamed when exactly one new file has its content. */
function detectAssetRenames(oldAssets: AssetMap, newAssets: AssetMap): Map<string, string> {
  const only = (assets: AssetMap, others: AssetMap) =>
    Object.entries(assets)
      .filter(([path]) => !Object.hasOwn(others, path))
      .map(([path, assetId]) => ({ path, content: projectAssetContentKey(assetId) }));
  const added = only(newAssets, oldAssets);
  return new Map(
    only(oldAssets, newAssets).flatMap(({ path, content }) => {
      const twins = added.filter((other) => content !== null && other.content === content);
      return twins.length === 1 ? [[path, twins[0]!.path]] : [];
    }),
  );
}

/** Replaces old file paths in settings, at any depth. A path within a longer text is left alone, and so are keys. */
function migrateAssetRefs<Value>(value: Value, renames: ReadonlyMap<string, string>): Value {
  const migrate = (member: unknown): unknown => {
    if (typeof member === 'string') return renames.get(member) ?? member;
    if (Array.isArray(member)) return member.map(migrate);
    if (!isPlainObject(member)) return member;
    return Object.fromEntries(Object.entries(member).map(([key, inner]) => [key, migrate(inner)]));
  };
  return migrate(value) as Value;
}
