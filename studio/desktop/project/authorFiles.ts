// Whatever takes the place of an author's file, or takes it away, comes through here, and no version is ever lost on the way.
import { createHash } from 'node:crypto';
import { lstat, rm } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import type { KeptFile } from '../bridge/records.ts';
import type { SystemServices } from '../runtime/index.ts';
import type { LogDiskOp } from './diskOpLog.ts';
import { isOwnPlace } from './ownPlaces.ts';
import { nullWhenMissing, readFileBytesIfExists, writeTextFile } from './projectFs.ts';
import { newOriginalsFolder } from './projectMeta.ts';
import { makeFolder, renameWithRetries } from './strictWrite.ts';
import { findStudioProject } from './writeGuard.ts';

/** What a writer believes to lie in a file: the SHA-256 of its content, or null for nothing. */
export type Version = string | null;

export const versionOf = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

export class AuthorFiles {
  readonly #inFileOrder = createQueues();

  constructor(
    private readonly system: Pick<SystemServices, 'moveToTrash'>,
    private readonly log: LogDiskOp,
  ) {}

  /**
   * Writes what a hand has made. A version that it wasn't made from is kept; answers where. Who names none takes the place to
   * be free; in the studio's own folders that means the last word counts.
   */
  write(path: string, content: string | Uint8Array, madeFrom?: Version): Promise<KeptFile | null> {
    return this.#inFileOrder(path, async () => {
      const isOwn = madeFrom === undefined && (await isOwnPlace(path));
      const found = isOwn ? null : await readFileBytesIfExists(path);
      const isKnown = !found || [madeFrom, versionOf(content)].includes(versionOf(found));
      const kept = isKnown ? null : await keptPlace(path);
      if (kept) await writeTextFile(join(kept.projectRoot, kept.place), found!);
      await writeTextFile(path, content);
      return kept;
    });
  }

  /** For tools, and for the studio itself: false, and nothing is written, where the file holds another version by now. */
  writeIfUnchanged(path: string, content: string | Uint8Array, madeFrom: Version): Promise<boolean> {
    return this.#inFileOrder(path, async () => {
      const found = await readFileBytesIfExists(path);
      if ((found && versionOf(found)) !== madeFrom) return false;
      await writeTextFile(path, content);
      return true;
    });
  }

  /** Into the system's bin. Where there is none, into the work's originals; answers that place. */
  async delete(path: string): Promise<KeptFile | null> {
    this.log({ level: 'warn', op: 'deletePath', targetPath: path });
    if (!(await lstat(path).catch(nullWhenMissing))) return null;
    if (await isOwnPlace(path, true)) {
      await rm(path, { recursive: true, maxRetries: 3, retryDelay: 100 });
      return null;
    }
    try {
      await this.system.moveToTrash(path);
      return null;
    } catch (error) {
      const kept = await keptPlace(path);
      this.log({
        level: 'warn',
        op: 'deletePath',
        targetPath: path,
        detail: `kept in ${kept.place}: ${String(error)}`,
      });
      const place = join(kept.projectRoot, kept.place);
      await makeFolder(dirname(place));
      await renameWithRetries(path, place);
      return { ...kept, isDeleted: true };
    }
  }
}

async function keptPlace(path: string): Promise<KeptFile> {
  const projectRoot = await findStudioProject(dirname(path));
  if (!projectRoot) throw new Error(`这里已有别的文件，请换一个名称: ${path}`);
  return { projectRoot, place: `${newOriginalsFolder()}/${relative(projectRoot, path)}` };
}
