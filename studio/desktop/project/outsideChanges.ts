// Finds the story files that somebody else has written while the studio had their work open: a sync, version control,
// an editor, or a studio on another computer. The known digests are kept in memory, since a sync may replace all files
// in the folder, hidden ones too.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { shortenDigest } from '#schema/checksum.ts';
import { nameKey } from '#schema/ploq/storyPaths.ts';
import { MAIN_FILE, parseRecord, readMain, readOwnFile, SnapshotJournalError, workIdIn } from './storyFiles.ts';

interface OwnStory {
  /**
   * Digests of the texts that this studio itself has read from and written to the story files, by their paths. A file
   * has several while a save is under way, and after one that failed: it may hold the old or the new text.
   */
  files: Map<string, string[]>;
  /** The author can change the work's id, so while a save is under way the file may hold the old or the new one. */
  workIds: string[];
}

const own = new Map<string, OwnStory>();

const digest = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

export const isWatched = (projectRoot: string): boolean => own.has(projectRoot);

/** Notes the files' present content as the studio's own. It is read from the work, or from a copy in `folder`. */
export async function beginWatch(projectRoot: string, paths: string[], folder = projectRoot): Promise<void> {
  const story: OwnStory = { files: new Map(), workIds: [] };
  const look = async (path: string) => {
    // A file that can't be read now counts as somebody else's, so a save copies it before replacing it.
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

/** Forgets the work that lay here, or `assertSameWork` would refuse the new one. Call only for a new folder. */
export const endWatch = (projectRoot: string): boolean => own.delete(projectRoot);

export const ownWorkIds = (projectRoot: string): string[] => own.get(projectRoot)?.workIds ?? [];

/**
 * Fails if another work lies here now: the folder was renamed and another got its name, a second drive got the same
 * letter, or version control has changed the branch.
 */
export async function assertSameWork(projectRoot: string): Promise<void> {
  const known = ownWorkIds(projectRoot);
  // A manifest that can't be read now is no sign of another work.
  const found = known.length > 0 && workIdIn(await readMain(projectRoot).catch(() => null));
  if (found && !known.includes(found)) {
    throw new SnapshotJournalError(`这个位置现在是另一部作品，因此没有写入。把原来的作品放回后可继续: ${projectRoot}`);
  }
}

/** Checksums of the files as this studio last read or saved them, in the short form that `main.json` lists. */
export const ownChecksums = (projectRoot: string): Record<string, string> =>
  Object.fromEntries(
    [...(own.get(projectRoot)?.files ?? [])].map(([path, [found = '']]) => [path, shortenDigest(found)]),
  );

/** Notes a text as the studio's own. Call before writing it to a story file, or after copying it elsewhere. */
export function noteOwnText(projectRoot: string, path: string, text: string | Buffer): void {
  const story = own.get(projectRoot);
  if (story) addText(story, path, text);
}

/** Forgets all but the last noted text of each of these files. Call when a save is complete. */
export function noteSaved(projectRoot: string, paths: Iterable<string>): void {
  const story = own.get(projectRoot);
  if (!story) return;
  for (const path of paths) story.files.set(path, story.files.get(path)?.slice(-1) ?? []);
  story.workIds = story.workIds.slice(-1);
}

/** Whether this digest is known for the file. Ignores letter case in the name, which a save may change. */
const knowsText = (files: OwnStory['files'], path: string, text: string): boolean =>
  files.get(path)?.includes(text) ||
  [...files].some(([known, texts]) => texts.includes(text) && nameKey(known) === nameKey(path));

/** Finds the files whose content the studio has neither read nor written, each with its digest. */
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
