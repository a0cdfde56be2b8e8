// Finds the story files that somebody else has written while the studio had their work open: a sync, version control, an
// editor, or a studio on another computer. Nothing in the work's folder can tell whose a file is, since a sync brings all
// of the folder along, hidden copies included.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { shortenDigest } from '#schema/checksum.ts';
import { readOwnFile } from './storyFiles.ts';

/**
 * Digests of the texts that this studio itself has read from and written to each work's story files, by their paths. A
 * file has two of them while a save is under way, and after one that failed: it may hold the old or the new text.
 */
const own = new Map<string, Map<string, string[]>>();

const digest = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

export const isWatched = (projectRoot: string): boolean => own.has(projectRoot);

/** Takes the files for the studio's own as they lie in the work, or in a copy of it. */
export async function beginWatch(projectRoot: string, paths: string[], folder = projectRoot): Promise<void> {
  const files = new Map<string, string[]>();
  const look = async (path: string) => {
    // A file that can't be read now counts as somebody else's: a save that replaces it keeps it.
    const content = await readOwnFile(join(folder, path)).catch(() => null);
    if (content) files.set(path, [digest(content)]);
  };
  await Promise.all(paths.map(look));
  own.set(projectRoot, files);
}

/** The checksums of the files as they were found, in the form in which the root manifest lists them. */
export const ownChecksums = (projectRoot: string): Record<string, string> =>
  Object.fromEntries([...(own.get(projectRoot) ?? [])].map(([path, [found = '']]) => [path, shortenDigest(found)]));

/** To be called before a text is written to a story file, and for a text that is kept elsewhere. */
export function noteOwnText(projectRoot: string, path: string, text: string | Uint8Array): void {
  const files = own.get(projectRoot);
  files?.set(path, [...(files.get(path) ?? []), digest(text)]);
}

/** To be called once a save is complete: the files hold the texts that were noted last. */
export function noteSaved(projectRoot: string, paths: Iterable<string>): void {
  const files = own.get(projectRoot);
  for (const path of paths) files?.set(path, files.get(path)?.slice(-1) ?? []);
}

/** Finds the files whose content the studio has neither read nor written. */
export async function findOutsideChanges(projectRoot: string, paths: string[]): Promise<string[]> {
  const files = own.get(projectRoot);
  if (!files) return [];
  const isForeign = async (path: string) => {
    const content = await readOwnFile(join(projectRoot, path));
    return content !== null && !files.get(path)?.includes(digest(content));
  };
  const foreign = await Promise.all(paths.map(isForeign));
  return paths.filter((_, index) => foreign[index]);
}
