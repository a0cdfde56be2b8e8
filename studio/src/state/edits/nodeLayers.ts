/** Copies and restores a node's layers: games and the like that extensions add to interaction nodes. */
import { defaultOfficialBindingsFor, getOfficialExtension, materializeOfficialCatalogDefaults } from '#core';
import {
  type ConfigField,
  isPlainObject,
  type PloqExtensionBinding,
  type PloqOfficialExtension,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { visitSettingAssets } from '../export/extensionSettings.ts';
import { mapChanged, withFields } from './records.ts';

export interface NodeLayer {
  extensionId: string;
  binding: PloqExtensionBinding;
  /** Files named in the settings: `chosen` is the name there, `assetId` the name after later renames. */
  files?: { chosen: string; assetId: string }[];
}

type Extension = PloqRuntimeExtension | PloqOfficialExtension;

const extensionsOf = ({ runtimeExtensions = [], officialExtensions = [] }: PloqSnapshot): Extension[] => [
  ...runtimeExtensions,
  ...officialExtensions,
];

export const layersOfNodes = (work: PloqSnapshot, nodeIds: ReadonlySet<string>): NodeLayer[] =>
  extensionsOf(work).flatMap((extension) =>
    extension.bindings
      .filter(({ nodeId }) => nodeId && nodeIds.has(nodeId))
      .map((binding) => ({ extensionId: extension.id, binding, files: filesOf(extension, binding) })),
  );

function filesOf(extension: Extension, binding: PloqExtensionBinding): NodeLayer['files'] {
  const files = new Set<string>();
  visitSettingAssets(extension, binding, (file) => void files.add(file));
  return [...files].map((file) => ({ chosen: file, assetId: file }));
}

/** Whether the work can show the layer: its extension is official, or the work has it. */
export const canMount = (work: PloqSnapshot, { extensionId }: NodeLayer): boolean =>
  getOfficialExtension(extensionId) !== undefined || extensionsOf(work).some(({ id }) => id === extensionId);

/** Adds layers to the work. A layer replaces the record that has its id. */
export function withLayers(work: PloqSnapshot, layers: readonly NodeLayer[]): PloqSnapshot {
  const mount = <T extends Extension>(extension: T): T => {
    const mounted = layers
      .filter(({ extensionId }) => extensionId === extension.id)
      .map(({ binding, files = [] }) => {
        const newNames = new Map(files.map(({ chosen, assetId }) => [chosen, assetId]));
        const config = visitSettingAssets(extension, binding, (file) => newNames.get(file));
        return withFields(binding, { config });
      });
    const others = extension.bindings.filter(({ id }) => !mounted.some((binding) => binding.id === id));
    return mounted.length > 0 ? { ...extension, bindings: [...others, ...mounted] } : extension;
  };
  const recorded = new Set(extensionsOf(work).map(({ id }) => id));
  const unrecorded = [...new Set(layers.map(({ extensionId }) => extensionId))].flatMap((id) => {
    const definition = recorded.has(id) ? undefined : getOfficialExtension(id);
    const bindings = definition && defaultOfficialBindingsFor(definition);
    return bindings ? { id, version: definition.version, enabled: true, bindings } : [];
  });
  const { runtimeExtensions, officialExtensions = [] } = work;
  return withFields(work, {
    runtimeExtensions: runtimeExtensions && mapChanged(runtimeExtensions, mount),
    officialExtensions:
      unrecorded.length > 0
        ? materializeOfficialCatalogDefaults([...officialExtensions, ...unrecorded].map(mount))
        : work.officialExtensions && mapChanged(officialExtensions, mount),
  });
}

type ExitIds = ReadonlyMap<string, string>;

/** Copies a layer for the copy of its node, whose exits have new ids. */
export function copyLayer(
  work: PloqSnapshot,
  layer: NodeLayer,
  ids: Pick<PloqExtensionBinding, 'id' | 'nodeId'>,
  exitIds: ExitIds,
): NodeLayer {
  const { extensionId, binding } = layer;
  const extension = work.runtimeExtensions?.find(({ id }) => id === extensionId) ?? getOfficialExtension(extensionId);
  const schema = extension?.viewConfigSchemas?.[binding.viewId ?? ''] ?? extension?.configSchema ?? {};
  const config = Object.entries(binding.config).map(([name, value]) => [
    name,
    followExits(value, schema[name], exitIds),
  ]);
  return { ...layer, binding: { ...binding, ...ids, config: Object.fromEntries(config) } };
}

/** Replaces exit ids in a setting, but only in fields that may hold them: a text may look like an id by chance. */
function followExits(value: unknown, field: ConfigField | undefined, exitIds: ExitIds): unknown {
  if (!field || field.type === 'host') return renameExits(value, exitIds);
  if (field.type !== 'table' || !Array.isArray(value)) return value;
  const exitColumns = new Set(field.columns.flatMap(({ key, type }) => (type === 'option' ? key : [])));
  return value.map((row: object) =>
    Object.fromEntries(
      Object.entries(row).map(([key, cell]) => [key, exitColumns.has(key) ? renameExits(cell, exitIds) : cell]),
    ),
  );
}

/** Replaces exit ids in values and keys. A value that is stored under an exit's id stays as it is. */
function renameExits(value: unknown, exitIds: ExitIds): unknown {
  if (typeof value === 'string') return exitIds.get(value) ?? value;
  if (Array.isArray(value)) return value.map((item) => renameExits(item, exitIds));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => {
      const newId = exitIds.get(key);
      return newId ? [newId, inner] : [key, renameExits(inner, exitIds)];
    }),
  );
}
