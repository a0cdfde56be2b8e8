/**
 * Remembers the story files of each project as last read or written, so that a save sends only changed ones. All saves
 * pass through here one after another, so the files on the disk fit together.
 */
import { PLOQ_OFFICIAL_EXTENSIONS_PATH, PLOQ_RUNTIME_EXTENSIONS_PATH } from '#schema';
import { normalizeRootKey } from '../files/assetResolvers.ts';
import type { SavedSnapshot } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';

/** The texts of the story files, by path. */
export type StoryEntries = ReadonlyMap<string, string>;
type CommitFiles = (projectRoot: string, changed: Record<string, string>, allPaths: string[]) => Promise<SavedSnapshot>;

/** When the work is opened, these files are ignored unless they match the checksums in `main.json`. */
export const CHECKED_FILES = [PLOQ_RUNTIME_EXTENSIONS_PATH, PLOQ_OFFICIAL_EXTENSIONS_PATH];

const baselines = new Map<string, StoryEntries>();
/** The files of each project that were written since it was read. */
const writtenHere = new Map<string, Set<string>>();
const preparations = new Map<string, () => Promise<unknown>>();
const inProjectOrder = createQueues();

/** Remembers the story files that were just read. */
export function rememberEntryBaseline(projectRoot: string, entries: StoryEntries): void {
  baselines.set(normalizeRootKey(projectRoot), new Map(entries));
  writtenHere.delete(normalizeRootKey(projectRoot));
}

export function forgetEntryBaseline(projectRoot: string): void {
  baselines.delete(normalizeRootKey(projectRoot));
}

function diffDirtyEntries(projectRoot: string, entries: StoryEntries): Map<string, string> {
  const baseline = baselines.get(normalizeRootKey(projectRoot));
  return new Map([...entries].filter(([path, text]) => baseline?.get(path) !== text));
}

/** Sets a task to run before the project's next save. While the task fails, nothing is written. */
export function prepareNextCommit(projectRoot: string, prepare: (() => Promise<unknown>) | null): void {
  const key = normalizeRootKey(projectRoot);
  if (prepare) preparations.set(key, prepare);
  else preparations.delete(key);
}

/** Reads the project's files while no save is under way. */
export const readBetweenCommits = <T>(projectRoot: string, read: () => Promise<T>): Promise<T> =>
  inProjectOrder(normalizeRootKey(projectRoot), read);

export function commitEntriesDelta(projectRoot: string, entries: StoryEntries, commit: CommitFiles): Promise<void> {
  const key = normalizeRootKey(projectRoot);
  return inProjectOrder(key, async () => {
    await preparations.get(key)?.();
    preparations.delete(key);
    try {
      const changed = diffDirtyEntries(projectRoot, entries);
      const written = new Set([...(writtenHere.get(key) ?? []), ...changed.keys()]);
      const { isRefused, originals } = await commit(projectRoot, Object.fromEntries(changed), [...entries.keys()]);
      // The save was refused, since the files were changed elsewhere. The next save sends the changes again.
      if (isRefused) return;
      // If another program has changed files (`originals`), send earlier saves again: it may have replaced them too.
      const ours = new Set([...written, ...CHECKED_FILES]);
      const earlier = [...entries].filter(([path]) => ours.has(path) && !changed.has(path));
      if (originals && earlier.length > 0) {
        await commit(projectRoot, Object.fromEntries(earlier), [...entries.keys()]);
      }
      baselines.set(key, new Map(entries));
      writtenHere.set(key, written);
    } catch (error) {
      forgetEntryBaseline(projectRoot);
      throw error;
    }
  });
}
