// Story files that somebody else has written while the studio had their work open: a sync, version control, an editor.
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { readOwnFile } from './storyFiles.ts';

/** How the studio last saw each work's story files, by their paths. */
const seen = new Map<string, Map<string, string | null>>();

async function look(projectRoot: string, path: string): Promise<string | null> {
  const state = await fs.lstat(join(projectRoot, path)).catch(() => null);
  return state && [state.ino, state.size, state.mtimeMs].join(' ');
}

/** Says that a work is being opened, and which files it reads. */
export async function beginWatch(projectRoot: string, paths: string[]): Promise<void> {
  seen.set(projectRoot, new Map());
  await noteOwnFiles(projectRoot, paths);
}

export async function noteOwnFiles(projectRoot: string, paths: string[]): Promise<void> {
  const files = seen.get(projectRoot);
  await Promise.all(paths.map(async (path) => files?.set(path, await look(projectRoot, path))));
}

/**
 * Finds the files whose content the studio has neither read nor written. Content that `lastGood` has a copy of doesn't
 * count.
 */
export async function findOutsideChanges(projectRoot: string, lastGood: string, paths: string[]): Promise<string[]> {
  const files = seen.get(projectRoot);
  if (!files) return [];
  const isChanged = async (path: string) => {
    const now = await look(projectRoot, path);
    if (now === null || now === files.get(path)) return false;
    const [live, copy] = await Promise.all([projectRoot, lastGood].map((folder) => readOwnFile(join(folder, path))));
    return Boolean(live) && !(copy && live?.equals(copy));
  };
  const changed = await Promise.all(paths.map(isChanged));
  return paths.filter((_, index) => changed[index]);
}
