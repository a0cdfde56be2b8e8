import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { RecentProject, TrashedProject } from '../bridge/records.ts';
import type { SystemServices } from '../runtime/index.ts';
import { readSettings, writeSettings } from '../userSettings.ts';
import { askFolder, assertFolderAnswers, folderExists, PATIENCE_MS, realFolder } from './folderAnswers.ts';
import { readEntries } from './folderEntries.ts';
import { isPathInsideRoot, nullWhenMissing } from './projectFs.ts';
import { PROJECT_META_FILE, type ProjectMetaFiles, SYSTEM_DIR, TEMPLATE_DRAFT_DIR } from './projectMeta.ts';
import { createQueue } from '../bridge/queue.ts';
import { MAIN_FILE, readMain, workIdIn } from './storyFiles.ts';
import { renameWithRetries } from './strictWrite.ts';
import { dropUnfinished, unfinishedIn } from './wholeFiles.ts';
import { messageOf } from '../unknownValues.ts';

const RECENT_PROJECTS_FILE = 'recent-projects.json';
const TRASH_PROJECTS_FILE = 'trash-projects.json';
const RECENT_PROJECTS_LIMIT = 9;
const TRASH_RETENTION_MS = 7 * 86_400_000;

interface Needs {
  userDataFolder: string;
  system: SystemServices;
  meta: ProjectMetaFiles;
  readCover(projectRoot: string): Promise<string | undefined>;
  getDraftsDirectory(): Promise<string>;
}

/**
 * Keeps the list of recent projects and that of the studio's own trash, whose folders stay where they are until they
 * expire or are deleted. Each list has a queue; a task that needs both enters the trash's first, against deadlocks. A
 * work enters its new list before it leaves the old one, so that a crash never leaves it in neither.
 */
export class RecentProjects {
  readonly #inRecentOrder = createQueue();
  readonly #inTrashOrder = createQueue();
  readonly #recentFile: string;
  readonly #trashFile: string;

  constructor(private readonly needs: Needs) {
    this.#recentFile = join(needs.userDataFolder, RECENT_PROJECTS_FILE);
    this.#trashFile = join(needs.userDataFolder, TRASH_PROJECTS_FILE);
  }

  // Recent projects

  /** The paths in the list, without a check that the folders exist. */
  async listedFolders(): Promise<string[]> {
    return (await readProjects(this.#recentFile)).filter(isRecentProject).map(({ path }) => path);
  }

  /** The latest projects, without folders that are gone. A folder that doesn't answer now, as on a network, stays. */
  async getRecentProjectEntries(): Promise<RecentProject[]> {
    const entries = (await readProjects(this.#recentFile)).filter(isRecentProject);
    const exist = await Promise.all(entries.map(({ path }) => folderExists(path)));
    const present = entries
      .filter((_, index) => exist[index] !== false)
      .map(({ path, title, lastOpenedAt }) => ({ path, title, lastOpenedAt }))
      .toSorted((a, b) => b.lastOpenedAt - a.lastOpenedAt);
    return firstOfEachPath(present).slice(0, RECENT_PROJECTS_LIMIT);
  }

  async getRecentProjects(): Promise<RecentProject[]> {
    const withCover = async (entry: RecentProject) => {
      if ((await folderExists(entry.path)) === undefined) return { ...entry, isUnreachable: true };
      const coverUrl = await this.needs.readCover(entry.path);
      return coverUrl ? { ...entry, coverUrl } : entry;
    };
    return Promise.all((await this.getRecentProjectEntries()).map(withCover));
  }

  /** Notes that a work was opened. It leaves the trash, so that its folder isn't deleted when it expires there. */
  touchRecentProject(path: string, title: string): Promise<void> {
    return this.#inTrashOrder(async () => {
      const { found, others } = await this.#findInTrash(path);
      await this.#touch(path, title);
      if (found) await this.#writeTrash(others);
    });
  }

  #touch(path: string, title: string): Promise<number> {
    return this.#inRecentOrder(async () => {
      const lastOpenedAt = Date.now();
      const { others } = await findFolder(await this.getRecentProjectEntries(), path);
      const projects = [{ path: resolve(path), title, lastOpenedAt }, ...others].slice(0, RECENT_PROJECTS_LIMIT);
      await writeSettings(this.#recentFile, { projects });
      return lastOpenedAt;
    });
  }

