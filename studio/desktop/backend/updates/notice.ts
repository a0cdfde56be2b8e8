/*
 * Decides whether to announce what is new, by comparing the running version with the one recorded
 * at an earlier start. The running version is recorded before the notes are fetched, so its next
 * start stays quiet; if writing fails, that start announces it again.
 */
import { join } from 'node:path';
import type { UpdateNotice } from '../../bridge/records.ts';
import { readJsonRecord, writeJson } from '../../project/projectFs.ts';
import { findReleaseNotes, type ReleaseSource } from './releases.ts';
import { compareVersions } from './versions.ts';

/** Whether this is the first start of a newer version, and what is new in it. */
export async function checkUpdateNotice(userDataFolder: string, source: ReleaseSource): Promise<UpdateNotice> {
  const { version } = source;
  const lastSeen = await readLastSeenVersion(userDataFolder);
  if (lastSeen !== version) {
    await writeJson(stateFile(userDataFolder), { lastSeenVersion: version }).catch((error: unknown) =>
      console.warn('[updater] 写入更新说明状态失败:', error),
    );
  }
  // Null means a first start or an unreadable state file. Going back from 1.1.0 to 1.0.0 is silent
  // too.
  if (lastSeen === null || compareVersions(version, lastSeen) <= 0) return { shouldShow: false };
  return { shouldShow: true, version, releaseNotes: await findReleaseNotes(source) };
}

const stateFile = (userDataFolder: string) => join(userDataFolder, 'update-notice-state.json');

async function readLastSeenVersion(userDataFolder: string): Promise<string | null> {
  const state = await readJsonRecord(stateFile(userDataFolder)).catch(() => null);
  return typeof state?.lastSeenVersion === 'string' ? state.lastSeenVersion : null;
}
