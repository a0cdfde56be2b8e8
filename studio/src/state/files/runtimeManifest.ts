/** The manifest of a runtime extension, and the paths inside its folder. */
import {
  assertEngineRangeCompatible,
  type ConfigSchema,
  isPlainObject,
  type PloqExtensionCapability,
  PloqExtensionCapabilitySchema,
  validateConfigSchema,
  validateViewConfigSchemas,
  validateViewResultVariables,
  type ViewConfigSchemas,
  type ViewResultVariables,
} from '#schema';

/**
 * What `readRuntimeManifest` returns. The entry and the keys of `assets` are already normalized,
 * and optional fields that the manifest lacks are left out, not set to undefined.
 */
export interface RuntimeManifest {
  id: string;
  name?: string;
  version?: string;
  runtime: {
    entry: string;
    capabilities?: PloqExtensionCapability[];
    /** Maps paths in the extension's folder to assets of the project. */
    assets: Record<string, string>;
    /** Maps package names to versions. */
    dependencies: Record<string, string>;
    configSchema: ConfigSchema;
    viewConfigSchemas?: ViewConfigSchemas;
    viewResultVariables?: ViewResultVariables;
    engineRange?: string;
    dependencyLock?: string;
  };
}

/** Normalizes a path inside an extension's folder, and throws if it leads out. */
export function normalizeRuntimePath(path: string): string {
  // Refusing the colon keeps out drive letters and URL schemes, and refusing the backslash leaves
  // `/` as the only separator for the loop below.
  if (!path || /[\\:\0?#]/.test(path) || path.startsWith('/')) throw new Error(`非法扩展相对路径：${path}`);
  const kept: string[] = [];
  // `src/./a//../main.ts` becomes `src/main.ts`: the empty part and the dot are dropped, and `..`
  // removes `a`. In `a/../../b` the second `..` finds nothing left to remove, so the path leads
  // out and is refused.
  for (const part of path.split('/')) {
    if (part === '' || part === '.') continue;
    if (part !== '..') kept.push(part);
    else if (kept.pop() === undefined) throw new Error(`不能引用扩展目录之外的文件：${path}`);
  }
  // Reached by paths such as `.` or `a/..`, which stay inside but name the folder itself.
  if (kept.length === 0) throw new Error('扩展入口不能为空');
  return kept.join('/');
}

/**
 * Only undefined counts as a missing table and gives an empty one. A blank value fails the whole
 * table, with its key in the message; accepted values are kept as written, without trimming.
 */
function readStringRecord(value: unknown, label: string): Record<string, string> {
  if (value === undefined) return {};
  if (!isPlainObject(value)) throw new Error(`${label} 必须是字符串映射`);
  for (const [key, text] of Object.entries(value)) {
    if (typeof text !== 'string' || !text.trim()) throw new Error(`${label}["${key}"] 必须是非空字符串`);
  }
  return Object.fromEntries(Object.entries(value)) as Record<string, string>;
}

export function readRuntimeManifest(manifest: unknown): RuntimeManifest {
  if (!isPlainObject(manifest)) throw new Error('扩展清单必须是对象');
  const { id, name, version } = manifest;
  if (typeof id !== 'string' || !id.trim()) throw new Error('runtime 清单缺少 id');
  // A missing or malformed `runtime` is read as empty, so the check of `entry` below reports it.
  const runtime = isPlainObject(manifest.runtime) ? manifest.runtime : {};
  const { entry, engineRange, viewConfigSchemas, viewResultVariables, dependencyLock } = runtime;
  if (typeof entry !== 'string') throw new Error('runtime.entry 必须是相对源码路径');
  const capabilities = readCapabilities(runtime.capabilities);
  // Kept as pairs because the keys are normalized further down. `a.png` and `./a.png` then become
  // one key, and the later one's value stays.
  const assets = Object.entries(readStringRecord(runtime.assets, 'runtime.assets'));
  const dependencies = readStringRecord(runtime.dependencies, 'runtime.dependencies');
  // The type is checked first, so the call below gets either a string or undefined.
  if (engineRange !== undefined && typeof engineRange !== 'string') {
    throw new Error('runtime.engineRange 必须是版本范围字符串');
  }
  assertEngineRangeCompatible(engineRange);
  return {
    id,
    ...(name !== undefined && { name: name as string }),
    ...(version !== undefined && { version: version as string }),
    runtime: {
      entry: normalizeRuntimePath(entry),
      ...(capabilities && { capabilities }),
      assets: Object.fromEntries(assets.map(([path, assetId]) => [normalizeRuntimePath(path), assetId])),
      dependencies,
      configSchema: validateConfigSchema(runtime.configSchema ?? {}),
      ...(viewConfigSchemas !== undefined && { viewConfigSchemas: validateViewConfigSchemas(viewConfigSchemas) }),
      ...(viewResultVariables !== undefined && {
        viewResultVariables: validateViewResultVariables(viewResultVariables),
      }),
      ...(engineRange !== undefined && { engineRange }),
      ...(dependencyLock !== undefined && { dependencyLock: asText(dependencyLock) }),
    },
  };
}

/**
 * Lets a manifest give its dependency lock as text or as a JSON value; the latter is stored as its
 * JSON text.
 */
const asText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

/**
 * A single unsupported entry fails the whole list. Undefined is passed on, so that the caller can
 * leave the field out.
 */
function readCapabilities(value: unknown): PloqExtensionCapability[] | undefined {
  if (value === undefined) return undefined;
  const reading = PloqExtensionCapabilitySchema.array().safeParse(value);
  if (!reading.success) throw new Error('runtime.capabilities 包含不支持的能力');
  return reading.data;
}
