/** A log of renamed and moved files in the project. With it, old states of the work can be updated. */
import type { PloqSnapshot } from '#schema';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { lastWrites } from '../saving/lastWrites.ts';
import { type PathChange, refactorAssetPathsInSnapshot } from './renamedPaths.ts';

interface Move {
  /** In milliseconds since 1970. */
  at: number;
  changes: readonly PathChange[];
  /** Set while the story on the disk may still have the old names. */
  isUnderWay?: boolean;
}

const MOST_MOVES = 500;

const logPath = (projectRoot: string): string => `${projectRoot}/.HV/moved-files.json`;
const inOrder = createQueues();
lastWrites.add(() => inOrder.idle());

/** Reads the log. A damaged log counts as empty, and the next move replaces it. */
async function readMoves(projectRoot: string): Promise<Move[]> {
  const moves = parseJson(await getProjectBridge().readTextFileIfExists(logPath(projectRoot)));
  return Array.isArray(moves) ? (moves as Move[]) : [];
}

/** Adds a move, or replaces the one with the same time. A move without changes is removed. */
export function logMove(projectRoot: string, move: Move): Promise<void> {
  return inOrder(projectRoot, async () => {
    const moves = await readMoves(projectRoot);
    const index = moves.findIndex(({ at }) => at === move.at);
    const entered = index < 0 ? [...moves, move] : moves.with(index, move);
    const kept = entered.filter(({ changes }) => changes.length > 0).slice(-MOST_MOVES);
    if (kept.length === 0 && moves.length === 0) return;
    await getProjectBridge().writeTextFile(logPath(projectRoot), JSON.stringify(kept));
  });
}

/** Finds moves after which the story wasn't saved, with only those changes that really happened. */
export async function findInterruptedMoves(projectRoot: string): Promise<Move[]> {
  const moves = await inOrder(projectRoot, () => readMoves(projectRoot));
  const isThere = (path: string) => getProjectBridge().pathExists(`${projectRoot}/${path}`);
  const tookPlace = async ({ oldRelPath, newRelPath }: PathChange) =>
    !(await isThere(oldRelPath)) && (await isThere(newRelPath));
  const interrupted = moves.filter(({ isUnderWay }) => isUnderWay);
  return Promise.all(
    interrupted.map(async ({ at, changes }) => {
      const done = await Promise.all(changes.map(tookPlace));
      return { at, changes: changes.filter((_, index) => done[index]) };
    }),
  );
}

/** Updates an old state of the work to the current file names. */
export async function followMovesSince(time: number, state: PloqSnapshot, projectRoot: string): Promise<PloqSnapshot> {
  const moves = await inOrder(projectRoot, () => readMoves(projectRoot));
  const later = moves.filter(({ at }) => at >= time);
  return later.reduce((latest, { changes }) => refactorAssetPathsInSnapshot(latest, changes).nextSnapshot, state);
}
