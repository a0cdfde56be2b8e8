// The host: an application without a work, to which packages add one.
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { unpackArchive } from '../../archive.ts';
import { compareReleaseVersions } from '../../backend/updates/versions.ts';
import { createQueue } from '../../bridge/queue.ts';
import type { DesktopPlatform, PlayerHostStatus } from '../../bridge/records.ts';
import { readJsonRecord } from '../../project/projectFs.ts';
import { PATIENTLY, renameWithRetries } from '../../project/strictWrite.ts';
import { type BaseRequest, downloadBase, fetchManifest, manifestItems, storageAddress } from '../baseDownload.ts';
import { buildHostProgram, findResource, type Installation } from '../installation.ts';
import { checkAbort } from '../packagingJobs.ts';
import { dirSize, megabytes } from '../shippedFiles.ts';
import { messageOf } from '../../unknownValues.ts';

export const HOST_NAME = 'Vantoro Game';
export const HOST_MANIFEST = 'host-manifest.json';
const REMOTE_MANIFEST = 'player-host/manifest.json';

interface HostManifest {
  version: string;
  sourceHash?: string;
}
interface PlayerHostManifestItem extends HostManifest {
  platform: string;
  fileName: string;
  size: number;
  sha256: string;
}

const baseDirName = (platform: DesktopPlatform) => (platform === 'win32' ? 'win' : 'mac');
export const hostFolderName = (platform: DesktopPlatform) => `player-host/${baseDirName(platform)}` as const;

function bundledHostDir(app: Installation, platform: DesktopPlatform): string | undefined {
  const manifest = findResource(app, `${hostFolderName(platform)}/${HOST_MANIFEST}`);
  return manifest && dirname(manifest);
}

const isHostUsable = (folder: string): boolean =>
  existsSync(join(folder, HOST_MANIFEST)) &&
  ['exe', 'app'].some((ending) => existsSync(join(folder, `${HOST_NAME}.${ending}`)));

async function readHostManifest(folder: string): Promise<HostManifest | null> {
  const manifest = await readJsonRecord(join(folder, HOST_MANIFEST));
  const version = manifest?.version ?? manifest?.hostVersion;
  return typeof version === 'string' ? { ...manifest, version } : null;
}

/** Tells the export dialog about the host. A studio run from its sources builds a missing or outdated host first. */
export async function inspectPlayerHost(app: Installation, platform: DesktopPlatform): Promise<PlayerHostStatus> {
  const name = hostFolderName(platform);
  await buildHostProgram(app, name).catch((error: unknown) => console.warn('[playerHost]', messageOf(error)));
  const bundled = bundledHostDir(app, platform);
  const folder = bundled ?? [join(app.userDataFolder, name)].find(isHostUsable);
  if (!folder) return { available: false, source: 'none', bytes: 0 };
  const { version } = (await readHostManifest(folder)) ?? {};
  return { available: true, source: bundled ? 'bundled' : 'cache', version, bytes: await dirSize(folder) };
}

const cacheWork = createQueue();

export const clearPlayerHostCache = ({ userDataFolder }: Installation): Promise<void> =>
  cacheWork(() => rm(join(userDataFolder, 'player-host'), { recursive: true, force: true })).catch((error: unknown) =>
    console.warn('[playerHost] 清理基座缓存失败:', error),
  );

export async function resolveDesktopBasePath(
  app: Installation,
  platform: DesktopPlatform,
  request: BaseRequest,
): Promise<string> {
  const name = baseDirName(platform);
  if (process.env.VTS_PLAYER_HOST_DIR) {
    const named = join(process.env.VTS_PLAYER_HOST_DIR, name);
    if (!existsSync(named)) throw new Error(`VTS_PLAYER_HOST_DIR 已设置但其中缺少 ${name} 基座目录: ${named}`);
    return named;
  }
  const bundled = bundledHostDir(app, platform);
  if (bundled) return bundled;
  const cache = join(app.userDataFolder, hostFolderName(platform));
  await cacheWork(() => refreshCache(cache, name, request));
  return cache;
}

async function refreshCache(cache: string, platform: string, request: BaseRequest): Promise<void> {
  const tell = (percent: number, detail: string) => request.onProgress({ phase: 'manifest', percent, detail });
  tell(2, '正在获取基座清单');
  const cached = isHostUsable(cache) ? await readHostManifest(cache) : null;
  let item;
  try {
    item = await fetchHostManifest(platform, request);
  } catch (error) {
    if (!cached) throw error;
    return tell(4, `基座清单暂不可用，使用本地缓存 ${cached.version}`);
  }
  if (cached) {
    const { version, sourceHash } = item;
    if (sourceHash ? cached.sourceHash === sourceHash : compareReleaseVersions(cached.version, version) >= 0) return;
    if (cached.version === version) tell(4, `基座内容已更新（源码指纹变化，版本仍为 ${version}），需要重新下载`);
    else tell(4, `基座版本 ${cached.version} → ${version}，需要更新`);
  }
  await downloadAndExtract(item, cache, request);
}

async function fetchHostManifest(platform: string, request: BaseRequest): Promise<Partial<PlayerHostManifestItem>> {
  const answer = await fetchManifest(request, REMOTE_MANIFEST, 10_000).catch((cause: unknown) => {
    const advice = '首次打桌面包需要联网下载约 230MB 基座，之后会缓存复用。';
    throw new Error(`无法获取桌面基座清单（网络不可用？）：${messageOf(cause)}\n${advice}`, { cause });
  });
  if (!answer.ok) {
    const address = storageAddress(request, REMOTE_MANIFEST);
    throw new Error(`桌面基座清单不存在（HTTP ${answer.status}）。请联系管理员确认已上传基座：${address}`);
  }
  const item = (await manifestItems<PlayerHostManifestItem>(answer)).find((each) => each.platform === platform);
  if (!item?.fileName) throw new Error(`基座清单中缺少 ${platform} 平台的条目`);
  return item;
}

const drop = (path: string) => rm(path, { recursive: true, force: true, ...PATIENTLY });

/** Replaces the cached host only once the new one is complete. */
async function downloadAndExtract(item: Partial<PlayerHostManifestItem>, cache: string, request: BaseRequest) {
  const { onProgress, signal } = request;
  const { fileName, size, sha256 } = item;
  const work = `${cache}.download`;
  const [archive, payload] = [join(work, 'host.zip'), join(work, 'payload')];
  await drop(work);
  await mkdir(work, { recursive: true });
  try {
    const looks = { name: '基座', sizeText: megabytes(size ?? 0, 0), percents: { download: 80, verify: 88 } };
    await downloadBase(request, { path: `player-host/${fileName}`, size, sha256, ...looks }, archive);
    onProgress({ phase: 'extract', percent: 92, detail: '正在解压基座' });
    await unpackArchive(archive, payload, { signal });
    checkAbort(signal);
    await drop(cache);
    await renameWithRetries(payload, cache);
    onProgress({ phase: 'extract', percent: 100 });
  } finally {
    await drop(work);
  }
}
