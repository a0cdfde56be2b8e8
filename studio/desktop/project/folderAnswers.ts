// Whether a folder answers at all. One on a network or a sleeping disk may not, and each question that it owes an answer holds
// one of the few threads for file work, until nothing else can be read or saved. So each drive is asked one thing at a time.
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
/** What was asked and has no answer yet, by drive. */
const unanswered = new Map<string, Promise<unknown>>();

/** Undefined when the folder gives no answer within a moment. While it owes one, nobody else waits for it. */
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

/** One folder may have several paths, as where the drafts lie behind a link. While it doesn't answer, the one that it is asked by. */
export const realFolder = async (folder: string): Promise<string> =>
  (await askFolder(folder, () => realPath(folder).catch(() => undefined))) ?? resolve(folder);

/** Whether a folder exists that the author has asked for, so that its disk may take time to wake. Fails when it doesn't answer. */
export async function assertFolderAnswers(folder: string, patienceMs = LONGEST_WAKING_MS): Promise<boolean> {
  const exists = await Promise.race([untilFolderAnswers(folder), sleep(patienceMs, undefined, { ref: false })]);
  if (exists === undefined) throw new Error(`文件夹没有响应，请检查网络或磁盘: ${folder}`);
  return exists;
}

/** For what can wait as long as it takes. */
export async function untilFolderAnswers(folder: string): Promise<boolean> {
  for (;;) {
    const exists = await folderExists(folder);
    if (exists !== undefined) return exists;
    await unanswered.get(await placeOf(folder));
  }
}

/** On the user's own drive only a link can lead to one that hangs, so each folder there is a place of its own. */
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

/** Told by the system itself, without a question to any of them. */
async function mountPoints(): Promise<string[]> {
  if (process.platform !== 'linux') return [];
  const table = await readFile('/proc/self/mounts', 'utf8').catch(() => '');
  const paths = table.split('\n').map((line) => line.split(' ')[1] ?? '');
  return paths
    .filter(Boolean)
    .map((path) => path.replace(/\\(\d{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8))));
}
