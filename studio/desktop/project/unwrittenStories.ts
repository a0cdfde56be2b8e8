// Keeps stories that couldn't be saved to their folders when their works were closed, as when a network was away. Each
// stays with the user's settings until the folder has it or the author discards it.
import { createHash } from 'node:crypto';
import { readdir, rename, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { UnwrittenStory } from '../bridge/records.ts';
import { folderExists } from './folderAnswers.ts';
import { ownWorkIds } from './outsideChanges.ts';
import { nullWhenMissing, readJsonRecord, writeTextFile } from './projectFs.ts';
import { MAIN_FILE, readOwnFile } from './storyFiles.ts';

interface KeptStory extends Omit<UnwrittenStory, 'savedAt'> {
  projectRoot: string;
  /** All ids that the work may have on its disk, since the author can change the id. */
  workIds: string[];
}

export class UnwrittenStories {
  readonly #folder: string;

  constructor(userDataFolder: string) {
    this.#folder = join(userDataFolder, 'unwritten-stories');
  }

  /** Keeps the edits without touching the work's folder, which may never answer. */
  async keep(projectRoot: string, edits: Pick<UnwrittenStory, 'files' | 'others'>): Promise<void> {
    const story: KeptStory = {
      projectRoot: resolve(projectRoot),
      workIds: ownWorkIds(projectRoot),
      keptAt: Date.now(),
      ...edits,
    };
    const name = createHash('sha256').update(`${story.workIds[0]} ${story.projectRoot}`).digest('hex');
    await writeTextFile(join(this.#folder, `${name}.json`), JSON.stringify(story));
  }

  /** Finds a kept story that an open work's folder doesn't have yet. Null if there is none. */
  async find(projectRoot: string): Promise<UnwrittenStory | null> {
    const kept = await this.#find(projectRoot);
    if (!kept) return null;
    const main = join(projectRoot, MAIN_FILE);
    const { files, others, keptAt } = kept;
    // `main.json` has the checksums of the other story files, so it stands for them.
    let isWritten = true;
    for (const [path, text] of Object.entries({ ...others, [MAIN_FILE]: files[MAIN_FILE] }))
      isWritten &&= String(await readOwnFile(join(projectRoot, path))) === text;
    if (isWritten) {
      await rm(kept.file, { force: true });
      return this.find(projectRoot);
    }
    // Renames the file, or the next story kept for this work would overwrite it.
    await rename(kept.file, join(this.#folder, `${keptAt}.json`));
    return { files, others, keptAt, savedAt: (await stat(main)).mtimeMs };
  }

  /** Deletes only the newest story, which is the one that was found or kept last. */
  async drop(projectRoot: string): Promise<void> {
    const kept = await this.#find(projectRoot);
    if (kept) await rm(kept.file, { force: true });
  }

  async #find(projectRoot: string): Promise<(KeptStory & { file: string }) | undefined> {
    const names = (await readdir(this.#folder).catch(nullWhenMissing)) ?? [];
    const files = names.filter((name) => name.endsWith('.json')).map((name) => join(this.#folder, name));
    const all = await Promise.all(
      files.map(
        async (file) =>
          ({ ...((await readJsonRecord(file)) as KeptStory | null), file }) as KeptStory & { file: string },
      ),
    );
    const ids = ownWorkIds(projectRoot);
    const ofWork = all
      .filter(({ workIds }) => workIds?.some((id) => ids.includes(id)))
      .toSorted((a, b) => b.keptAt - a.keptAt);
    const ofFolder = ofWork.find((story) => story.projectRoot === resolve(projectRoot));
    if (ofFolder) return ofFolder;
    // If the old folder is gone, the work was moved or its drive renamed. Otherwise this folder is a copy.
    for (const story of ofWork) if ((await folderExists(story.projectRoot)) === false) return story;
    return undefined;
  }
}
