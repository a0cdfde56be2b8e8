import { basename, dirname, join, resolve, sep } from 'node:path';
import { untilFolderAnswers } from './folderAnswers.ts';
import { assertSameWork } from './outsideChanges.ts';
import { refuseOwnLinks } from './ownPlaces.ts';
import { isPathInsideRoot, pathExists, resolveLinks } from './projectFs.ts';
import { PROJECT_META_FILE, SYSTEM_DIR } from './projectMeta.ts';
import { MAIN_FILE } from './storyFiles.ts';

const MAX_FOLDERS_UPWARDS = 12;

export interface WriteRoots {
  drafts: () => Promise<string>;
  recent: () => Promise<string[]>;
  watched: () => string[];
  exports: () => Iterable<string>;
  /** The user's Desktop, Downloads and Documents. */
  personal: () => Promise<string[]>;
}

/** All that stands between a page and a write to any place of the disk. */
export class WriteGuard {
  readonly #seenProjects = new Set<string>();

  constructor(private readonly roots: WriteRoots) {}

  /** The path made absolute, or a failure that begins with the label, the name of what was asked for. */
  async assertWritableProjectPath(candidate: unknown, label: string): Promise<string> {
    const path = await this.assertProjectPath(candidate, label);
    await this.assertSameWorks(path);
    return path;
  }

  /** The same for a project that is about to be read: another work may lie there by now. */
  assertProjectPath(candidate: unknown, label: string): Promise<string> {
    return this.check(candidate, label, async (path) => resolveLinks(await refuseOwnLinks(path)));
  }

  private async check(candidate: unknown, label: string, placeOf: (path: string) => Promise<string>): Promise<string> {
    if (typeof candidate !== 'string' || candidate.trim() === '') throw new Error(`${label} 路径无效`);
    const path = resolve(candidate);
    await this.assertProjectsExist(path);
    const project = await findStudioProject(path);
    const around = await this.collectAllowedWriteRoots(path);
    if (project) {
      this.#seenProjects.add(project);
      around.push(project);
    }
    // A link in a project from elsewhere must not lead a write out of it.
    const closest = around.toSorted((a, b) => b.length - a.length)[0];
    if (closest === undefined || !isPathInsideRoot(await resolveLinks(closest), await placeOf(path))) {
      throw new Error(`${label} 越出允许的作品目录`);
    }
    return path;
  }

  /**
   * A project that was moved away while it is open must not come to life again as a folder with some of its files, in which
   * the next save would put the story without its media. Nor one that was closed and deleted, for the sake of a late note.
   */
  private async assertProjectsExist(path: string): Promise<void> {
    for (const root of this.projectsWrittenTo(path)) {
      await untilFolderAnswers(root);
      if (!(await pathExists(root))) throw new Error(`作品文件夹不存在或无法访问: ${root}`);
    }
  }

  private async assertSameWorks(path: string): Promise<void> {
    for (const root of this.projectsWrittenTo(path)) await assertSameWork(resolve(root));
  }

  /** Those that are open, and one that was closed before its last note was written. */
  private projectsWrittenTo(path: string): string[] {
    const [noted, note] = path.split(`${sep}${SYSTEM_DIR}${sep}`, 2);
    const open = this.roots.watched().filter((root) => isPathInsideRoot(root, path));
    return note ? [...open, noted!] : open;
  }

  async assertWritableProjectPaths(candidates: unknown[], label: string): Promise<string[]> {
    const paths: string[] = [];
    for (const candidate of candidates) paths.push(await this.assertWritableProjectPath(candidate, label));
    return paths;
  }

  /** For what takes a folder away: the user's own folders and the drafts folder stay, whatever a page asks. */
  async assertRemovablePath(candidate: unknown, label: string): Promise<string> {
    // A link can go: what it leads to stays.
    const path = await this.check(candidate, label, async (own) =>
      join(await resolveLinks(await refuseOwnLinks(dirname(own))), basename(own)),
    );
    await this.assertSameWorks(path);
    const kept = [await this.roots.drafts(), ...(await this.roots.personal())];
    if (kept.some((folder) => isPathInsideRoot(path, folder)))
      throw new Error(`${label} 不能用于系统文件夹或草稿文件夹`);
    return path;
  }

  /**
   * Those around the path, read afresh for each check: a project that was just opened is writable at once. A page can name
   * any folder as recent or watched, so these count only where they are projects. Folders elsewhere aren't looked at: they
   * may lie on a network that hangs.
   */
  private async collectAllowedWriteRoots(path: string): Promise<string[]> {
    const { drafts, recent, watched, exports, personal } = this.roots;
    // A list of the user's settings that can't be read allows nothing, and stops no save of a project.
    const [draftsFolder, recentFolders] = await Promise.all([drafts().catch(() => null), recent().catch(() => [])]);
    const isAround = (root: string) => isPathInsideRoot(root, path);
    const named = [...recentFolders, ...watched()].filter(isAround);
    const areProjects = await Promise.all(named.map((folder) => this.#isProject(folder)));
    const projects = named.filter((_, index) => areProjects[index]);
    const others = [...(draftsFolder ? [draftsFolder] : []), ...exports(), ...(await personal())];
    return [...projects, ...others.filter(isAround)];
  }

  /** A clean-up of hidden folders must not stop the saves of an open work, whose story tells it from an empty mount point. */
  async #isProject(folder: string): Promise<boolean> {
    if (await isStudioProject(folder)) return true;
    return this.#seenProjects.has(resolve(folder)) && pathExists(join(folder, MAIN_FILE));
  }
}

export const isStudioProject = (folder: string): Promise<boolean> =>
  pathExists(join(folder, SYSTEM_DIR, PROJECT_META_FILE));

export async function findStudioProject(path: string): Promise<string | null> {
  let folder = path;
  for (let i = 0; i < MAX_FOLDERS_UPWARDS; i++) {
    if (await isStudioProject(folder)) return folder;
    if (dirname(folder) === folder) return null;
    folder = dirname(folder);
  }
  return null;
}
