import type { PathChange } from './renamedPaths.ts';

/** Functions that run after files are renamed or moved. Features that store file paths outside the work add one. */
export const pathFollowers = new Set<(projectRoot: string, changes: readonly PathChange[]) => void>();
