// Finds the story files that somebody else has written while the studio had their work open: a sync, version control, an
// editor, or a studio on another computer. Nothing in the work's folder can tell whose a file is, since a sync brings all
// of the folder along, hidden copies included.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { shortenDigest } from '#schema/checksum.ts';
import { nameKey } from '#schema/ploq/storyPaths.ts';
import { MAIN_FILE, parseRecord, readMain, readOwnFile, SnapshotJournalError, workIdIn } from './storyFiles.ts';

interface OwnStory {
  /**
   * Digests of the texts that this studio itself has read from and written to the story files, by their paths. A file has
   * two of them while a save is under way, and after one that failed: it may hold the old or the new text.
   */
  files: Map<string, string[]>;
  /** Authors can change the work's id: like a text, it may be the old or the new one while a save is under way. */
  workIds: string[];
}

const own = new Map<string, OwnStory>();

const digest = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

export const isWatched = (projectRoot: string): boolean => own.has(projectRoot);

/** Takes the files for the studio's own as they lie in the work, or in a copy of it. */
export async function beginWatch(projectRoot: string, paths: string[], folder = projectRoot): Promise<void> {
  const story: OwnStory = { files: new Map(), workIds: [] };
  const look = async (path: string) => {
    // A file that can't be read now counts as somebody else's: a save that replaces it keeps it.
    const content = await readOwnFile(join(folder, path)).catch(() => null);
    if (content) addText(story, path, content);
  };
  await Promise.all(paths.map(look));
  own.set(projectRoot, story);
}

function addText(story: OwnStory, path: string, text: string | Buffer): void {
  story.files.set(path, [...(story.files.get(path) ?? []), digest(text)]);
  const workId = path === MAIN_FILE && workIdIn(parseRecord(text));
  if (workId) story.workIds = [...story.workIds.filter((id) => id !== workId), workId];
}

/** To be called for a new folder: a work that lay there before may come back. */
export const endWatch = (projectRoot: string): boolean => own.delete(projectRoot);

export const ownWorkIds = (projectRoot: string): string[] => own.get(projectRoot)?.workIds ?? [];

/**
 * Fails where another work lies by now: the folder was renamed and one from elsewhere has its name, two drives get the same
 * letter, or version control has changed the branch.
 */
export async function assertSameWork(projectRoot: string): Promise<void> {
  const known = ownWorkIds(projectRoot);
  // A manifest that can't be read now tells nothing.
  const found = known.length > 0 && workIdIn(await readMain(projectRoot).catch(() => null));
  if (found && !known.includes(found)) {
    throw new SnapshotJournalError(`这个位置现在是另一部作品，因此没有写入。把原来的作品放回后可继续: ${projectRoot}`);
  }
}

/** The checksums of the files as they were found, in the form in which the root manifest lists them. */
export const ownChecksums = (projectRoot: string): Record<string, string> =>
  Object.fromEntries(
    [...(own.get(projectRoot)?.files ?? [])].map(([path, [found = '']]) => [path, shortenDigest(found)]),
  );

/** To be called before a text is written to a story file, and for a text that is kept elsewhere. */
export function noteOwnText(projectRoot: string, path: string, text: string | Buffer): void {
  const story = own.get(projectRoot);
  if (story) addText(story, path, text);
}

/** To be called once a save is complete: the files hold the texts that were noted last. */
export function noteSaved(projectRoot: string, paths: Iterable<string>): void {
  const story = own.get(projectRoot);
  if (!story) return;
  for (const path of paths) story.files.set(path, story.files.get(path)?.slice(-1) ?? []);
  story.workIds = story.workIds.slice(-1);
}

/** A save may spell a chapter's name otherwise than the work did when it was opened. */
const knowsText = (files: OwnStory['files'], path: string, text: string): boolean =>
  files.get(path)?.includes(text) ||
  [...files].some(([known, texts]) => texts.includes(text) && nameKey(known) === nameKey(path));

/** Finds the files whose content the studio has neither read nor written, each with the digest of that. */
export async function findOutsideChanges(projectRoot: string, paths: string[]): Promise<Map<string, string>> {
  const files = own.get(projectRoot)?.files;
  if (!files) return new Map();
  const look = async (path: string): Promise<[string, string][]> => {
    const content = await readOwnFile(join(projectRoot, path));
    const found = content && digest(content);
    return found && !knowsText(files, path, found) ? [[path, found]] : [];
  };
  return new Map((await Promise.all(paths.map(look))).flat());
}
