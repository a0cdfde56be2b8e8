/** Remembers in the project when files got other names, for states of the work that are kept longer than a session. */
import type { PloqSnapshot } from '#schema';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { lastWrites } from '../saving/lastWrites.ts';
import { type PathChange, refactorAssetPathsInSnapshot } from './renamedPaths.ts';

interface Move {
  /** In milliseconds since 1970. */
  at: number;
  changes: readonly PathChange[];
}

const MOST_MOVES = 500;

const logPath = (projectRoot: string): string => `${projectRoot}/.HV/moved-files.json`;
const inOrder = createQueues();
lastWrites.add(() => inOrder.idle());

async function readMoves(projectRoot: string): Promise<Move[]> {
  const text = await getProjectBridge().readTextFileIfExists(logPath(projectRoot));
  try {
    const moves: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(moves) ? (moves as Move[]) : [];
  } catch {
    // The next move begins a sound file.
    return [];
  }
}

export function logMoves(projectRoot: string, changes: readonly PathChange[]): Promise<void> {
  const move = { at: Date.now(), changes };
  return inOrder(projectRoot, async () => {
    const moves = [...(await readMoves(projectRoot)), move].slice(-MOST_MOVES);
    await getProjectBridge().writeTextFile(logPath(projectRoot), JSON.stringify(moves));
  });
}

/** A state of the work from that time, with the names that its files have now. */
export async function followMovesSince(time: number, state: PloqSnapshot, projectRoot: string): Promise<PloqSnapshot> {
  const moves = await inOrder(projectRoot, () => readMoves(projectRoot));
  const later = moves.filter(({ at }) => at >= time);
  return later.reduce((latest, { changes }) => refactorAssetPathsInSnapshot(latest, changes).nextSnapshot, state);
}