  removeRecentProject(path: string): Promise<void> {
    return this.#inRecentOrder(async () => {
      const { others } = await findFolder(await this.getRecentProjectEntries(), path);
      await writeSettings(this.#recentFile, { projects: others });
    });
  }

  // The studio's trash

  async trashedFolders(): Promise<string[]> {
    return (await readProjects(this.#trashFile)).map(({ path }) => path);
  }

  getTrashedProjects(): Promise<TrashedProject[]> {
    return this.#inTrashOrder(async () => {
      const entries = await this.#purgeExpired();
      const exist = await Promise.all(entries.map(({ path }) => folderExists(path)));
      const present = entries.filter((_, index) => exist[index] !== false);
      if (present.length < entries.length) await this.#writeTrash(present);
      return Promise.all(
        present.map(async (entry) => ({ ...entry, coverUrl: await this.needs.readCover(entry.path) })),
      );
    });
  }

  /** Moves the project from the recent list to the trash's. Its folder stays where it is. */
  trashProject(path: string): Promise<TrashedProject> {
    return this.#inTrashOrder(async () => {
      const root = resolve(path);
      const { found: recent } = await findFolder(await this.getRecentProjectEntries(), path);
      const title = recent?.title || (await this.#titleInMeta(root)) || basename(root);
      const deletedAt = Date.now();
      const entry: TrashedProject = {
        path: root,
        title,
        // If the clock was put back, the last opening could lie after the deletion, as if the work had been reopened.
        lastOpenedAt: Math.min(recent?.lastOpenedAt ?? deletedAt, deletedAt),
        deletedAt,
        expireAt: deletedAt + TRASH_RETENTION_MS,
        workId: workIdIn(await readMain(root).catch(() => null)),
      };
      await this.#writeTrash([entry, ...(await this.#findInTrash(path)).others]);
      await this.removeRecentProject(path);
      return entry;
    });
  }

  restoreTrashedProject(path: string): Promise<RecentProject | null> {
    return this.#inTrashOrder(async () => {
      const { found, others } = await this.#findInTrash(path);
      if (!found) return null;
      const root = resolve(path);
      const title = (await this.#titleInMeta(root)) || found.title;
      const lastOpenedAt = await this.#touch(root, title);
      await this.#writeTrash(others);
      return { path: root, title, lastOpenedAt };
    });
  }

  /**
   * Deletes the folder of a project in the trash. Returns false if the system's trash refuses the folder, which then
   * stays: only `forGood` deletes it without the system's trash.
   */
  hardDeleteTrashedProject(path: string, forGood = false): Promise<boolean> {
    return this.#inTrashOrder(async () => {
      const { found, others } = await this.#findInTrash(path);
      if (!found) return true;
      const isDeleted = await this.#deleteFolder(found, forGood);
      if (isDeleted) await this.#writeTrash(others);
      return isDeleted;
    });
  }

  /** Deletes the works that the author was shown: another window may have put more into the trash since. */
  clearAllTrashedProjects(shown: string[]): Promise<void> {
    return this.#inTrashOrder(async () => {
      const entries = await this.#readTrashProjectsRaw();
      const failures = new Map<TrashedProject, unknown>();
      const cleared = entries.filter(({ path }) => shown.includes(path));
      for (const entry of cleared) {
        const isDeleted = await this.#deleteFolder(entry).catch((error: unknown) => void failures.set(entry, error));
        if (isDeleted === false) failures.set(entry, '系统废纸篓没有收下，作品仍在原处，可逐一彻底删除');
      }
      await this.#writeTrash(entries.filter((entry) => !cleared.includes(entry) || failures.has(entry)));
      const [reason] = failures.values();
      const titles = [...failures.keys()].map(({ title }) => title).join('、');
      if (titles) throw new Error(`未能删除：${titles}。${messageOf(reason)}`);
    });
  }

  async purgeExpiredTrashedProjects(): Promise<void> {
    await this.#inTrashOrder(() => this.#purgeExpired());
  }

  async #purgeExpired(): Promise<TrashedProject[]> {
    const entries = await Promise.all((await this.#readTrashProjectsRaw()).map(renewIfInUse));
    const now = Date.now();
    const expired = entries.filter(({ expireAt }) => expireAt && now >= expireAt);
    if (expired.length === 0) return entries;
    const refused: TrashedProject[] = [];
    for (const entry of expired) {
      try {
        if ((await folderExists(entry.path)) && (await isStillThere(entry))) {
          await this.needs.system.moveToTrash(await this.#folderToDelete(entry));
        }
      } catch (error) {
        console.warn('[projectFs] 硬删除过期项目失败:', entry.path, error);
        refused.push(entry);
      }
    }
    // Folders that couldn't be deleted stay in the list, where the author can delete them for good.
    const remaining = entries.filter((entry) => !expired.includes(entry) || refused.includes(entry));
    await this.#writeTrash(remaining);
    return remaining;
  }

  async #deleteFolder(entry: TrashedProject, forGood = false): Promise<boolean> {
    if (!(await assertFolderAnswers(entry.path, PATIENCE_MS))) return true;
    const folder = await this.#folderToDelete(entry);
    if (forGood) {
      // Windows refuses to rename a folder while a program uses a file in it, so then nothing is deleted.
      const aside = unfinishedIn(dirname(folder));
      await renameWithRetries(folder, aside);
      // Files that can't be deleted get their old place back, where the author sees them.
      await dropUnfinished(aside).finally(() => renameWithRetries(aside, folder).catch(nullWhenMissing));
      return true;
    }
    try {
      await this.needs.system.moveToTrash(folder);
      return true;
    } catch (error) {
      console.warn('[projectFs] 移到系统回收站失败:', entry.path, error);
      return false;
    }
  }

  /** The project's folder, or its parent if that was made for a template's draft and holds nothing else. */
  async #folderToDelete(entry: TrashedProject): Promise<string> {
    const projectRoot = entry.path;
    if (!(await isStillThere(entry)) || (await holdsAnotherProject(projectRoot))) {
      throw new Error(`这里不再是（或不只是）删除的那部作品，因此没有删除: ${projectRoot}`);
    }
    const parent = dirname(projectRoot);
    if (basename(projectRoot) !== TEMPLATE_DRAFT_DIR || (await readdir(parent)).length > 1) return projectRoot;
    const isInDrafts = (await folderKey(dirname(parent))) === (await folderKey(await this.needs.getDraftsDirectory()));
    return isInDrafts ? parent : projectRoot;
  }

  async #readTrashProjectsRaw(): Promise<TrashedProject[]> {
    const entries = (await readProjects(this.#trashFile)) as TrashedProject[];
    const opened = new Map((await this.getRecentProjectEntries()).map((entry) => [pathKey(entry.path), entry]));
    // Leaves out works that were opened after their deletion, as a crash or an older version may have left them here.
    const deleted = entries.filter((entry) => {
      const { lastOpenedAt } = opened.get(pathKey(entry.path)) ?? entry;
      return !(lastOpenedAt > entry.deletedAt);
    });
    return firstOfEachPath(deleted.toSorted((a, b) => (b.deletedAt || 0) - (a.deletedAt || 0)));
  }

  async #findInTrash(path: string) {
    return findFolder(await this.#readTrashProjectsRaw(), path);
  }

  #writeTrash(projects: TrashedProject[]): Promise<void> {
    return writeSettings(this.#trashFile, { projects });
  }

  async #titleInMeta(projectRoot: string): Promise<string | undefined> {
    if (!(await folderExists(projectRoot))) return undefined;
    const meta = await this.needs.meta.readProjectMeta(projectRoot).catch(() => null);
    return typeof meta?.title === 'string' ? meta.title : undefined;
  }
}

