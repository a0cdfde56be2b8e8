import { basename, dirname, join, resolve, sep } from 'node:path';
import { untilFolderAnswers } from './folderAnswers.ts';
import { assertSameWork } from './outsideChanges.ts';
import { refuseOwnLinks } from './ownPlaces.ts';
import { explainLink, isPathInsideRoot, pathExists, resolveLinks } from './projectFs.ts';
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

/** Checks the paths that pages write to. Allowed are projects, and the drafts, export and personal folders. */
export class WriteGuard {
  readonly #seenProjects = new Set<string>();

  constructor(private readonly roots: WriteRoots) {}

  /** Returns the absolute path, or fails if it may not be written. `label` names the action in error messages. */
  async assertWritableProjectPath(candidate: unknown, label: string): Promise<string> {
    const path = await this.assertProjectPath(candidate, label);
    await this.assertSameWorks(path);
    return path;
  }

  /** Checks a path without asking which work lies there, for opening a project. */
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
      throw new Error((closest && (await explainLink(closest, path))) || `${label} 越出允许的作品目录`);
    }
    return path;
  }

  /**
   * Fails if the path's project is gone, as when it was moved away while open. A write would create its folder anew,
   * with the story but without the media. A late write to the system folder of a closed and deleted project fails too.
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

  /** The open projects around the path, and the one whose system folder it lies in, which may be closed already. */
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

  /** Checks a path that is to be deleted or moved. Refuses the drafts and personal folders. */
  async assertRemovablePath(candidate: unknown, label: string): Promise<string> {
    // Links above the path are followed, but not the path itself: deleting a link leaves its target alone.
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
   * The allowed folders around the path. A page can name any folder as recent or watched, so these count only if they
   * are projects. Folders elsewhere aren't looked at, since they may lie on a network that hangs.
   */
  private async collectAllowedWriteRoots(path: string): Promise<string[]> {
    const { drafts, recent, watched, exports, personal } = this.roots;
    // If a list in the user's settings can't be read, it allows nothing. Projects can still be saved.
    const [draftsFolder, recentFolders] = await Promise.all([drafts().catch(() => null), recent().catch(() => [])]);
    const isAround = (root: string) => isPathInsideRoot(root, path);
    const named = [...recentFolders, ...watched()].filter(isAround);
    const areProjects = await Promise.all(named.map((folder) => this.#isProject(folder)));
    const projects = named.filter((_, index) => areProjects[index]);
    const others = [...(draftsFolder ? [draftsFolder] : []), ...exports(), ...(await personal())];
    return [...projects, ...others.filter(isAround)];
  }

  /** Whether a folder is a project. If a clean-up deleted its hidden folder while it was open, `main.json` will do. */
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
