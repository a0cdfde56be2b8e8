import { resolve } from 'node:path';
import type { OpenProjects } from './project/dirWatcher.ts';
import { realPath, staysInProject } from './project/projectFs.ts';
import type { SchemeRequest } from './runtime/index.ts';

/** The other hidden folders of a project hold keys, conversations and the settings of other programs. */
const SHOWN_FOLDERS = ['', '.HV/cache', '.HV/edits'];

/**
 * What pages may load from the disk by its path: the project that their window shows, and to the page itself what the user
 * chose in it or dropped. Everything else looks like a missing file. Frames run the code of works and extensions.
 */
export class ServedFiles {
  /** By window. */
  readonly #given = new Map<number, Set<string>>();

  constructor(private readonly projects: Pick<OpenProjects, 'shownRoots'>) {}

  give(windowId: number, path: string): void {
    this.#given.set(windowId, (this.#given.get(windowId) ?? new Set()).add(resolve(path)));
  }

  /** The file itself, links resolved, or null when the page may not see it. */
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
}
