import { once } from 'node:events';
import { cp, lstat, readdir, readlink, stat, symlink } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { nameFinder, nameKey, PLOQ_LIVE_ROOT_FILES } from '#schema/ploq/storyPaths.ts';
import { sanitizeItemName } from '../bridge/itemNames.ts';
import type { ImportFailure, ImportProgress, ImportResult } from '../bridge/records.ts';
import { CLOUD_DRAFT_MARKER } from '../bridge/templateRecords.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import type { LogDiskOp } from './diskOpLog.ts';
import { remapDownloadIndexForMove } from './downloadIndex.ts';
import { type FolderEntry, readEntries } from './folderEntries.ts';
import { dropListed, listFiles } from './madeFiles.ts';
import { copyNumber, findFreePath, isPathInsideRoot, nullWhenMissing, pathExists, realPath } from './projectFs.ts';
import { makeFolder, renameWithRetries, withRetries } from './strictWrite.ts';
import { moveToFreeName, UNFINISHED_WRITE, writeWhole } from './wholeFiles.ts';
import { isStudioProject } from './writeGuard.ts';
import { messageOf } from '../unknownValues.ts';

interface ImportRun {
  currentFile: string;
  cancelling: AbortController;
}

/** A window's imports that overlap. The page gets one common progress, or the first to end would hide the others. */
interface WindowImports {
  running: Set<ImportRun>;
  total: number;
  begun: number;
  importedCount: number;
  failures: ImportFailure[];
  isCancelled: boolean;
}

export class FileOperations {
  readonly #imports = new Map<DesktopWindow, WindowImports>();

  constructor(private readonly log: LogDiskOp) {}

  isImporting(window: DesktopWindow): boolean {
    return this.#imports.has(window);
  }

  /** Ends the window's imports at once. A copy still being written is deleted when the system has finished it. */
  cancelActiveImport(from: DesktopWindow): void {
    for (const { cancelling } of this.#imports.get(from)?.running ?? []) cancelling.abort();
  }

  /** Brings files and folders from outside into the project; one that fails does not stop the others. */
  async importPathsToFolder(sources: string[], targetDir: string, from: DesktopWindow): Promise<ImportResult> {
    const all = this.#imports.get(from) ?? {
      running: new Set(),
      total: 0,
      begun: 0,
      importedCount: 0,
      failures: [],
      isCancelled: false,
    };
    const run: ImportRun = { currentFile: '', cancelling: new AbortController() };
    const { signal } = run.cancelling;
    const cancelled = once(signal, 'abort').then(() => null);
    const paths: string[] = [];
    const failures: ImportFailure[] = [];
    const noteFailure = (path: string, error: unknown) => {
      const detail = messageOf(error);
      this.log({ level: 'error', op: 'importPathItem', targetPath: path, detail });
      failures.push({ path, error: detail });
      all.failures.push({ path, error: detail });
    };
    const report = () => {
      if (!from.isDestroyed) from.send('project:import-progress', progressOf(all));
    };

    this.#imports.set(from, all);
    all.running.add(run);
    all.total += sources.length;
    try {
      await makeFolder(targetDir);
      for (const source of sources) {
        if (signal.aborted) break;
        run.currentFile = basename(source);
        all.begun++;
        report();
        try {
          const path = await Promise.race([copyInto(targetDir, source, undefined, signal), cancelled]);
          if (path === null) break;
          paths.push(path);
          const files = await listCopied(path);
          const links = files.filter((entry) => entry.isSymbolicLink());
          for (const { parentPath, name } of links) {
            noteFailure(join(source, relative(path, parentPath), name), '链接所指的文件不存在');
          }
          // A folder counts as the files in it.
          const count = Math.max(1, files.length);
          all.importedCount += count - links.length;
          all.begun += count - 1;
          all.total += count - 1;
        } catch (error) {
          noteFailure(source, error);
        }
      }
    } catch (error) {
      for (const source of sources) noteFailure(source, error);
      throw error;
    } finally {
      all.running.delete(run);
      all.isCancelled ||= signal.aborted;
      if (all.running.size === 0) this.#imports.delete(from);
      report();
      if (!from.isDestroyed) from.send('project:dir-changed');
    }
    return { paths, failures, cancelled: signal.aborted };
  }

  async copyPathsToFolder(sources: string[], targetDir: string): Promise<void> {
    await makeFolder(targetDir);
    for (const source of sources) await copyInto(targetDir, source, copyNumber);
  }

  /** Moves files and folders, and returns their new paths. A file whose name is taken gets a new name. */
  async movePathsToFolder(sources: string[], targetDir: string): Promise<string[]> {
    await makeFolder(targetDir);
    const places: string[] = [];
    for (const source of sources) {
      const isFolder = (await stat(source)).isDirectory();
      if (resolve(targetDir, basename(source)) === resolve(source)) {
        places.push(source);
        continue;
      }
      if (isFolder && isPathInsideRoot(await realPath(source), await realPath(targetDir))) {
        throw new Error(`不能把文件夹「${basename(source)}」移动到它自身内部`);
      }
      const target = await this.#move(source, targetDir, () => findPlace(targetDir, source, isFolder));
      await remapDownloadIndexForMove(source, target);
      places.push(target);
    }
    return places;
  }

