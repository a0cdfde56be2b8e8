/** Visits the media in the settings of extension views: "asset" fields, and the picture of a button. */
import { getOfficialExtension, popupSurface } from '#core';
import {
  ASSET_REFERENCE,
  isPlainObject,
  type PloqExtensionBinding,
  type PloqOfficialExtension,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';
import type { ReferenceVisitor } from './assetReferences.ts';

type Config = PloqExtensionBinding['config'];
type Extension = PloqRuntimeExtension | PloqOfficialExtension;

/** Visits the settings of one view. With `isInUse`, a button's picture is skipped if the button doesn't show it. */
export function visitSettingAssets(
  extension: Extension,
  { config, viewId = '' }: Pick<PloqExtensionBinding, 'config' | 'viewId'>,
  visit: ReferenceVisitor,
  { isInUse = false } = {},
): Config {
  const visitValue = (value: unknown) =>
    typeof value === 'string' && value.trim() ? (visit(value.trim()) ?? value) : value;
  const definition = 'source' in extension ? extension : getOfficialExtension(extension.id);
  const schema = definition?.viewConfigSchemas?.[viewId] ?? definition?.configSchema ?? {};
  // The extension's own files are exported with its declared assets and its code. Any other file belongs to the work.
  const isOwnFile = (value: string) =>
    'source' in extension && (Object.hasOwn(extension.assets, value) || Object.hasOwn(extension.source.files, value));
  const fields = Object.entries(config).map(([key, value]) => {
    if (key === 'style' && isPlainObject(value) && (!isInUse || value.mode === 'texture')) {
      return [key, withFields(value, { texture: visitValue(value.texture) })];
    }
    // Skip fields named like references: `walkAssetIdFields` visits them.
    const field = schema[key];
    const isChosen = field?.type === 'asset' && value !== field.default && !isOwnFile(String(value));
    return [key, isChosen && !ASSET_REFERENCE.test(key) ? visitValue(value) : value];
  });
  return withFields(config, Object.fromEntries(fields));
}

/** Whether the extension can open this view as a page without a binding. The page then has the view's own settings. */
const isOpenable = ({ enabled, bindings, views }: PloqRuntimeExtension, viewId: string): boolean =>
  enabled &&
  bindings.some((binding) => binding.enabled) &&
  views.some((view) => view.id === viewId && popupSurface(view) !== undefined);

/** Visits the settings of all extension views. With `isInUse`, views that never appear are skipped. */
export function visitExtensionSettingAssets(
  snapshot: PloqSnapshot,
  visit: ReferenceVisitor,
  options: { isInUse?: boolean } = {},
): PloqSnapshot {
  const { isInUse = false } = options;
  const visitBindings = (extension: Extension) =>
    mapChanged(extension.bindings, (binding) =>
      isInUse && !(extension.enabled && binding.enabled)
        ? binding
        : withFields(binding, { config: visitSettingAssets(extension, binding, visit, options) }),
    );

  const { runtimeExtensions, officialExtensions } = snapshot;
  return withFields(snapshot, {
    runtimeExtensions:
      runtimeExtensions &&
      mapChanged(runtimeExtensions, (extension) => {
        const settings = Object.entries(extension.viewConfigs).filter(([id]) => !isInUse || isOpenable(extension, id));
        const visited = settings.map(([viewId, config]) => [
          viewId,
          visitSettingAssets(extension, { config, viewId }, visit),
        ]);
        return withFields(extension, {
          bindings: visitBindings(extension),
          viewConfigs: withFields(extension.viewConfigs, Object.fromEntries(visited)),
        });
      }),
    officialExtensions:
      officialExtensions &&
      mapChanged(officialExtensions, (record) => withFields(record, { bindings: visitBindings(record) })),
  });
}
