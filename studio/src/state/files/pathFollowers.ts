import type { PathChange } from './renamedPaths.ts';

/** Features that keep something by a file's path, outside the work, enter here how it follows a rename or a move. */
export const pathFollowers = new Set<(projectRoot: string, changes: readonly PathChange[]) => void>();
