// Works that lie in several folders under one id, as after copying a folder. Viewers' saves, packages and updates go by the id.
import { join } from 'node:path';
import type { RecentProject } from '../bridge/records.ts';
import { readSettings, writeSettings } from '../userSettings.ts';
import { askFolder } from './folderAnswers.ts';
import { findFolder, type RecentProjects } from './recentProjects.ts';
import { readMain, workIdIn } from './storyFiles.ts';

/** Folders of which the author has said that other ones may hold the same work. */
const ACCEPTED_FILE = 'work-copies.json';

export class WorkCopies {
  readonly #file: string;

  constructor(
    userDataFolder: string,
    private readonly recent: Pick<RecentProjects, 'getRecentProjectEntries'>,
  ) {
    this.#file = join(userDataFolder, ACCEPTED_FILE);
  }

  /** Other known folders with this work, unless the author has accepted them all. A folder that was moved is none. */
  async findUnaccepted(projectRoot: string): Promise<RecentProject[]> {
    const copies = await this.#find(projectRoot);
    const accepted = await this.#accepted();
    return [projectRoot, ...copies.map(({ path }) => path)].every((folder) => accepted.includes(folder)) ? [] : copies;
  }

  async accept(projectRoot: string): Promise<void> {
    const copies = (await this.#find(projectRoot)).map(({ path }) => path);
    await writeSettings(this.#file, { folders: [...new Set([...(await this.#accepted()), projectRoot, ...copies])] });
  }

  async #find(projectRoot: string): Promise<RecentProject[]> {
    const { others } = await findFolder(await this.recent.getRecentProjectEntries(), projectRoot);
    const idIn = (folder: string) => askFolder(folder, async () => workIdIn(await readMain(folder).catch(() => null)));
    const [id, ...otherIds] = await Promise.all([projectRoot, ...others.map(({ path }) => path)].map(idIn));
    return others.filter((_, index) => id && otherIds[index] === id);
  }

  async #accepted(): Promise<string[]> {
    const folders = (await readSettings(this.#file))?.folders;
    return Array.isArray(folders) ? folders : [];
  }
}