  async #move(source: string, targetDir: string, findFreeName: () => Promise<string>): Promise<string> {
    try {
      return await withRetries(() => moveToFreeName(source, findFreeName));
    } catch {
      // A rename fails onto another drive, or while a program uses a file in the folder. So the source is copied, then
      // deleted. Files that can't be deleted do no harm, since references follow to the copy.
      const copied = await listFiles(source);
      const target = await copyWhole(source, targetDir, findFreeName);
      const isGone = await dropListed(source, copied, true).catch(() => false);
      const detail = `${isGone ? 'moved' : 'copied, but not all deleted,'} to ${target}`;
      this.log({ level: 'warn', op: 'moveDeleteSource', targetPath: source, detail });
      return target;
    }
  }

  async renamePath(path: string, newName: string): Promise<string> {
    const name = sanitizeItemName(newName);
    if (!name) throw new Error('名称不能为空');
    const target = join(dirname(path), name);
    if (target === path) return path;
    if (await isNameTaken(path, name)) throw new Error(`「${name}」已存在`);
    await renameWithRetries(path, target);
    // Some network shares keep the letter case of the old name, so the name is read from the disk.
    const findName = nameFinder(await readdir(dirname(path)));
    const renamed = join(dirname(path), findName(name) ?? name);
    await remapDownloadIndexForMove(path, renamed);
    return renamed;
  }
}

function progressOf({ running, begun, isCancelled, ...counts }: WindowImports): ImportProgress {
  const { total, importedCount, failures } = counts;
  const done = { ...counts, failures: [...failures], failedCount: failures.length, currentFile: '' };
  const percent = Math.floor(((importedCount + failures.length) / total) * 100);
  const latest = [...running].at(-1);
  if (latest) return { ...done, phase: 'copying', current: begun, percent, currentFile: latest.currentFile };
  if (isCancelled) return { ...done, phase: 'cancelled', current: begun, percent };
  return {
    ...done,
    phase: failures.length > 0 && importedCount === 0 ? 'error' : 'done',
    current: total,
    percent: 100,
  };
}

/** Whether another entry has the name. "a.png" can become "A.png", even where the disk takes both for the same. */
async function isNameTaken(path: string, name: string): Promise<boolean> {
  if (nameKey(name) === nameKey(basename(path))) return (await readdir(dirname(path))).includes(name);
  // `lstat` also finds a link that leads nowhere, which takes its name all the same.
  return (await lstat(join(dirname(path), name)).catch(nullWhenMissing)) !== null;
}

/** Names that the studio itself uses at the root of a project. In other folders, any file may have them. */
const STRUCTURE_ENTRIES = new Set([...PLOQ_LIVE_ROOT_FILES, 'chapters', 'build', CLOUD_DRAFT_MARKER]);

/** Finds a free path for a copied or moved file. In a project's root, the studio's own names count as taken. */
async function findPlace(folder: string, source: string, isFolder: boolean, numbered?: (n: number) => string) {
  // Leading dots go if the name has an extension: a film called "...and then.mp4" would be hidden.
  const name = sanitizeItemName(basename(source), '-').replace(/^\.+\s*(?=.+\.)/, '');
  const isRoot = await isStudioProject(folder);
  const isStructure = (path: string) => isRoot && STRUCTURE_ENTRIES.has(basename(path).toLowerCase());
  return findFreePath(folder, name, isFolder, numbered, isStructure);
}

/** Lists the files of a copied folder. The links among them lead nowhere, since working links are copied as files. */
async function listCopied(copy: string): Promise<FolderEntry[]> {
  const entries = (await stat(copy)).isDirectory() ? await readEntries(copy, true) : [];
  return entries.filter((entry) => !entry.isDirectory());
}

async function copyInto(
  targetDir: string,
  source: string,
  numbered?: (n: number) => string,
  signal?: AbortSignal,
): Promise<string> {
  const isFolder = (await stat(source)).isDirectory();
  if (isFolder && isPathInsideRoot(await realPath(source), await realPath(targetDir))) {
    throw new Error(`不能把文件夹「${basename(source)}」复制到它自身内部`);
  }
  return copyWhole(source, targetDir, () => findPlace(targetDir, source, isFolder, numbered), signal);
}

async function copyWhole(
  source: string,
  targetDir: string,
  findFreeName: () => Promise<string>,
  signal?: AbortSignal,
): Promise<string> {
  const from = await realPath(source);
  const filter = async (path: string, copy: string) => {
    if (signal?.aborted || UNFINISHED_WRITE.test(path)) return false;
    if (!(await lstat(path)).isSymbolicLink()) return true;
    if (await pathExists(path)) return !(await leadsBackUp(path, from));
    // A broken link is copied as a link: it mustn't stop the import, and its target may be back later.
    await symlink(resolve(dirname(path), await readlink(path)), copy);
    return false;
  };
  return writeWhole(
    targetDir,
    // `dereference` copies the film that a link points to, which may lie on a memory card.
    (unfinished) => cp(from, unfinished, { recursive: true, dereference: true, filter }),
    (whole) => {
      signal?.throwIfAborted();
      return moveToFreeName(whole, findFreeName);
    },
  );
}

/** Whether a link leads to a folder around it. Copying such a link would never end. */
async function leadsBackUp(path: string, root: string): Promise<boolean> {
  const target = await realPath(path);
  for (let above = dirname(path); isPathInsideRoot(root, above); above = dirname(above)) {
    if (isPathInsideRoot(target, await realPath(above))) return true;
  }
  return false;
}
