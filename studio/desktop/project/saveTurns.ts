// Two studios may have one folder open, as on a network drive. Their saves take turns: side by side they would mix in the
// staging folder, and one of two edits that count as saved would be nowhere.
import fs from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createQueues } from '../bridge/queue.ts';
import { isOfEndedProcess } from '../mcp/runtimeFile.ts';
import { SYSTEM_DIR } from './projectMeta.ts';
import { readOwnFile } from './storyFiles.ts';
import { errorCode } from './strictWrite.ts';

const LOCK_FILE = 'saving.lock';
const LOOK_AGAIN_MS = 20;
/** A studio on another computer that holds one lock this long has ended in the middle of a save. */
const LONGEST_TURN_MS = 4000;

const inOrder = createQueues();

export const inTurn = <Result>(
  projectRoot: string,
  work: () => Promise<Result>,
  longestTurnMs = LONGEST_TURN_MS,
): Promise<Result> =>
  inOrder(projectRoot, async () => {
    const lock = join(projectRoot, SYSTEM_DIR, LOCK_FILE);
    const isLocked = await takeTurn(lock, longestTurnMs);
    try {
      return await work();
    } finally {
      if (isLocked) await fs.rm(lock, { force: true }).catch(() => undefined);
    }
  });

/** False where there can be no lock, as on a read-only disk: what is wrong there, the work itself will tell. */
async function takeTurn(lock: string, longestTurnMs: number): Promise<boolean> {
  for (let holder: string | undefined, since = 0; ; await sleep(LOOK_AGAIN_MS)) {
    try {
      // A link in the place of the system folder would lead outside.
      if (!(await fs.lstat(dirname(lock))).isDirectory()) return false;
      const file = await fs.open(lock, 'wx');
      // On a full disk it stays empty, and is a lock all the same.
      await file.writeFile(`${process.pid} ${Date.now()} ${hostname()}`).catch(() => undefined);
      await file.close();
      return true;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') return false;
    }
    const present = String(await readOwnFile(lock).catch(() => null));
    if (present !== holder) [holder, since] = [present, performance.now()];
    if (!isLeftover(present) && performance.now() - since < longestTurnMs) continue;
    try {
      await fs.rm(lock, { force: true });
    } catch {
      return false;
    }
  }
}

/** This process has one turn at a time in each folder, so a lock of its own is one that could not be removed. */
function isLeftover(holder: string): boolean {
  const [, pid, host] = /^(\d+) \d+ (.*)$/s.exec(holder) ?? [];
  return host === hostname() && (Number(pid) === process.pid || isOfEndedProcess({ pid: Number(pid) }));
}
