// Writes and deletes the author's files. A write first copies a version that the writer hasn't seen.
import { createHash } from 'node:crypto';
import { copyFile, lstat, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import type { KeptFile } from '../bridge/records.ts';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import type { SystemServices } from '../runtime/index.ts';
import type { LogDiskOp } from './diskOpLog.ts';
import { isOwnPlace, ownPlace } from './ownPlaces.ts';
import { findFreePath, nullWhenMissing, writeTextFile } from './projectFs.ts';
import { newOriginalsFolder } from './projectMeta.ts';
import { makeFolder, PATIENTLY, withRetries } from './strictWrite.ts';
import { flushFile, moveToFreeName } from './wholeFiles.ts';
import { findStudioProject } from './writeGuard.ts';

/** The SHA-256 of a file's content, or null for a missing file. */
export type Version = string | null;

export const versionOf = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

/** Deletes a cache or build, or a part of it, and returns the path. If a link lies there, only the link is deleted. */
export async function dropOwn(projectRoot: string, place: string): Promise<string> {
  if (!/^(?:\.HV\/(?:build-)?cache|build\/dist)(?:\/|$)/.test(place)) throw new Error(`Not the studio's own: ${place}`);
  const path = join(await ownPlace(projectRoot, dirname(place)), basename(place));
  await rm(path, { recursive: true, force: true, ...PATIENTLY });
  return path;
}

export class AuthorFiles {
  readonly #inFileOrder = createQueues();

  constructor(
    private readonly system: Pick<SystemServices, 'moveToTrash'>,
    private readonly log: LogDiskOp,
  ) {}

  /**
   * Writes a file. If a version other than `madeFrom` would be lost, it is copied first, and the copy's place returned.
   * Without `madeFrom`, files in the studio's own folders aren't copied.
   */
  write(path: string, content: string | Uint8Array, madeFrom?: Version): Promise<KeptFile | null> {
    return this.#inFileOrder(path, async () => {
      const isTakenAsFree = madeFrom === undefined;
      const found = isTakenAsFree && (await isOwnPlace(path)) ? null : await versionAt(path);
      const kept = !found || [madeFrom, versionOf(content)].includes(found) ? null : await keptPlace(path);
      if (kept) {
        const copy = join(kept.projectRoot, kept.place);
        await makeFolder(dirname(copy));
        await copyFile(path, copy);
        await flushFile(copy);
      }
      await writeTextFile(path, content);
      return kept;
    });
  }

  /** Writes only while the file still holds the version `madeFrom`; else returns false. */
  writeIfUnchanged(path: string, content: string | Uint8Array, madeFrom: Version): Promise<boolean> {
    return this.#inFileOrder(path, async () => {
      if ((await versionAt(path)) !== madeFrom) return false;
      await writeTextFile(path, content);
      return true;
    });
  }

  /** Moves a file to the system's trash, else to the work's originals. In `.HV` it is deleted for good. */
  delete(path: string): Promise<KeptFile | null> {
    return this.#inFileOrder(path, async () => {
      this.log({ level: 'warn', op: 'deletePath', targetPath: path });
      if (!(await lstat(path).catch(nullWhenMissing))) return null;
      if (await isOwnPlace(path, true)) {
        await rm(path, { recursive: true, ...PATIENTLY });
        return null;
      }
      try {
        await this.system.moveToTrash(path);
        return null;
      } catch (error) {
        if (!(await lstat(path).catch(nullWhenMissing))) return null;
        const { projectRoot, place } = await keptPlace(path);
        const folder = join(projectRoot, dirname(place));
        await makeFolder(folder);
        const findFree = () => findFreePath(folder, basename(path), false);
        const kept = await withRetries(() => moveToFreeName(path, findFree));
        this.log({ level: 'warn', op: 'deletePath', targetPath: path, detail: `kept in ${kept}: ${String(error)}` });
        return { projectRoot, place: relative(projectRoot, kept).replaceAll(sep, '/'), isDeleted: true };
      }
    });
  }
}

async function versionAt(path: string): Promise<Version> {
  const state = await stat(path).catch(nullWhenMissing);
  if (!state) return null;
  // Reading a pipe or a device may never end.
  if (!state.isFile() && !state.isDirectory()) throw new Error(`不是普通文件，无法读取: ${path}`);
  return computeFileSha256(path);
}

async function keptPlace(path: string): Promise<KeptFile> {
  const projectRoot = await findStudioProject(dirname(path));
  if (!projectRoot) throw new Error(`这里已有别的文件，请换一个名称: ${path}`);
  return { projectRoot, place: `${newOriginalsFolder()}/${relative(projectRoot, path).replaceAll(sep, '/')}` };
}
