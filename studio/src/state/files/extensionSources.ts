/**
 * Runtime extensions that are written inside a project. Each has a source folder, found by the id in its manifest. Its
 * media go into the project's asset pool, and a copy of its sources is stored in the work.
 */
import { findAssetInAnyTree, type PloqRuntimeExtension } from '#schema';
import { parseJson } from '#studio/platform/parseJson.ts';
import {
  isIgnoredExtensionEntry,
  isProjectAssetFile,
  isRuntimeDependencyDir,
  isRuntimeSourceTextFile,
  projectAssetContentKey,
} from './assetFiles.ts';
import type { ProjectBridge } from '#studio/platform/desktopBridge.ts';
import { StudioApiError } from '../operations/studioApi.ts';
import type { StudioExecutionContext, StudioFsBridge } from '../operations/executionContext.ts';
import { registerProjectAsset } from './registerAsset.ts';
import { normalizeRuntimePath } from './runtimeManifest.ts';

const DEV_DIR = 'extensions-dev';
const MANIFEST = 'manifest.json';
const SOURCE_FOLDER = /^extensions-dev\/[A-Za-z0-9_-][A-Za-z0-9._-]*$/;

type ReadContext = Pick<StudioExecutionContext, 'fs'>;
type PoolContext = Parameters<typeof registerProjectAsset>[0];

/** Maps paths in the extension's folder to assets of the project. */
type AssetMap = Record<string, string>;

export interface SourceArchive {
  /** The folder's path in the project. */
  directory: string;
  files: PloqRuntimeExtension['source']['files'];
}

/** Returns the folder to which file paths in an extension's settings are relative. Installed extensions have none. */
export const settingsFolderOf = ({ source }: Pick<PloqRuntimeExtension, 'source'>): string | undefined =>
  source.channel === 'installed' ? undefined : source.directory;

/** Returns a source file's text; null if the file is missing or isn't text. */
export function sourceText(files: SourceArchive['files'], path: string): string | null {
  const file = files[path];
  return file?.encoding === 'utf8' ? file.content : null;
}

export const byPath = <T>(entries: Iterable<readonly [string, T]>): Record<string, T> =>
  Object.fromEntries([...entries].toSorted(([a], [b]) => a.localeCompare(b)));

async function listExtensionDirectoryFiles(fs: StudioFsBridge, directory: string): Promise<string[]> {
  const files: string[] = [];
  const walk = async (folder: string) => {
    for (const { name, isDirectory } of await fs.listDirectory(folder ? `${directory}/${folder}` : directory)) {
      if (isIgnoredExtensionEntry(name)) continue;
      const path = normalizeRuntimePath(folder ? `${folder}/${name}` : name);
      if (isRuntimeDependencyDir(path)) continue;
      if (isDirectory) await walk(path);
      else files.push(path);
    }
  };
  await walk('');
  return files.toSorted((a, b) => a.localeCompare(b));
}

/** Adds the folder's media to the asset pool, and returns the `assets` map for the manifest. */
export async function syncRuntimeExtensionAssets(
  context: PoolContext,
  directory: string,
  declaredAssets: AssetMap = {},
): Promise<{ assets: AssetMap }> {
  const fresh = await registerMedia(context, directory);
  const declared = new Map(Object.entries(declaredAssets).map(([path, id]) => [normalizeRuntimePath(path), id]));
  const newPaths = [...fresh].filter(([path]) => !declared.has(path));
  const wasRenamed = (assetId: string) => {
    const content = projectAssetContentKey(assetId);
    return content !== null && newPaths.filter(([, id]) => projectAssetContentKey(id) === content).length === 1;
  };
  const kept = [...declared].filter(
    ([path, assetId]) =>
      !fresh.has(path) && !wasRenamed(assetId) && findAssetInAnyTree(context.getSnapshot().resources, assetId),
  );
  return { assets: byPath([...fresh, ...kept]) };
}

async function registerMedia(context: PoolContext, directory: string): Promise<Map<string, string>> {
  const registered = new Map<string, string>();
  for (const path of await listExtensionDirectoryFiles(context.fs, directory)) {
    if (isRuntimeSourceTextFile(path)) continue;
    if (!isProjectAssetFile(path)) {
      const advice = '素材请使用图片/音视频扩展名（自动入作品资源池），源码请使用文本扩展名';
      throw new StudioApiError('INVALID_ASSET', `扩展目录存在无法识别的二进制文件：${path}；${advice}`);
    }
    const bytes = await context.fs.readBinaryFileIfExists?.(`${directory}/${path}`);
    if (!bytes) throw new StudioApiError('ASSET_NOT_FOUND', `扩展素材在入池时消失：${path}`);
    registered.set(path, (await registerProjectAsset(context, new Uint8Array(bytes), path)).assetId);
  }
  return registered;
}

/** Finds an extension's source folders: several if the author has copied the folder. */
export async function listDirectoriesOf({ fs }: ReadContext, extensionId: string): Promise<string[]> {
  const found: string[] = [];
  for (const { name, isDirectory } of await fs.listDirectory(DEV_DIR)) {
    if (!isDirectory) continue;
    const directory = `${DEV_DIR}/${normalizeRuntimePath(name)}`;
    if ((await readManifestId(fs, directory)) === extensionId) found.push(directory);
  }
  return found;
}

