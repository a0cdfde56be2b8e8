// Works that lie in several folders under one id, as after copying a folder. Viewers' saves, packages and updates go by the id.
import { join } from 'node:path';
import type { RecentProject } from '../bridge/records.ts';
import { readSettings, writeSettings } from '../userSettings.ts';
import { askFolder } from './folderAnswers.ts';
import { findFolder, type RecentProjects } from './recentProjects.ts';
import { readMain, workIdIn } from './storyFiles.ts';

/** Folders that the author has called copies of one work, a list for each. */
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
    const folders = [projectRoot, ...copies.map(({ path }) => path)];
    const isAccepted = (await this.#accepted()).some((list) => folders.every((folder) => list.includes(folder)));
    return isAccepted ? [] : copies;
  }

  async accept(projectRoot: string): Promise<void> {
    const folders = [projectRoot, ...(await this.#find(projectRoot)).map(({ path }) => path)];
    const others = (await this.#accepted()).filter((list) => !list.every((folder) => folders.includes(folder)));
    await writeSettings(this.#file, { copies: [...others, folders] });
  }

  async #find(projectRoot: string): Promise<RecentProject[]> {
    const { others } = await findFolder(await this.recent.getRecentProjectEntries(), projectRoot);
    const idIn = (folder: string) => askFolder(folder, async () => workIdIn(await readMain(folder).catch(() => null)));
    const [id, ...otherIds] = await Promise.all([projectRoot, ...others.map(({ path }) => path)].map(idIn));
    return others.filter((_, index) => id && otherIds[index] === id);
  }

  async #accepted(): Promise<string[][]> {
    const copies = (await readSettings(this.#file))?.copies;
    return Array.isArray(copies) ? copies.filter(Array.isArray) : [];
  }
}
