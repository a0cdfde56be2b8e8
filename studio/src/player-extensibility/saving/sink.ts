/** Saves a compiled runtime extension and its sources into the work, keeps its mounts, and writes it to the disk. */
import {
  createEmptyPloqResources,
  findAssetInAnyTree,
  type PloqAssetEntry,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { isDependencyPath } from '#studio/extensibility/compile/modulePaths.ts';
import { compileRuntimeExtension } from '#studio/extensibility/compile/runtimeBundle.ts';
import type {
  RuntimeArtifactRequest,
  RuntimeArtifactSink,
  WorkspaceProvider,
} from '#studio/extensibility/workspace/registry.ts';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { shareUnchanged, withPatch } from '#studio/state/edits/records.ts';
import { classifyProjectAssetKind, isProjectAssetFile, kindRoot } from '#studio/state/files/assetFiles.ts';
import { collectRuntimeArtifactSources, type SourceArchive, sourceText } from '#studio/state/files/extensionSources.ts';
import { registerProjectAsset } from '#studio/state/files/registerAsset.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { followMounts } from '../mounts/commit.ts';
import { carryOver, type CarriedOver, firstBindingId } from './carryOver.ts';
import { collectInstalledRuntimeArtifactSources } from './installedSources.ts';
import { tellOfFirstViews } from './firstViews.ts';
import { followNewId } from './newId.ts';
import { buildRecord, readArchivedManifest } from './record.ts';

/** The saves of one project run one after another. */
export function createRuntimeArtifactSink({ getContext }: { getContext: WorkspaceProvider }): RuntimeArtifactSink {
  const inOrder = createQueues();
  return (request) => inOrder(request.context?.projectRoot ?? '', () => save(request, getContext));
}

async function save(request: RuntimeArtifactRequest, getContext: WorkspaceProvider) {
  const { extensionId, source, context = getContext() } = request;
  if (!context?.projectRoot || !isSameRoot(request.projectRoot || context.projectRoot, context.projectRoot)) {
    throw new StudioApiError('RUNTIME_PROJECT_MISMATCH', '运行扩展没有可写的当前作品上下文');
  }
  const { bundleId } = context.getSnapshot().main.meta;
  const assertSameWork = () => {
    const isOpen = isSameRoot(getContext()?.projectRoot ?? '', context.projectRoot);
    if (isOpen && context.getSnapshot().main.meta.bundleId === bundleId) return;
    throw new StudioApiError('RUNTIME_PROJECT_MISMATCH', '收集源码期间作品已切换，未写入');
  };

  const archive = await (source === 'installed'
    ? collectInstalledRuntimeArtifactSources(extensionId)
    : collectRuntimeArtifactSources(context, extensionId));
  const manifest = readArchivedManifest(archive, request);
  await assertArtifactMatches(request, archive, context);
  const compiled = await buildRecord(request, manifest, archive);
  assertSameWork();
  if (source === 'installed') {
    await registerArchivedMedia(compiled, context);
    assertSameWork();
  } else await followNewId(compiled, context);

  const isNew = !findRecord(context.getSnapshot(), extensionId);
  const { record, renames, diagnostics } = commitRecord(compiled, context);
  if (isNew) tellOfFirstViews(record, context);
  for (const [from, to] of renames) {
    const line = `运行扩展 ${extensionId}：素材改名 ${from} → ${to}，已自动迁移已保存配置里的引用`;
    context.log('info', line, { from, to });
  }
  await flushWork(context.projectRoot);
  for (const diagnostic of diagnostics) {
    const line = `运行扩展 ${extensionId}：${diagnostic.message}，已停用绑定 ${diagnostic.bindingId}`;
    context.log('warn', line, diagnostic);
  }
  return { persisted: true, bindingId: record.bindings[0]?.id ?? firstBindingId(extensionId) };
}

function normalizeProjectRoot(root: string): string {
  const path = root.replaceAll('\\', '/').replace(/\/+$/, '');
  return /^[a-z]:\//i.test(path) ? path.toLowerCase() : path;
}

const isSameRoot = (a: string, b: string) => normalizeProjectRoot(a) === normalizeProjectRoot(b);

/** Throws if the collected sources give another result: the author may have saved a file during the compile. */
async function assertArtifactMatches(
  { manifest, artifact, profile, source }: RuntimeArtifactRequest,
  { directory, files }: SourceArchive,
  { fs }: StudioExecutionContext,
): Promise<void> {
  // The archive contains packages only for an installed extension. Else they are read from the project.
  const isInProject = (path: string) => source !== 'installed' && isDependencyPath(path);
  const read = async (path: string) =>
    isInProject(path) ? fs.readTextFileIfExists(`${directory}/${path}`) : sourceText(files, path);
  const { code, css } = await compileRuntimeExtension(manifest.runtime.entry, read, { profile });
  if (code !== artifact.code || css !== artifact.css) {
    throw new Error('运行扩展源码与编译产物不一致（编译期间文件变化），请重新编译');
  }
}

/** Adds an extension's media to the work's pool, where they get the same ids as in the manifest. */
async function registerArchivedMedia({ assets, source }: PloqRuntimeExtension, context: StudioExecutionContext) {
  for (const [path, assetId] of Object.entries(assets)) {
    const file = source.files[path];
    if (!file || !isProjectAssetFile(path) || findAssetInAnyTree(context.getSnapshot().resources, assetId)) continue;
    const { encoding, content } = file;
    const bytes = encoding === 'base64' ? decodeBase64ToBytes(content) : new TextEncoder().encode(content);
    await registerProjectAsset(context, bytes, path);
  }
}

function commitRecord(compiled: PloqRuntimeExtension, context: StudioExecutionContext): CarriedOver {
  const { id, source } = compiled;
  const work = context.getSnapshot();
  const earlier = findRecord(work, id);
  const carried = carryOver(compiled, earlier, work);
  // Opening the work saves its extensions again, and an equal result must not change the work.
  if (shareUnchanged(earlier, carried.record) === earlier) return carried;

  const media = findMedia(compiled, work);
  const operationId = `runtime:${id}`;
  const meta = { description: `保存运行扩展 ${id}`, operationId };
  const isPackage = (record: PloqRuntimeExtension) => record.source.channel === 'installed';
  const isNewerVersionOf = (record: PloqRuntimeExtension | undefined) =>
    record !== undefined && isPackage(record) === isPackage(compiled);
  if (source.channel !== 'agent' && isNewerVersionOf(earlier)) {
    // Undo doesn't change the source files back, so it must not bring back the older code either.
    const follow = (state: PloqSnapshot) =>
      isNewerVersionOf(findRecord(state, id)) ? withRecord(state, compiled, media) : null;
    context.edit(follow, { ...meta, undo: 'lasting', coalesceKey: operationId });
  } else context.edit((latest) => withRecord(latest, compiled, media), meta);
  return carried;
}

/** Finds the extension's media in the pool. Call it outside `follow`, or that would keep the old work in memory. */
const findMedia = ({ assets }: PloqRuntimeExtension, { resources }: PloqSnapshot) =>
  Object.values(assets).flatMap((assetId) => findAssetInAnyTree(resources, assetId) ?? []);

const findRecord = ({ runtimeExtensions }: PloqSnapshot, id: string) =>
  runtimeExtensions?.find((record) => record.id === id);

function withRecord(state: PloqSnapshot, compiled: PloqRuntimeExtension, media: readonly PloqAssetEntry[]) {
  const records = state.runtimeExtensions ?? [];
  const index = records.findIndex(({ id }) => id === compiled.id);
  const earlier = records[index];
  const record = shareUnchanged(earlier, carryOver(compiled, earlier, state).record);
  // The record keeps its place: of two extensions that claim the same node, the first gets it.
  const runtimeExtensions = index === -1 ? [...records, record] : records.with(index, record);
  const missing = media.filter(({ id }) => !findAssetInAnyTree(state.resources, id));
  const standsAsBefore =
    record.views === earlier?.views &&
    record.bindings === earlier.bindings &&
    record.viewResultVariables === earlier.viewResultVariables;
  // Most saves change the code alone, so the mounts needn't be updated.
  if (standsAsBefore && missing.length === 0) return { ...state, runtimeExtensions };

  return withPatch({ ...state, runtimeExtensions }, (draft) => {
    draft.resources ??= createEmptyPloqResources();
    for (const entry of missing)
      kindRoot(draft.resources, classifyProjectAssetKind(entry.id)).assets.push({ ...entry });
    followMounts(draft);
  });
}

async function flushWork(projectRoot: string): Promise<void> {
  if (!globalThis.vantoroDesktop?.project.commitSnapshot) {
    throw new StudioApiError('RUNTIME_PERSISTENCE_UNAVAILABLE', '运行扩展保存需要真实 SnapshotJournal commitSnapshot');
  }
  await projectSaveController.flush(projectRoot);
}
