// Keeps the results of earlier builds in `build/dist`, so that the next build only makes what has changed.
import { createHash } from 'node:crypto';
import { lstat, mkdir, readdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dropOwn } from '../project/authorFiles.ts';
import type { LogDiskOp } from '../project/diskOpLog.ts';
import { ownFolder, ownPlace } from '../project/ownPlaces.ts';
import { readJsonRecord } from '../project/projectFs.ts';
import { dropRemains } from '../project/wholeFiles.ts';

const ASSETS = 'build/dist/assets';
const MANIFEST_FILE_NAME = '.build-manifest.json';
/** Names of built media. The player's scripts are in the same folder, and have other names. */
const MEDIA_NAME = /^[0-9a-f]{64}(?:\.|$)/;

export interface BuiltAsset {
  /** SHA-256 of the file's bytes. The file is named after it. */
  resourceId: string;
  fileName: string;
  size: number;
}
/** By cache key, which stands for one source and one set of conversion settings. */
export type BuildManifest = Record<string, BuiltAsset>;

export const distFolder = (projectRoot: string): Promise<string> => ownFolder(projectRoot, 'build/dist');

export const computeOptimizationCacheKey = (sourceSha256: string, cacheOptions: unknown): string =>
  createHash('sha256')
    .update(sourceSha256 + JSON.stringify(cacheOptions))
    .digest('hex');

export const readBuildManifest = async (distDir: string): Promise<BuildManifest> =>
  ((await readJsonRecord(join(distDir, MANIFEST_FILE_NAME))) ?? {}) as BuildManifest;

export async function writeBuildManifest(distDir: string, manifest: BuildManifest): Promise<void> {
  try {
    await mkdir(distDir, { recursive: true });
    await writeFile(join(distDir, MANIFEST_FILE_NAME), JSON.stringify(manifest, null, 2));
  } catch (error) {
    console.warn('[BuildCache] 写入构建清单失败:', error);
  }
}

/** Deletes built media that aren't in `keepNames`. */
export async function cleanOrphanAssets(projectRoot: string, keepNames: ReadonlySet<string>, log: LogDiskOp) {
  const removed = { deletedCount: 0, freedBytes: 0 };
  const assetsDir = join(projectRoot, ASSETS);
  await dropRemains(assetsDir);
  try {
    for (const name of await readdir(assetsDir)) {
      if (keepNames.has(name) || !MEDIA_NAME.test(name)) continue;
      const targetPath = join(assetsDir, name);
      try {
        const { size } = await stat(targetPath);
        await dropOwn(projectRoot, `${ASSETS}/${name}`);
        log({ level: 'warn', op: 'cleanOrphanAsset', targetPath });
        removed.deletedCount++;
        removed.freedBytes += size;
      } catch {
        // A file that can't be deleted is tried again at the next build.
      }
    }
  } catch (error) {
    console.warn('[BuildCache] 垃圾回收孤儿文件失败:', error);
  }
  return removed;
}

export async function getBuildCacheInfo(projectRoot: string): Promise<{ totalBytes: number; fileCount: number }> {
  const assetsDir = await ownPlace(projectRoot, ASSETS).catch(() => null);
  const names = assetsDir ? await readdir(assetsDir).catch(() => []) : [];
  const states = await Promise.all(names.map((name) => lstat(join(assetsDir!, name)).catch(() => null)));
  const files = states.filter((state) => state?.isFile());
  return { totalBytes: files.reduce((sum, state) => sum + (state?.size ?? 0), 0), fileCount: files.length };
}

export async function clearBuildCache(projectRoot: string, log: LogDiskOp): Promise<boolean> {
  try {
    const targetPath = await dropOwn(projectRoot, 'build/dist');
    log({ level: 'warn', op: 'clearBuildCache', targetPath, projectRoot });
    await cleanupLegacyBuildCache(projectRoot, log);
    return true;
  } catch {
    return false;
  }
}

/** Deletes the cache that older versions kept in `.HV`. */
export async function cleanupLegacyBuildCache(projectRoot: string, log: LogDiskOp): Promise<void> {
  try {
    const targetPath = await dropOwn(projectRoot, '.HV/build-cache');
    log({ level: 'info', op: 'cleanupLegacyBuildCache', targetPath, projectRoot });
  } catch {
    // The old cache only takes up room, and the next build tries again.
  }
}
