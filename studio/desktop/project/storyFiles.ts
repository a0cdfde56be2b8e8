// Reads story files, in a project's folder or in a copy of it.
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { isPloqSnapshotRelPath, nameKey, normalizePloqRelPath } from '#schema/ploq/storyPaths.ts';
import { type FolderEntry, readEntries } from './folderEntries.ts';
import { errorCode, writeFileAtomicStrict } from './strictWrite.ts';
import { isRecord } from '../unknownValues.ts';

export const MAIN_FILE = 'main.json';

export class SnapshotJournalError extends Error {
  override name = 'SnapshotJournalError';
}

export const isChapter = (path: string): boolean => path.startsWith('chapters/');

/** Lists a folder's story files, spelled as in the manifest where the disk ignores letter case. */
export async function listStoryFiles(folder: string, manifest: string[] = []): Promise<string[]> {
  const [root, chapters] = await Promise.all([entriesIn(folder), entriesIn(join(folder, 'chapters'))]);
  root?.filter(({ name }) => name === 'chapters').forEach(refuseLink);
  const all = [
    ...(root ?? []).map((entry) => ({ entry, path: entry.name })),
    ...(chapters ?? []).map((entry) => ({ entry, path: `chapters/${entry.name}` })),
  ];
  const story = all.filter(({ path }) => !path.includes('..') && isPloqSnapshotRelPath(path));
  for (const { entry } of story) refuseLink(entry);
  const files = story.filter(({ entry }) => entry.isFile()).map(({ path }) => path);
  const unseen = manifest.filter((path) => !files.includes(path));
  return Promise.all(
    files.map(async (path) => {
      const other = !manifest.includes(path) && unseen.find((name) => nameKey(name) === nameKey(path));
      return other && (await exists(join(folder, other))) ? other : path;
    }),
  );
}

/** Null for a folder that isn't there. */
export const entriesIn = (folder: string): Promise<FolderEntry[] | null> => readEntries(folder).catch(nullWhenAbsent);

export async function copyStoryFile(from: string, to: string, path: string): Promise<void> {
  const content = await readOwnFile(join(from, path));
  if (content) await writeFileAtomicStrict(join(to, path), content);
}

/** A regular file's content; null when absent or a link, which might lead out of the work. */
export async function readOwnFile(path: string): Promise<Buffer | null> {
  const state = await fs.lstat(path).catch(nullWhenAbsent);
  return state?.isFile() ? fs.readFile(path) : null;
}

/** Fails for a link, which in a work from elsewhere could lead reading and writing out of the folder. */
export function refuseLink(entry: FolderEntry): void {
  if (!entry.isSymbolicLink()) return;
  throw new SnapshotJournalError(`作品的故事文件不能是链接: ${join(entry.parentPath, entry.name)}`);
}

/** The root manifest of a story; null when it is missing or damaged. */
export const readMain = async (folder: string): Promise<Record<string, unknown> | null> =>
  parseRecord(await readOwnFile(join(folder, MAIN_FILE)));

/** Undefined if the manifest is missing or has no id. */
export const workIdIn = (main: Record<string, unknown> | null) => textIn(main, 'bundleId');
export const workTitleIn = (main: Record<string, unknown> | null) => textIn(main, 'title');

function textIn(main: Record<string, unknown> | null, field: string): string | undefined {
  const text = asRecord(main?.meta)?.[field];
  return typeof text === 'string' && text !== '' ? text : undefined;
}

export function parseRecord(content: string | Buffer | null): Record<string, unknown> | null {
  try {
    return asRecord(JSON.parse(String(content)));
  } catch {
    return null;
  }
}

const asRecord = (value: unknown): Record<string, unknown> | null => (isRecord(value) ? value : null);

export const chapterReferences = (main: Record<string, unknown>): unknown[] =>
  Array.isArray(main.chapters) ? main.chapters : [];

/** The files that `main.json` names. Paths out of the folder are left out. */
export function namedFiles(main: Record<string, unknown>): string[] {
  const { variables, markdown, resources, runtimeExtensions, officialExtensions } = main;
  const references = [
    variables,
    markdown,
    resources,
    runtimeExtensions,
    officialExtensions,
    ...chapterReferences(main),
  ];
  return references.flatMap((reference) => {
    const path = asRecord(reference)?.path;
    if (typeof path !== 'string') return [];
    try {
      return [normalizePloqRelPath(path)];
    } catch {
      return [];
    }
  });
}

export const exists = async (path: string): Promise<boolean> => (await fs.stat(path).catch(nullWhenAbsent)) !== null;

/** Only a plain "not found" means absent: a file that cannot be read for now must not be dropped or replaced. */
export function nullWhenAbsent(error: unknown): null {
  if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return null;
  throw error;
}
