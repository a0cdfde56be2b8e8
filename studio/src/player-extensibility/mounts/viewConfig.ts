/** Reads the settings that a runtime extension declares for its views, and their stored values. */
import { z } from 'zod';
import { type PloqRuntimeExtension, readExtensionManifest } from '#schema';
import { defaultConfigFromSchema, type ExtensionConfigField, normalizeConfigFields } from './configFields.ts';

type Manifest = Record<string, unknown>;
type Sources = Pick<PloqRuntimeExtension, 'source'>;
type Declarations = Sources & Pick<PloqRuntimeExtension, 'views' | 'configSchema' | 'viewConfigSchemas'>;

const asMap = (value: unknown): Manifest | undefined => z.record(z.string(), z.unknown()).safeParse(value).data;

const readManifestRuntime = (extension: Sources) => asMap(readExtensionManifest(extension)?.runtime);

/** Records of older studios lack the declarations, so these are read from the manifest. */
function resolveViewConfigSchemas(extension: Declarations): unknown {
  return extension.viewConfigSchemas ?? readManifestRuntime(extension)?.viewConfigSchemas;
}

function resolveExtensionConfigSchema(extension: Declarations): unknown {
  if (Object.keys(extension.configSchema ?? {}).length > 0) return extension.configSchema;
  return readManifestRuntime(extension)?.configSchema ?? readExtensionManifest(extension)?.configSchema;
}

/** Reads a view's schema. An extension-wide schema counts only if the extension has a single view. */
function readRawConfigSchema(extension: Declarations, viewId: string): unknown {
  const ofViews = resolveViewConfigSchemas(extension);
  if (ofViews === undefined) return extension.views.length > 1 ? undefined : resolveExtensionConfigSchema(extension);
  const schemas = asMap(ofViews) ?? {};
  return Object.hasOwn(schemas, viewId) ? schemas[viewId] : undefined;
}

export function readExtensionConfigSchema(extension: Declarations, viewId: string): ExtensionConfigField[] {
  return normalizeConfigFields(readRawConfigSchema(extension, viewId));
}

/** The settings with which a new mount of the view starts. */
export function viewConfigFor(
  extension: Declarations & Pick<PloqRuntimeExtension, 'viewConfigs'>,
  viewId: string,
): Record<string, unknown> {
  const stored = extension.viewConfigs ?? {};
  const defaults = defaultConfigFromSchema(readExtensionConfigSchema(extension, viewId));
  return { ...defaults, ...(Object.hasOwn(stored, viewId) && structuredClone(stored[viewId])) };
}

export const hasViewConfigSchemas = (extension: Declarations): boolean =>
  resolveViewConfigSchemas(extension) !== undefined;
