// Lets studios that share a folder, as on a network drive, save one after another by a lock file. Two saves at once
// would mix in the staging folder, and one could be lost although it was reported as saved.
import fs from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isOfEndedProcess } from '../mcp/runtimeFile.ts';
import { SYSTEM_DIR } from './projectMeta.ts';
import { readOwnFile } from './storyFiles.ts';
import { errorCode } from './strictWrite.ts';

/** Begins with "~$", since many sync programs skip such files: a copied lock would delay saves elsewhere. */
const LOCK_FILE = '~$saving.lock';
const LOOK_AGAIN_MS = 20;
const SIGN_OF_LIFE_MS = 1000;
/** A studio that gives no sign of life for this long counts as ended. */
const LONGEST_SILENCE_MS = 4000;
/** Windows refuses the name of a file that is just being deleted. */
const PASSING_REFUSALS = ['EPERM', 'EACCES', 'EBUSY'];
const MOST_REFUSALS = 5;

/** Left-over locks that can't be deleted, with their time and content. Later saves don't wait for them. */
const immovable = new Map<string, string>();

/**
 * Runs a save while this studio holds the project's lock, or without a lock if there can't be one. Call it for one save
 * at a time in each project.
 */
export async function inTurn<Result>(
  projectRoot: string,
  work: () => Promise<Result>,
  longestSilenceMs = LONGEST_SILENCE_MS,
): Promise<Result> {
  const lock = join(projectRoot, SYSTEM_DIR, LOCK_FILE);
  const own = `${process.pid} ${Date.now()} ${hostname()}`;
  if (!(await takeTurn(lock, own, longestSilenceMs))) return work();
  const end = new AbortController();
  void giveSigns(lock, end.signal).catch(() => undefined);
  try {
    return await work();
  } finally {
    end.abort();
    await endTurn(lock, own).catch(() => undefined);
  }
}

/** Renews the lock's time. One call at a time: on a drive that hangs, more would take up all threads for file work. */
async function giveSigns(lock: string, signal: AbortSignal): Promise<void> {
  for (;;) {
    await sleep(SIGN_OF_LIFE_MS, undefined, { signal });
    // A short network failure must not stop the renewals.
    await fs.lutimes(lock, new Date(), new Date()).catch(() => undefined);
  }
}

/** Waits for the lock and takes it. False if there can't be one, as on a read-only disk: the save itself tells why. */
async function takeTurn(lock: string, own: string, longestSilenceMs: number): Promise<boolean> {
  let [seen, since, refusals] = ['', 0, 0];
  for (; ; await sleep(LOOK_AGAIN_MS)) {
    try {
      // The system folder may be a link, which could lead out of the work.
      if (!(await fs.lstat(dirname(lock))).isDirectory()) return false;
      const file = await fs.open(lock, 'wx');
      // On a full disk the file stays empty, but is a lock all the same.
      await file.writeFile(own).catch(() => undefined);
      await file.close().catch(() => undefined);
      return true;
    } catch (error) {
      const code = errorCode(error) ?? '';
      if (PASSING_REFUSALS.includes(code) && ++refusals < MOST_REFUSALS) continue;
      if (code !== 'EEXIST') return false;
    }
    const holder = String(await readOwnFile(lock).catch(() => null));
    const state = await fs.lstat(lock).catch(() => null);
    const present = `${state?.mtimeMs} ${holder}`;
    if (present !== seen) [seen, since] = [present, performance.now()];
    const isSilent = performance.now() - since >= longestSilenceMs || immovable.get(lock) === present;
    if (!isSilent && !isLeftover(holder)) continue;
    try {
      await fs.rm(lock, { force: true });
    } catch {
      immovable.set(lock, present);
      return false;
    }
  }
}

/** Deletes the lock. If this computer slept, another studio may have taken the lock over: then it stays. */
async function endTurn(lock: string, own: string): Promise<void> {
  const holder = String(await readOwnFile(lock));
  if (holder === own || holder === '') await fs.rm(lock, { force: true });
}

/** Whether the lock is left over: its process has ended, or is this one, which runs only one save per project. */
function isLeftover(holder: string): boolean {
  const [, pid, host] = /^(\d+) \d+ (.*)$/s.exec(holder) ?? [];
  return host === hostname() && (Number(pid) === process.pid || isOfEndedProcess({ pid: Number(pid) }));
}