export async function findDevExtensionDirectory(context: ReadContext, extensionId: string): Promise<string> {
  const found = await listDirectoriesOf(context, extensionId);
  const [directory] = found;
  if (!directory) throw new Error(`运行扩展源码目录必须唯一：${extensionId}，找到 0 个`);
  if (found.length > 1)
    throw new Error(`运行扩展源码目录必须唯一：${extensionId}，找到 ${found.length} 个：${found.join('、')}`);
  // The work's schema would refuse such a name too, but with a message that no author understands.
  if (!SOURCE_FOLDER.test(directory))
    throw new Error(`请给扩展的文件夹改名，只用英文字母、数字、点、短横线和下划线：${directory}`);
  return directory;
}

async function readManifestId(fs: Pick<StudioFsBridge, 'readTextFileIfExists'>, directory: string): Promise<unknown> {
  const manifest = parseJson(await fs.readTextFileIfExists(`${directory}/${MANIFEST}`));
  return (manifest as { id?: unknown } | null | undefined)?.id;
}

/** All sources of an extension, to be kept in the work beside its compiled code. */
export async function collectRuntimeArtifactSources(context: ReadContext, extensionId: string): Promise<SourceArchive> {
  const { fs } = context;
  const directory = await findDevExtensionDirectory(context, extensionId);
  const manifest = JSON.parse((await fs.readTextFileIfExists(`${directory}/${MANIFEST}`)) ?? '{}') as {
    runtime?: { assets?: AssetMap };
  };
  const pooled = manifest.runtime?.assets ?? {};
  const files: [string, SourceArchive['files'][string]][] = [];
  for (const path of await listExtensionDirectoryFiles(fs, directory)) {
    if (isRuntimeSourceTextFile(path)) {
      const content = await fs.readTextFileIfExists(`${directory}/${path}`);
      if (content === null) throw new Error(`扩展源码在收集时消失：${path}`);
      files.push([path, { encoding: 'utf8', content }]);
    } else if (!isProjectAssetFile(path)) {
      const advice = '素材请使用图片/音视频扩展名，源码请使用文本扩展名';
      throw new StudioApiError('INVALID_ASSET', `扩展目录存在无法归档的二进制文件：${path}；${advice}`);
    } else if (!Object.hasOwn(pooled, path)) {
      const advice = '重新编译该扩展会自动入池；若仍失败，请确认它是受支持的图片/音视频格式';
      throw new StudioApiError('INVALID_ASSET', `扩展素材未登记入作品资源池：${path}。${advice}`);
    }
  }
  return { directory, files: byPath(files) };
}

/** Whether the work's record comes from a package that this user has installed. */
export async function isInstalledVersion({
  id,
  source,
}: Pick<PloqRuntimeExtension, 'id' | 'source'>): Promise<boolean> {
  if (source.channel !== 'installed') return false;
  const installed = (await globalThis.vantoroDesktop?.extensions.list()) ?? [];
  return installed.some(({ manifest }) => manifest.id === id);
}

type RestoringBridge = Pick<
  ProjectBridge,
  'pathExists' | 'readDirTreeIfExists' | 'readTextFileIfExists' | 'writeBinaryFile' | 'writeTextFile'
>;

/** Writes source files that are missing in the project. Existing files may be newer, so they stay. */
export async function restoreRuntimeExtensionSources(
  projectRoot: string,
  extensions: readonly Pick<PloqRuntimeExtension, 'id' | 'source'>[],
  bridge: RestoringBridge,
): Promise<void> {
  for (const extension of extensions) {
    if (await isInstalledVersion(extension)) continue;
    const { id, source } = extension;
    const directory = source.directory ?? `${DEV_DIR}/${id.replace(/[^A-Za-z0-9._-]/g, '_')}`;
    if (!SOURCE_FOLDER.test(directory)) throw new Error('运行扩展源码恢复目录非法');
    if (await wasFolderRenamed(projectRoot, directory, id, bridge)) continue;
    for (const [path, { encoding, content }] of Object.entries(source.files)) {
      const target = `${projectRoot}/${directory}/${normalizeRuntimePath(path)}`;
      if (await bridge.pathExists(target)) continue;
      if (encoding === 'base64') await bridge.writeBinaryFile(target, content);
      else await bridge.writeTextFile(target, content);
    }
  }
}

/** Whether the source folder was renamed. Restoring it would add a second folder, which the save refuses. */
async function wasFolderRenamed(projectRoot: string, directory: string, id: string, bridge: RestoringBridge) {
  if (await bridge.pathExists(`${projectRoot}/${directory}/${MANIFEST}`)) return false;
  const folder = await bridge.readDirTreeIfExists(`${projectRoot}/${DEV_DIR}`, projectRoot);
  for (const { path, isDir } of folder?.isDir ? folder.children : []) {
    if (isDir && (await readManifestId(bridge, path)) === id) return true;
  }
  return false;
}
