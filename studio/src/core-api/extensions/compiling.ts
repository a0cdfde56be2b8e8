/** Compiles an extension under development, for the player or for the editor. */
import type { CompileProfile } from '#studio/extensibility/compile/runtimeBundle.ts';
import { activateExtension } from '#studio/extensibility/host/activation.ts';
import { getExtensionActivationError, setExtensionActivationOk } from '#studio/extensibility/host/status.ts';
import { EDITOR_ENTRY, sdkTypingsFor } from '#studio/extensibility/lifecycle/creating.ts';
import { parseManifestObject, patchRuntimeManifest } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { trackDevExtension } from '#studio/extensibility/lifecycle/lifecycle.ts';
import {
  agreeToSources,
  awaitsYes,
  grantDevExtensionConsent,
  inCompileOrder,
} from '#studio/extensibility/workspace/consent.ts';
import { EXTENSIONS_DEV_DIR } from '#studio/extensibility/workspace/devState.ts';
import { persistRuntimeArtifact } from '#studio/extensibility/workspace/registry.ts';
import { MANIFEST_FILE } from '#studio/platform/desktopBridge.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';
import { syncRuntimeExtensionAssets } from '#studio/state/files/extensionSources.ts';
import { changeText } from '#studio/state/files/changeText.ts';
import { readRuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { ensureTaskCodeCheckpoint } from '../code-files/checkpoints.ts';
import { carryReading } from '../readings.ts';

interface Job {
  folder: string;
  extensionId: string;
  manifest: Record<string, unknown>;
  profile: CompileProfile;
}

const loadCompilers = () => import('#studio/extensibility/compile/index.ts');
const trimmed = (text: unknown) => (typeof text === 'string' ? text.trim() : '');

/** Compiles a folder, unless a tool has changed it since the author confirmed. */
export async function compileDevExtension(
  folderSlug: string,
  profile: CompileProfile,
  context: StudioExecutionContext,
) {
  const slug = folderSlug.trim();
  if (!slug || /\.\.|[/\\]/.test(slug)) throw new StudioApiError('INVALID_SLUG', '扩展文件夹名称不合法');
  const { projectRoot } = context;
  const folder = `${EXTENSIONS_DEV_DIR}/${slug}`;
  await agreeToSources(projectRoot, folder);
  return inCompileOrder(projectRoot, async () => {
    if (await awaitsYes(projectRoot, folder))
      throw new StudioApiError('EXTENSION_CHANGED', '确认之后源码又被改写，请重新编译');
    const text = await context.fs.readTextFileIfExists(`${folder}/${MANIFEST_FILE}`);
    if (!text) throw new StudioApiError('EXTENSION_NOT_FOUND', `未找到扩展清单: ${folder}/${MANIFEST_FILE}`);
    const manifest = parseManifestObject(text);
    if (!manifest) throw new StudioApiError('INVALID_MANIFEST', 'manifest.json 不是合法 JSON');
    const extensionId = trimmed(manifest.id);
    if (!extensionId) throw new StudioApiError('INVALID_MANIFEST', 'manifest.json 缺少 id');

    const isRuntime = hasRuntimeManifest(manifest);
    await healSdkTypings(folder, isRuntime, context);
    const job = { folder, extensionId, manifest, profile };
    return isRuntime ? compileForPlayer(job, context) : compileForEditor(job, context);
  });
}

async function healSdkTypings(folder: string, isRuntime: boolean, { fs }: StudioExecutionContext): Promise<void> {
  for (const [name, text] of Object.entries(sdkTypingsFor(isRuntime))) {
    await changeText(fs, `${folder}/${name}`, () => text);
  }
}

async function compileForPlayer({ folder, extensionId, manifest, profile }: Job, context: StudioExecutionContext) {
  const { fs, projectRoot } = context;
  const manifestPath = `${folder}/${MANIFEST_FILE}`;
  const { entry, assets: declared } = readRuntimeManifest(manifest).runtime;
  const { assets } = await syncRuntimeExtensionAssets(context, folder, declared);
  await ensureTaskCodeCheckpoint(manifestPath, context);
  const patchManifest = async (fields: object) => {
    const before = await fs.readTextFileIfExists(manifestPath);
    const text = await patchRuntimeManifest(fs, manifestPath, fields);
    carryReading(manifestPath, before, text, context);
    return text;
  };
  // The compiler reads the assets from the manifest file.
  await patchManifest({ assets });

  const { compileRuntimeExtension } = await loadCompilers();
  const artifact = await compileRuntimeExtension(entry, (path) => fs.readTextFileIfExists(`${folder}/${path}`), {
    profile,
  });
  const { dependencies, dependencyLock, configSchema, viewConfigSchemas, viewResultVariables, warnings } = artifact;
  const declarations = { configSchema, viewConfigSchemas, viewResultVariables };
  const text = await patchManifest({ dependencies, dependencyLock, ...declarations });

  const saved = {
    projectRoot,
    extensionId,
    manifest: readRuntimeManifest(parseManifestObject(text) ?? manifest),
    artifact,
  };
  const { bindingId } = await persistRuntimeArtifact({ ...saved, source: 'agent', profile, context });
  setExtensionActivationOk(extensionId);
  const record = context.getSnapshot().runtimeExtensions?.find(({ id }) => id === extensionId);
  const mounted = record?.enabled ? record.bindings.filter(({ enabled }) => enabled) : [];
  for (const warning of warnings) context.log('warn', `运行扩展 ${extensionId}：${warning}`);
  return {
    success: true,
    extensionId,
    main: entry,
    bytes: new TextEncoder().encode(artifact.code + artifact.css).length,
    kind: 'runtime',
    artifact,
    bindingId,
    profile,
    assets: Object.entries(assets).map(([path, assetId]) => ({ path, assetId, url: `game-asset://local/${assetId}` })),
    ...declarations,
    warnings,
    ...(mounted.length > 0 && {
      shownToViewers: mounted.map(({ id, viewId }) => ({ bindingId: id, viewId })),
      hint: '观众现在就会看到 shownToViewers 中的视图；不要的用 extensions_setRuntimeEnabled 按 bindingId 停用',
    }),
  };
}

async function compileForEditor({ folder, extensionId, manifest, profile }: Job, context: StudioExecutionContext) {
  const main = trimmed(manifest.main) || EDITOR_ENTRY;
  const { bundleExtensionEntry } = await loadCompilers();
  const sourceText = await bundleExtensionEntry(main, (path) => context.fs.readTextFileIfExists(`${folder}/${path}`));
  await grantDevExtensionConsent(context.projectRoot, `${context.projectRoot}/${folder}`, { id: extensionId });
  // Throws if the work was closed meanwhile: nothing would deactivate the extension again.
  context.getSnapshot();
  trackDevExtension(context.projectRoot, { id: extensionId, name: trimmed(manifest.name) });
  await activateExtension(extensionId, sourceText);
  const failure = getExtensionActivationError(extensionId);
  if (failure !== undefined)
    throw new StudioApiError('EXTENSION_ACTIVATION_FAILED', `扩展 ${extensionId} 加载失败：${failure}`);
  return {
    success: true,
    extensionId,
    main,
    bytes: sourceText.length,
    profile,
    assets: [],
    configSchema: {},
    warnings: [],
  };
}
