/** The media that the settings of extension views name: "asset" fields, and the picture of a button. */
import { getOfficialExtension } from '#core';
import {
  ASSET_REFERENCE,
  type ConfigSchema,
  isPlainObject,
  type PloqExtensionBinding,
  type PloqSnapshot,
} from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';
import type { ReferenceVisitor } from './assetReferences.ts';

type Config = PloqExtensionBinding['config'];

interface Schemas {
  configSchema?: ConfigSchema | undefined;
  viewConfigSchemas?: Readonly<Record<string, ConfigSchema>> | undefined;
}

/** With `isInUse`, what is switched off or only a template is left out. */
export function visitExtensionSettingAssets(
  snapshot: PloqSnapshot,
  visit: ReferenceVisitor,
  { isInUse = false } = {},
): PloqSnapshot {
  const visitValue = (value: unknown) =>
    typeof value === 'string' && value.trim() ? (visit(value.trim()) ?? value) : value;

  const configVisitor =
    (schemas: Schemas | undefined, isOwnFile: (value: string) => boolean) =>
    (config: Config, viewId = ''): Config => {
      const schema = schemas?.viewConfigSchemas?.[viewId] ?? schemas?.configSchema ?? {};
      const fields = Object.entries(config).map(([key, value]) => {
        if (key === 'style' && isPlainObject(value) && (!isInUse || value.mode === 'texture')) {
          return [key, withFields(value, { texture: visitValue(value.texture) })];
        }
        // Fields that are named for assets are visited with the rest of the work.
        const field = schema[key];
        const isChosen = field?.type === 'asset' && value !== field.default && !isOwnFile(String(value));
        return [key, isChosen && !ASSET_REFERENCE.test(key) ? visitValue(value) : value];
      });
      return withFields(config, Object.fromEntries(fields));
    };

  const visitBindings = (
    { enabled, bindings }: { enabled: boolean; bindings: PloqExtensionBinding[] },
    visitConfig: ReturnType<typeof configVisitor>,
  ) =>
    mapChanged(bindings, (binding) =>
      isInUse && !(enabled && binding.enabled)
        ? binding
        : withFields(binding, { config: visitConfig(binding.config, binding.viewId) }),
    );

  const { runtimeExtensions, officialExtensions } = snapshot;
  return withFields(snapshot, {
    runtimeExtensions:
      runtimeExtensions &&
      mapChanged(runtimeExtensions, (extension) => {
        // Its own files travel with its declared assets and its code. Any other one is the work's.
        const { assets, source } = extension;
        const isOwnFile = (value: string) => Object.hasOwn(assets, value) || Object.hasOwn(source.files, value);
        const visitConfig = configVisitor(extension, isOwnFile);
        const templates = isInUse ? [] : Object.entries(extension.viewConfigs);
        const visited = templates.map(([viewId, config]) => [viewId, visitConfig(config, viewId)]);
        return withFields(extension, {
          bindings: visitBindings(extension, visitConfig),
          viewConfigs: withFields(extension.viewConfigs, Object.fromEntries(visited)),
        });
      }),
    officialExtensions:
      officialExtensions &&
      mapChanged(officialExtensions, (record) => {
        const visitConfig = configVisitor(getOfficialExtension(record.id), () => false);
        return withFields(record, { bindings: visitBindings(record, visitConfig) });
      }),
  });
}
