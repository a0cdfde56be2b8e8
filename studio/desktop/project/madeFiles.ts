// Replaces and deletes exports in folders that may hold people's files too, such as a readme or a repository. An
// exported folder or archive bears a mark with its work's id, and a folder's mark lists its files. Other files stay.
import { lstat, open, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { nameKey } from '#schema/ploq/storyPaths.ts';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { type FolderEntry, readEntries } from './folderEntries.ts';
import { copyNumber, findFreePath, nullWhenMissing, readJsonRecord } from './projectFs.ts';
import { workIdIn } from './storyFiles.ts';
import { forAll, renameWithRetries, withRetries, writeFileFlushed } from './strictWrite.ts';
import { moveToFreeName } from './wholeFiles.ts';

const MARK_FILE = '.vantoro-made.json';
/** Name prefix of an export that is being replaced or deleted. After a crash it is put back or cleared away. */
const LAST = '.vantoro-last-';
/** Memory sticks round the times of files, by up to 2 s. */
const COARSEST_CLOCK_MS = 2000;
/** Only small files get a digest: people edit settings and pages but no films, whose digests would take long. */
const LARGEST_ADAPTED_BYTES = 2 ** 20;
/** The work's data, which nobody edits. A different version comes from an older export, so it is deleted. */
const WORK_DATA = /^(?:bundle|index|loading-screen|boot-splash)\.(?:json|ploq)$/;

/**
 * Lists a folder's files, to tell later which ones have changed: by size and digest, or by size and time if there is no
 * digest. The keys are paths in the folder; a single file has "".
 */
export type Listing = Record<string, [size: number, mtimeMs: number, digest?: string]>;

interface Mark {
  workId: string;
  /** The folder's name when it was made. A folder that somebody has renamed is theirs and isn't replaced. */
  name: string;
  files: Listing;
}

const lookAt = (path: string) => lstat(path).catch(nullWhenMissing);

export async function listFiles(folder: string): Promise<Listing> {
  const files: Listing = {};
  const isFolder = (await lstat(folder)).isDirectory();
  const entries = isFolder ? (await readEntries(folder, true)).filter((entry) => !entry.isDirectory()) : [];
  const paths = isFolder ? entries.map(({ parentPath, name }) => join(parentPath, name)) : [folder];
  await forAll(paths, async (path) => {
    const { size, mtimeMs } = await lstat(path);
    files[relative(folder, path).replaceAll(sep, '/')] = [size, mtimeMs];
  });
  return files;
}

/**
 * Deletes the files that are unchanged since they were listed, and folders that this empties. False if anything stays.
 * For the source of a move, pass `wasCopied`: times must match exactly, and all empty folders go.
 */
export async function dropListed(folder: string, listed: Listing, wasCopied = false): Promise<boolean> {
  const emptied = new Set([folder]);
  const folders = wasCopied && (await lstat(folder)).isDirectory() ? await readEntries(folder, true) : [];
  for (const entry of folders) if (entry.isDirectory()) emptied.add(join(entry.parentPath, entry.name));
  // Goes through the folder's files, not the list: a list from elsewhere could name any path.
  await forAll(Object.entries(await listFiles(folder)), async ([path, [size, time]]) => {
    const [knownSize, knownTime = 0, digest] = listed[path] ?? [];
    if (knownSize !== size) return;
    const isSameTime = Math.abs(knownTime - time) <= (wasCopied ? 0 : COARSEST_CLOCK_MS);
    if (digest ? digest !== (await computeFileSha256(join(folder, path))) : !isSameTime) return;
    await withRetries(() => rm(join(folder, path)));
    for (let above = dirname(path); above !== '.'; above = dirname(above)) emptied.add(join(folder, above));
  });
  for (const each of [...emptied].toSorted((a, b) => b.length - a.length)) await rmdir(each).catch(() => undefined);
  return !(await lookAt(folder));
}

/** Writes the mark of an exported folder. Call when all its files are there, before it gets its final name. */
export async function markMade(folder: string, workId: string, name: string): Promise<void> {
  const mark: Mark = { workId, name, files: await listFiles(folder) };
  await forAll(Object.entries(mark.files), async ([path, file]) => {
    if (file[0] <= LARGEST_ADAPTED_BYTES) file[2] = await computeFileSha256(join(folder, path));
  });
  await writeFileFlushed(join(folder, MARK_FILE), JSON.stringify(mark));
}

async function readMark(folder: string): Promise<Mark | null> {
  const mark = (await readJsonRecord(join(folder, MARK_FILE))) as Mark | null;
  return mark?.files ? mark : null;
}

/** The mark of an archive is its comment, which holds ASCII only. */
export const archiveMark = (workId: string): string => encodeURIComponent(workId);

/** Whether an export of this work has made the file or folder at this path. */
export async function isMadeFor(workId: string, path: string): Promise<boolean> {
  const state = await lookAt(path);
  if (state?.isDirectory()) {
    const mark = await readMark(path);
    return Boolean(workId) && mark?.workId === workId && nameKey(mark.name) === nameKey(basename(path));
  }
  // An archive ends with the length of its comment, then the comment.
  const comment = Buffer.from(`  ${archiveMark(workId)}`);
  comment.writeUInt16LE(comment.length - 2);
  if (!workId || !state?.isFile() || state.size < comment.length) return false;
  const file = await open(path);
  try {
    const { buffer } = await file.read(Buffer.alloc(comment.length), 0, comment.length, state.size - comment.length);
    return buffer.equals(comment);
  } finally {
    await file.close();
  }
}

/** Whether an older version of the studio, which wrote no marks, has exported this work to the folder. */
export async function isOlderExport(workId: string, folder: string): Promise<boolean> {
  for (const place of ['', 'resources/game-dist', 'Vantoro Game.app/Contents/Resources/game-dist']) {
    const bundle = await readJsonRecord(join(folder, place, 'bundle.json'));
    if (bundle)
      return Boolean(workId) && workIdIn(bundle.main as typeof bundle) === workId && !(await readMark(folder));
  }
  return false;
}

/** Whether an export of this work may take this path: it is free, or holds an earlier export of the work. */
export const isFreeFor = async (workId: string, path: string): Promise<boolean> =>
  !(await lookAt(path)) || (await isMadeFor(workId, path)) || isOlderExport(workId, path);

/** Notes for the log: that the export got another name than usual, and which of people's files were renamed. */
export const placeNotes = (usual: string, given: string, renamed: string[]): string[] => [
  ...(usual === given
    ? []
    : [`「${usual}」正在使用，或不是本作品的导出所生成，已原样保留；这次的导出是「${given}」。`]),
  ...(renamed.length === 0 ? [] : [`上次导出中的这些内容与这次不同，已改名保留：${renamed.join('、')}`]),
];

/** Deletes an exported folder. People's files in the folder stay. */
export async function dropMade(folder: string): Promise<void> {
  const aside = lastOf(folder);
  // Protects a running program: Windows refuses this rename.
  await renameWithRetries(folder, aside);
  const isGone = await clear(aside).catch(() => false);
  if (!isGone) await renameWithRetries(aside, folder);
}

async function clear(folder: string): Promise<boolean> {
  const mark = await readMark(folder);
  if (mark) await dropListed(folder, mark.files);
  // The Finder leaves this file in folders that it has shown.
  await rm(join(folder, '.DS_Store'), { force: true });
  // The mark goes last: after a crash it still tells which files to delete.
  await rm(join(folder, MARK_FILE), { force: true });
  return rmdir(folder).then(
    () => true,
    () => false,
  );
}

interface Replacement {
  staged: string;
  /** In a chosen folder, this path must be free or hold an export of the same work. */
  target: string;
}

/**
 * Moves finished exports into the place of the last ones: all or none. Returns the new names of files and folders that
 * may be people's and had to be renamed.
 */
export async function replaceMade(replacements: Replacement[], rename = renameWithRetries): Promise<string[]> {
  const renamed: string[] = [];
  const undo: (() => Promise<void>)[] = [];
  const move = async (from: string, to: string) => {
    await rename(from, to);
    undo.unshift(() => rename(to, from));
  };
  try {
    for (const { staged, target } of replacements) {
      const last = await lookAt(target);
      if (last) {
        await showRemains(target);
        // Without a mark nothing tells which files are people's, so the whole folder is kept under another name.
        const hasMark = !last.isDirectory() || (await readMark(target));
        const aside = hasMark ? lastOf(target) : await findCopyPath(target);
        await move(target, aside);
        if (!hasMark) renamed.push(basename(aside));
      }
      await move(staged, target);
    }
  } catch (failure) {
    const errors: unknown[] = [];
    for (const step of undo) await step().catch((error: unknown) => errors.push(error));
    const outcome =
      errors.length > 0 ? '旧的导出仍在同一文件夹中，名称以 .vantoro-last- 开头。' : '原有输出已保留或恢复。';
    throw new AggregateError([failure, ...errors], `导出发布失败；请关闭正在运行的作品后重试。${outcome}`);
  }
  for (const { target } of replacements) await settle(target, renamed);
  return renamed;
}

const lastOf = (target: string): string => join(dirname(target), LAST + basename(target));
const findCopyPath = (folder: string) => findFreePath(dirname(folder), basename(folder), true, copyNumber);

/** Gives a visible name to a last export that can't be cleared away, as when the web server owns its files. */
async function showRemains(target: string): Promise<void> {
  const last = lastOf(target);
  if (!(await lookAt(last))?.isDirectory()) return;
  await moveToFreeName(last, () => findCopyPath(target));
}

/** Finishes replacements that a crash has interrupted in a folder. Call before looking for a free name there. */
export async function finishReplacing(folder: string): Promise<void> {
  for (const { name } of (await readEntries(folder).catch(nullWhenMissing)) ?? []) {
    if (name.startsWith(LAST)) await settle(join(folder, name.slice(LAST.length)));
  }
}

/** Clears the last export away. Files in use stay until the next export. */
const settle = (target: string, renamed: string[] = []): Promise<void> =>
  clearLast(target, renamed)
    .catch(async (error: unknown) => {
      // Without its mark the folder holds only people's files, so it gets a visible name.
      if (!(await readMark(lastOf(target)))) await showRemains(target);
      throw error;
    })
    .catch((error: unknown) => console.warn('[export] 旧输出未能清理:', target, error));

/** Deletes the last export and keeps people's files from it. If no new export took its place, it is put back. */
async function clearLast(target: string, renamed: string[]): Promise<void> {
  const last = lastOf(target);
  const state = await lookAt(last);
  if (!state) return;
  if (!(await lookAt(target))) return renameWithRetries(last, target);
  if (!state.isDirectory()) return rm(last);
  const listed = (await readMark(last))?.files ?? {};
  if (!(await clear(last))) await bringAlong(last, target, listed, renamed);
}

/**
 * Moves people's files from the last export into the new one. A small file that they edited replaces the new one if
 * both exports wrote the same content. Other files whose names are taken get a number, and are listed in `renamed`.
 */
async function bringAlong(from: string, to: string, listed: Listing, renamed: string[], folder = ''): Promise<void> {
  const failures: unknown[] = [];
  const bring = async (entry: FolderEntry) => {
    const path = folder + entry.name;
    const [source, place] = [join(from, path), join(to, path)];
    const found = await lookAt(place);
    if (entry.isDirectory() && found?.isDirectory()) {
      await bringAlong(from, to, listed, renamed, `${path}/`);
    } else if (entry.isFile() && found?.isFile() && (WORK_DATA.test(path) || (await isSame(source, place)))) {
      await rm(source);
    } else {
      const digest = listed[path]?.[2];
      // Replaces the new file in one step, so that it stays if the edited one can't be moved.
      if (digest && !entry.isDirectory() && found?.isFile() && (await computeFileSha256(place)) === digest)
        return renameWithRetries(source, place);
      const findFree = () => findFreePath(dirname(place), entry.name, entry.isDirectory(), copyNumber);
      const name = basename(await withRetries(() => moveToFreeName(source, findFree)));
      if (name !== entry.name) renamed.push(folder + name);
    }
  };
  for (const entry of await readEntries(join(from, folder))) {
    await bring(entry).catch((error: unknown) => failures.push(error));
  }
  if (failures.length > 0) throw failures[0];
  await rmdir(join(from, folder));
}

async function isSame(one: string, other: string): Promise<boolean> {
  const [{ size }, { size: otherSize }] = [await lstat(one), await lstat(other)];
  return size === otherSize && (await computeFileSha256(one)) === (await computeFileSha256(other));
}
