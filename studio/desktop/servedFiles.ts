import { resolve } from 'node:path';
import type { OpenProjects } from './project/openProjects.ts';
import { explainLink, realPath, staysInProject } from './project/projectFs.ts';
import type { SchemeRequest } from './runtime/index.ts';

/** The parts of a project that pages may load. Other hidden folders may hold keys, conversations or settings. */
const SHOWN_FOLDERS = ['', '.HV/cache', '.HV/edits'];

/**
 * Decides which files of the disk a page may load: those of the project that its window shows, and those that the user
 * has picked or dropped. Frames don't get the latter, since they run the code of works and extensions. Everything else
 * looks like a missing file.
 */
export class ServedFiles {
  /** The files that the user has picked or dropped, by window. */
  readonly #given = new Map<number, Set<string>>();

  constructor(private readonly projects: Pick<OpenProjects, 'shownRoots'>) {}

  give(windowId: number, path: string): void {
    this.#given.set(windowId, (this.#given.get(windowId) ?? new Set()).add(resolve(path)));
  }

  /** Returns the file's path with links resolved, or null if the page may not load it. */
  async find(
    asked: string,
    { windowId, isFrame }: Pick<SchemeRequest, 'windowId' | 'isFrame'>,
  ): Promise<string | null> {
    if (!isFrame && this.#given.get(windowId)?.has(resolve(asked))) return realPath(asked);
    for (const root of this.projects.shownRoots(windowId)) {
      for (const folder of SHOWN_FOLDERS) if (await staysInProject(root, asked, folder)) return realPath(asked);
    }
    return null;
  }

  /** Tells an author who keeps films on another drive why they aren't shown. Undefined for all other missing files. */
  async explainMissing(asked: string, windowId: number): Promise<string | undefined> {
    const reasons = this.projects.shownRoots(windowId).map((root) => explainLink(root, asked));
    return (await Promise.all(reasons)).find(Boolean);
  }
}
