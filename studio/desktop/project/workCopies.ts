// Finds copies of a work. They share its id, so their viewers' saves and packages would be mixed up.
import { join, resolve } from 'node:path';
import { readSettings, writeSettings } from '../userSettings.ts';
import { askFolder } from './folderAnswers.ts';
import { findFolder, type RecentProjects } from './recentProjects.ts';
import { readMain, workIdIn } from './storyFiles.ts';

const FILE = 'work-copies.json';

interface Memory {
  /** Folders of works whose copies the author has accepted. */
  folders: string[];
  /** The id of each work that was opened, by its folder. The list of recent works is too short for this. */
  opened: Record<string, string>;
}

export class WorkCopies {
  readonly #file: string;

  constructor(
    userDataFolder: string,
    private readonly recent: Pick<RecentProjects, 'listedFolders' | 'trashedFolders'>,
  ) {
    this.#file = join(userDataFolder, FILE);
  }

  /** Other folders with this work, unless the author has accepted them all. Folders that are gone don't count. */
  async findUnaccepted(projectRoot: string): Promise<string[]> {
    const copies = await this.#find(projectRoot);
    const { folders } = await this.#read();
    return [projectRoot, ...copies].every((folder) => folders.includes(folder)) ? [] : copies;
  }

  async accept(projectRoot: string): Promise<void> {
    const copies = await this.#find(projectRoot);
    const { folders, opened } = await this.#read();
    await writeSettings(this.#file, { folders: [...new Set([...folders, projectRoot, ...copies])], opened });
  }

  async #find(projectRoot: string): Promise<string[]> {
    const id = await idIn(projectRoot);
    if (!id) return [];
    const { folders, opened } = await this.#read();
    if (opened[projectRoot] !== id) {
      const noting = writeSettings(this.#file, { folders, opened: { ...opened, [projectRoot]: id } });
      await noting.catch((error: unknown) => console.warn('[projectFs] 打开过的作品未能记录:', error));
    }
    const sameId = Object.keys(opened).filter((folder) => opened[folder] === id);
    const trashed = await this.recent.trashedFolders();
    const known = new Set([...(await this.recent.listedFolders()), ...sameId]);
    const present = [...known].filter((folder) => !trashed.includes(resolve(folder))).map((path) => ({ path }));
    const { others } = await findFolder(present, projectRoot);
    const ids = await Promise.all(others.map(({ path }) => idIn(path)));
    return others.flatMap(({ path }, index) => (ids[index] === id ? [path] : []));
  }

  async #read(): Promise<Memory> {
    const { folders, opened } = (await readSettings(this.#file)) ?? {};
    return { folders: Array.isArray(folders) ? folders : [], opened: { ...(opened as Memory['opened']) } };
  }
}

const idIn = (folder: string) => askFolder(folder, async () => workIdIn(await readMain(folder).catch(() => null)));
