// Asks folders that may not answer, as on a network or a sleeping disk. Each pending call holds one of Node's few
// threads for file work; with all of them held, nothing can be read or saved. So each folder gets one call at a time.
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { parse, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createQueues } from '../bridge/queue.ts';
import { isPathInsideRoot, pathExists, realPath } from './projectFs.ts';

export const PATIENCE_MS = 1500;
/** An external hard disk takes up to 10 s to spin up. */
const LONGEST_WAKING_MS = 15_000;

const inOrder = createQueues();
/** Calls without an answer yet, by `placeOf`. */
const unanswered = new Map<string, Promise<unknown>>();

/** Runs a file call in a folder. Undefined if it takes too long, or an earlier one there is pending. */
export async function askFolder<Answer>(
  folder: string,
  question: () => Promise<Answer>,
  patienceMs = PATIENCE_MS,
): Promise<Answer | undefined> {
  const place = await placeOf(folder);
  return inOrder(place, async () => {
    if (unanswered.has(place)) return undefined;
    const answer = question();
    const end = () => unanswered.delete(place);
    unanswered.set(place, answer.then(end, end));
    return Promise.race([answer, sleep(patienceMs, undefined, { ref: false })]);
  });
}

/** Undefined while the folder doesn't answer. */
export const folderExists = (folder: string): Promise<boolean | undefined> =>
  askFolder(folder, () => pathExists(folder));

/**
 * The path with links followed, so that all paths of one folder compare equal. Links stay if the folder is missing or
 * doesn't answer.
 */
export const realFolder = async (folder: string): Promise<string> =>
  (await askFolder(folder, () => realPath(folder).catch(() => undefined))) ?? resolve(folder);

/** Whether a folder exists. Fails if it doesn't answer in time; the default lets a sleeping disk wake up. */
export async function assertFolderAnswers(folder: string, patienceMs = LONGEST_WAKING_MS): Promise<boolean> {
  const exists = await Promise.race([untilFolderAnswers(folder), sleep(patienceMs, undefined, { ref: false })]);
  if (exists === undefined) throw new Error(`文件夹没有响应，请检查网络或磁盘: ${folder}`);
  return exists;
}

/** Whether a folder exists. Waits until it answers, however long that takes. */
export async function untilFolderAnswers(folder: string): Promise<boolean> {
  for (;;) {
    const exists = await folderExists(folder);
    if (exists !== undefined) return exists;
    await unanswered.get(await placeOf(folder));
  }
}

/** The queue key for a folder's calls: on the user's own drive the folder itself, elsewhere its drive. */
async function placeOf(folder: string): Promise<string> {
  const path = resolve(folder);
  const mounts = await mountPoints();
  const driveOf = (inner: string) =>
    mounts.filter((mount) => isPathInsideRoot(mount, inner)).toSorted((a, b) => b.length - a.length)[0] ??
    /^\/Volumes\/[^/]+/.exec(inner)?.[0] ??
    parse(inner).root.toLowerCase();
  const drive = driveOf(path);
  return drive === driveOf(homedir()) ? path : drive;
}

/** Reads the mount points from the system's table, without touching the drives themselves, which may hang. */
async function mountPoints(): Promise<string[]> {
  if (process.platform !== 'linux') return [];
  const table = await readFile('/proc/self/mounts', 'utf8').catch(() => '');
  const paths = table.split('\n').map((line) => line.split(' ')[1] ?? '');
  return paths
    .filter(Boolean)
    .map((path) => path.replace(/\\(\d{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8))));
}
