/** Builds the record of a compiled extension, without the mounts and settings that the work has for it. */
import { formatSchemaIssues, inChinese, type PloqRuntimeExtension, PloqRuntimeExtensionSchema } from '#schema';
import { readRuntimeArtifactViews } from '#studio/extensibility/compile/viewDeclarations.ts';
import type { RuntimeArtifactRequest } from '#studio/extensibility/workspace/registry.ts';
import { jsonDigest } from '#studio/state/files/assetFiles.ts';
import { type SourceArchive, sourceText } from '#studio/state/files/extensionSources.ts';
import { readRuntimeManifest, type RuntimeManifest } from '#studio/state/files/runtimeManifest.ts';

/** Reads the manifest from the collected sources. Throws if its id, entry or capabilities aren't those compiled. */
export function readArchivedManifest({ files }: SourceArchive, request: RuntimeArtifactRequest): RuntimeManifest {
  const text = sourceText(files, 'manifest.json');
  if (text === null) throw new Error('运行扩展完整源码缺少 manifest.json');
  const manifest = readRuntimeManifest(JSON.parse(text));
  const { entry, capabilities = [] } = manifest.runtime;
  const compiled = request.manifest.runtime;
  if (manifest.id !== request.extensionId || entry !== compiled.entry) {
    throw new Error('运行扩展编译期间清单已变化，请重新编译');
  }
  if (JSON.stringify(capabilities) !== JSON.stringify(compiled.capabilities ?? [])) {
    throw new Error('运行扩展编译期间能力声明已变化，请重新编译');
  }
  if (sourceText(files, entry) === null) throw new Error('运行扩展完整源码缺少 runtime.entry');
  return manifest;
}

export async function buildRecord(
  { artifact, source: channel }: Pick<RuntimeArtifactRequest, 'artifact' | 'source'>,
  { id, version = '0.0.0', runtime }: RuntimeManifest,
  { directory, files }: SourceArchive,
): Promise<PloqRuntimeExtension> {
  const { code, css } = artifact;
  const { entry, ...declared } = runtime;
  const written = {
    ...declared,
    id,
    version,
    code,
    css,
    digest: await jsonDigest({ code, css }),
    // The entry's own declarations take precedence over those in the manifest.
    configSchema: Object.keys(artifact.configSchema).length > 0 ? artifact.configSchema : runtime.configSchema,
    viewConfigSchemas: artifact.viewConfigSchemas ?? runtime.viewConfigSchemas,
    viewResultVariables: artifact.viewResultVariables ?? runtime.viewResultVariables,
    views: readRuntimeArtifactViews(files[entry]!.content, id),
    source: { channel, entry, directory, files, digest: await jsonDigest(files) },
  };
  const { data, error } = PloqRuntimeExtensionSchema.safeParse(written, inChinese);
  if (!data) throw new Error(formatSchemaIssues(error));
  const { source, ...record } = data;
  // Undefined members are removed, as in a record that was read from the disk. Else the two might not compare equal.
  return { ...(JSON.parse(JSON.stringify(record)) as typeof record), source };
}
