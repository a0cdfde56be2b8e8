import type { PathChange } from './renamedPaths.ts';

/** Called after files are renamed or moved. Features that store file paths outside the work add a function. */
export const pathFollowers = new Set<(projectRoot: string, changes: readonly PathChange[]) => void>();
