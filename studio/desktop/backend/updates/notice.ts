import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdateNotice } from '../../bridge/records.ts';
import { findReleaseNotes, type ReleaseSource } from './releases.ts';
import { compareVersions } from './versions.ts';

/** Whether this is the first start of a newer version, and what is new in it. True once for each version. */
export async function checkUpdateNotice(userDataFolder: string, source: ReleaseSource): Promise<UpdateNotice> {
  const { version } = source;
  const lastSeen = await readLastSeenVersion(userDataFolder);
  if (lastSeen !== version) {
    await writeLastSeenVersion(userDataFolder, version).catch((error: unknown) =>
      console.warn('[updater] 写入更新说明状态失败:', error),
    );
  }
  if (lastSeen === null || compareVersions(version, lastSeen) <= 0) return { shouldShow: false };
  return { shouldShow: true, version, releaseNotes: await findReleaseNotes(source) };
}

const stateFile = (userDataFolder: string) => join(userDataFolder, 'update-notice-state.json');

async function readLastSeenVersion(userDataFolder: string): Promise<string | null> {
  try {
    const state = JSON.parse(await readFile(stateFile(userDataFolder), 'utf8')) as { lastSeenVersion?: unknown };
    return typeof state.lastSeenVersion === 'string' ? state.lastSeenVersion : null;
  } catch {
    return null;
  }
}

async function writeLastSeenVersion(userDataFolder: string, lastSeenVersion: string): Promise<void> {
  const file = stateFile(userDataFolder);
  const text = JSON.stringify({ lastSeenVersion }, null, 2);
  const temporary = `${file}.tmp-${process.pid}-${Date.now()}`;
  await mkdir(userDataFolder, { recursive: true });
  try {
    await writeFile(temporary, text);
    await rename(temporary, file);
  } catch (error) {
    console.warn('[updater] atomic rename failed, fallback to direct write:', error);
    await writeFile(file, text);
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}