/** Whether the folder still holds the deleted work, and not another one or none. Assumed if its id is unknown. */
const isStillThere = async ({ path, workId }: TrashedProject): Promise<boolean> =>
  workId === undefined || workIdIn(await readMain(path)) === workId;

async function holdsAnotherProject(projectRoot: string): Promise<boolean> {
  const own = join(projectRoot, SYSTEM_DIR);
  return (await readEntries(projectRoot, true)).some(
    ({ name, parentPath }) =>
      name === PROJECT_META_FILE && basename(parentPath) === SYSTEM_DIR && !isPathInsideRoot(own, parentPath),
  );
}

async function readProjects(file: string): Promise<{ path: string }[]> {
  const projects = (await readSettings(file))?.projects;
  if (!Array.isArray(projects)) return [];
  return projects.filter((entry): entry is { path: string } => typeof entry?.path === 'string');
}

const isRecentProject = (entry: { path: string }): entry is RecentProject =>
  'title' in entry && typeof entry.title === 'string' && 'lastOpenedAt' in entry && Number.isFinite(entry.lastOpenedAt);

/** Returns the entry. A work that another computer still uses expires a week after its last save at the earliest. */
async function renewIfInUse(entry: TrashedProject): Promise<TrashedProject> {
  if (Date.now() < entry.expireAt) return entry;
  const main = await askFolder(entry.path, () => stat(join(entry.path, MAIN_FILE)).catch(() => null));
  // A folder that doesn't answer now doesn't expire yet.
  const savedAt = main === undefined ? Date.now() : (main?.mtimeMs ?? 0);
  return { ...entry, expireAt: Math.max(entry.expireAt, savedAt + TRASH_RETENTION_MS) };
}

/** Makes paths comparable: Windows ignores letter case. */
const pathKey = (path: string): string => (process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path));
const folderKey = async (path: string): Promise<string> => pathKey(await realFolder(path));

export async function findFolder<Entry extends { path: string }>(entries: Entry[], path: string) {
  const [wanted, ...keys] = await Promise.all([path, ...entries.map((entry) => entry.path)].map(folderKey));
  return {
    found: entries.find((_, index) => keys[index] === wanted),
    others: entries.filter((_, index) => keys[index] !== wanted),
  };
}

function firstOfEachPath<Entry extends { path: string }>(entries: Entry[]): Entry[] {
  const byPath = new Map<string, Entry>();
  for (const entry of entries) {
    const key = pathKey(entry.path);
    if (!byPath.has(key)) byPath.set(key, entry);
  }
  return [...byPath.values()];
}
