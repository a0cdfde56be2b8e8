// Two studios may have one folder open, as on a network drive. Their saves take turns: side by side they would mix in the
// staging folder, and one of two edits that count as saved would be nowhere.
import fs from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isOfEndedProcess } from '../mcp/runtimeFile.ts';
import { SYSTEM_DIR } from './projectMeta.ts';
import { readOwnFile } from './storyFiles.ts';
import { errorCode } from './strictWrite.ts';

/** File syncs leave out names that begin like this: on a computer with a folder of its own, a lock would only hold up saves. */
const LOCK_FILE = '~$saving.lock';
const LOOK_AGAIN_MS = 20;
const SIGN_OF_LIFE_MS = 1000;
/** A studio on another computer that gives no sign of life for this long has ended in the middle of a save. */
const LONGEST_SILENCE_MS = 4000;
/** Windows refuses the name of a file that is just being deleted. */
const PASSING_REFUSALS = ['EPERM', 'EACCES', 'EBUSY'];
const MOST_REFUSALS = 5;

/** Leftovers that could not be removed: no later save waits for them again. */
const immovable = new Map<string, string>();

/** To be called for one work at a time in each folder. */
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

/** One after another: on a drive that hangs, they would take up all threads for file work. */
async function giveSigns(lock: string, signal: AbortSignal): Promise<void> {
  for (;;) {
    await sleep(SIGN_OF_LIFE_MS, undefined, { signal });
    // A network that fails for a moment ends no turn.
    await fs.lutimes(lock, new Date(), new Date()).catch(() => undefined);
  }
}

/** False where there can be no lock, as on a read-only disk: what is wrong there, the work itself will tell. */
async function takeTurn(lock: string, own: string, longestSilenceMs: number): Promise<boolean> {
  let [seen, since, refusals] = ['', 0, 0];
  for (; ; await sleep(LOOK_AGAIN_MS)) {
    try {
      // A link in the place of the system folder would lead outside.
      if (!(await fs.lstat(dirname(lock))).isDirectory()) return false;
      const file = await fs.open(lock, 'wx');
      // On a full disk it stays empty, and is a lock all the same.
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

/** After a long silence, as of a computer that slept, the lock may be another studio's. */
async function endTurn(lock: string, own: string): Promise<void> {
  const holder = String(await readOwnFile(lock));
  if (holder === own || holder === '') await fs.rm(lock, { force: true });
}

/** This process has one turn at a time in each folder, so a lock of its own is one that could not be removed. */
function isLeftover(holder: string): boolean {
  const [, pid, host] = /^(\d+) \d+ (.*)$/s.exec(holder) ?? [];
  return host === hostname() && (Number(pid) === process.pid || isOfEndedProcess({ pid: Number(pid) }));
}
