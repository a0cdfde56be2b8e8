/** Prepares a work's runtime extensions for an export: minified, and without their sources. */
import {
  findAssetInAnyTree,
  isPlainObject,
  type PloqRuntimeExtension,
  PloqRuntimeExtensionsSchema,
  type PloqSnapshot,
  withoutSources,
} from '#schema';
import type { DependencyReader } from '#studio/state/export/extensionRelease.ts';
import { jsonDigest } from '#studio/state/files/assetFiles.ts';
import { sourceText } from '#studio/state/files/extensionSources.ts';
import { compileRuntimeExtension } from './runtimeBundle.ts';

/**
 * Without a `dependencyReader`, or where it gives null, packages are read from the record's own
 * files.
 */
interface ReleaseOptions {
  dependencyReader?: DependencyReader;
}

/**
 * Leaves the given snapshot as it is and returns a copy that holds only the enabled extensions, in
 * their old order. One extension that fails to compile rejects the whole export.
 */
export async function prepareStandaloneRuntimeExtensions(
  snapshot: PloqSnapshot,
  options: ReleaseOptions = {},
): Promise<PloqSnapshot> {
  // All records are validated before the disabled ones are dropped, so an invalid disabled record
  // also stops the export.
  const enabled = PloqRuntimeExtensionsSchema.parse(snapshot.runtimeExtensions).filter((record) => record.enabled);
  assertRuntimeExtensionAssetsInPool(enabled, snapshot);
  const runtimeExtensions = await Promise.all(enabled.map((record) => releaseRuntimeExtension(record, options)));
  return { ...snapshot, runtimeExtensions };
}

function assertRuntimeExtensionAssetsInPool(records: readonly PloqRuntimeExtension[], { resources }: PloqSnapshot) {
  // Collects the missing assets of all records, so that one error names them together. Where both
  // maps have a path, the manifest's id is checked.
  const missing = records.flatMap((record) =>
    Object.entries({ ...record.assets, ...manifestAssets(record) })
      .filter(([, assetId]) => !findAssetInAnyTree(resources, assetId))
      .map(([path, assetId]) => `${record.id}: ${path} → ${assetId}`),
  );
  if (missing.length === 0) return;
  throw new Error(`扩展素材缺失，拒绝打包（manifest.assets 的 assetId 必须存在于作品资源池）：${missing.join('；')}`);
}

function manifestAssets({ source }: PloqRuntimeExtension): Record<string, string> {
  try {
    const assets: unknown = JSON.parse(sourceText(source.files, 'manifest.json') ?? '{}').runtime?.assets;
    return isPlainObject(assets) ? (assets as Record<string, string>) : {};
  } catch {
    // The error is ignored here, since the compile reports an invalid manifest.
    return {};
  }
}

async function releaseRuntimeExtension(
  record: PloqRuntimeExtension,
  { dependencyReader }: ReleaseOptions,
): Promise<PloqRuntimeExtension> {
  const { entry, files } = record.source;
  // Without the source of its entry a record can't be compiled again, so it keeps the code it has.
  if (sourceText(files, entry) === null) return record;
  const read = async (path: string) => sourceText(files, path);
  const { code, css } = await compileRuntimeExtension(entry, read, {
    profile: 'release',
    // The packages of an installed extension are stored in its record, not in the project.
    dependencyReader: async (path) => (await dependencyReader?.(record, path)) ?? read(path),
  });
  const { source } = withoutSources(record);
  // The outer digest covers the new code and styles. The one in `source` covers the files that
  // `withoutSources` leaves, so it has to be computed after that call.
  return {
    ...record,
    code,
    css,
    digest: await jsonDigest({ code, css }),
    source: { ...source, digest: await jsonDigest(source.files) },
  };
}
