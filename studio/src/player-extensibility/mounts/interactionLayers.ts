/** Lists the game layers of an interaction: the extension views that are mounted on it. */
import { getOfficialExtension } from '#core';
import { type ConfigSchema, type PloqExtensionBinding, type PloqSnapshot, runtimeExtensionDisplayName } from '#schema';
import { resolveBindingView } from './nodeMounts.ts';
import { findSlotOccupiers, resolveOfficialView } from './occupancy.ts';
import { readExtensionConfigSchema } from './viewConfig.ts';

/**
 * One row in the list of a node's game layers. The fields come from two sides: the view's
 * definition gives the name, help and settings declaration, and the binding gives the stored
 * values and its own id.
 */
export interface InteractionLayer {
  extensionId: string;
  viewId: string;
  bindingId: string;
  kind: 'official' | 'ordinary';
  name: string;
  status: 'mounted' | 'unmounted' | 'conflict';
  config: PloqExtensionBinding['config'];
  help?: string;
  /** The declared settings; absent when there are none. */
  schema?: ConfigSchema;
}

/**
 * The part that differs between official and ordinary extensions. `layersOf` adds the other four
 * fields in the same way for both.
 */
type LayerOfBinding = Omit<InteractionLayer, 'extensionId' | 'bindingId' | 'status' | 'config'>;

/** Lists a node's layers, official ones first. If a view has several bindings there, the first one counts. */
export function listInteractionLayers(snapshot: PloqSnapshot | undefined, nodeId: string): InteractionLayer[] {
  if (!snapshot) return [];
  const claims = findSlotOccupiers(snapshot, 'interaction', nodeId);
  const layersOf = (
    { id, enabled, bindings }: { id: string; enabled: boolean; bindings: readonly PloqExtensionBinding[] },
    describe: (binding: PloqExtensionBinding) => LayerOfBinding | undefined,
  ) => {
    const layers = new Map<string, InteractionLayer>();
    // Views of the same extension are no rivals to each other here; only a claim by another
    // extension counts.
    const hasRival = claims.some(({ extensionId }) => extensionId !== id);
    // The order of the cases matters. An extension that is off is "unmounted" whatever else is
    // there. After that a rival decides before the binding's own switch, so a binding that is off
    // still reads "conflict" while another extension holds the node.
    const statusOf = (binding: PloqExtensionBinding) =>
      enabled === false ? 'unmounted' : hasRival ? 'conflict' : binding.enabled ? 'mounted' : 'unmounted';
    for (const binding of bindings.filter((other) => other.nodeId === nodeId)) {
      const layer = describe(binding);
      if (!layer || layers.has(layer.viewId)) continue;
      const { id: bindingId, config } = binding;
      // `config` is the very object in the snapshot, so callers must not change it in place.
      layers.set(layer.viewId, { ...layer, extensionId: id, bindingId, status: statusOf(binding), config });
    }
    return [...layers.values()];
  };

  const { officialExtensions = [], runtimeExtensions = [] } = snapshot;
  return [
    ...officialExtensions.flatMap((record) =>
      layersOf(record, (binding) => {
        const definition = getOfficialExtension(record.id);
        const view = definition && resolveOfficialView(definition, binding, 'interaction');
        // Skips a record whose id the official catalogue lacks, and a binding that leads to no
        // interaction view.
        if (!view) return undefined;
        // The most specific declaration wins: the view's own, then the one listed for the view,
        // then the extension's. An empty object also ends the search, and `withFields` then leaves
        // `schema` out.
        const schema = view.inspectorSchema ?? definition.viewConfigSchemas?.[view.id] ?? definition.configSchema;
        return {
          kind: 'official',
          name: definition.name,
          viewId: view.id,
          help: view.help,
          ...withFields(schema),
        };
      }),
    ),
    ...runtimeExtensions.flatMap((extension) =>
      layersOf(extension, (binding) => {
        const view = resolveBindingView(extension, binding);
        if (view?.slot !== 'interaction') return undefined;
        const schema = readViewSchema(extension, view.id);
        const name = runtimeExtensionDisplayName(extension);
        return { kind: 'ordinary', name, viewId: view.id, help: view.help, ...withFields(schema) };
      }),
    ),
  ];
}

const withFields = (schema: ConfigSchema) => (Object.keys(schema).length > 0 ? { schema } : {});

/**
 * Turns the list of fields into a record: `[{ key: 'speed', type: 'number' }]` becomes `{ speed: {
 * type: 'number' } }`. If a key occurs twice, the later field wins.
 */
export function readViewSchema(...[extension, viewId]: Parameters<typeof readExtensionConfigSchema>): ConfigSchema {
  return Object.fromEntries(readExtensionConfigSchema(extension, viewId).map(({ key, ...field }) => [key, field]));
}
