/** Deleted story nodes, kept in a file of the project so that they can come back after their undo is gone. */
import { createQueues } from '#studio/platform/queue.ts';
import { followInFile } from '../files/followInFile.ts';
import { keepOriginal } from '../files/originals.ts';
import type { PathChange } from '../files/renamedPaths.ts';
import { randomDigits } from './ids.ts';
import type { DeletedNodesRecord } from './nodes.ts';

export interface RecycleBinEntry extends DeletedNodesRecord {
  /** The operation id of the deletion. */
  id: string;
  /** In milliseconds since 1970. */
  deletedAt: number;
}

const RECYCLE_BIN_LIMIT_PER_CHAPTER = 20;

export function recycleBinPath(projectRoot: string): string {
  return `${projectRoot}/.HV/recycle-bin.json`;
}

const files = () => globalThis.vantoroDesktop?.project;

/** Every change reads the whole file and writes it again. */
const inOrder = createQueues();

/** Fails when the file is there but can't be read. */
export function readAllRecycleBinEntries(projectRoot: string): Promise<RecycleBinEntry[]> {
  return inOrder(projectRoot, async () => parseEntries(await readText(projectRoot)) ?? []);
}

export async function readRecycleBin(projectRoot: string, chapterUnitId: string): Promise<RecycleBinEntry[]> {
  return ofChapter(await readAllRecycleBinEntries(projectRoot), chapterUnitId);
}

export async function appendRecycleBinEntry(
  projectRoot: string,
  record: DeletedNodesRecord,
  id = `rb-${Date.now()}-${randomDigits(6)}`,
): Promise<RecycleBinEntry[]> {
  const entry = { ...record, id, deletedAt: Date.now() };
  const entries = await changeEntries(projectRoot, (present) => {
    const earlier = ofChapter(present, record.chapterUnitId).filter((other) => other.id !== id);
    return [
      ...present.filter(({ chapterUnitId }) => chapterUnitId !== record.chapterUnitId),
      ...[entry, ...earlier].slice(0, RECYCLE_BIN_LIMIT_PER_CHAPTER),
    ];
  });
  return ofChapter(entries, record.chapterUnitId);
}

export async function removeRecycleBinEntry(
  projectRoot: string,
  entryId: string,
  chapterUnitId: string,
): Promise<RecycleBinEntry[]> {
  const entries = await changeEntries(projectRoot, (present) => present.filter(({ id }) => id !== entryId));
  return ofChapter(entries, chapterUnitId);
}

/** Deleted nodes, too, name files that the author renames or moves. */
export const followMovedFiles = (projectRoot: string, changes: readonly PathChange[]): Promise<void> =>
  inOrder(projectRoot, () => followInFile(recycleBinPath(projectRoot), changes));

function ofChapter(entries: readonly RecycleBinEntry[], unitId: string): RecycleBinEntry[] {
  return entries.filter(({ chapterUnitId }) => chapterUnitId === unitId);
}

function changeEntries(
  projectRoot: string,
  change: (entries: RecycleBinEntry[]) => RecycleBinEntry[],
): Promise<RecycleBinEntry[]> {
  return inOrder(projectRoot, async () => {
    const text = await readText(projectRoot);
    const present = parseEntries(text);
    // Nobody can read a damaged file here, but somebody may elsewhere.
    if (text !== null && !present) await keepOriginal(projectRoot, 'recycle-bin.json', text);
    const entries = change(present ?? []);
    if (text !== null || entries.length > 0) await writeEntries(projectRoot, entries);
    return entries;
  });
}

async function readText(projectRoot: string): Promise<string | null> {
  return (await files()?.readTextFileIfExists(recycleBinPath(projectRoot))) ?? null;
}

async function writeEntries(projectRoot: string, entries: readonly RecycleBinEntry[]): Promise<void> {
  await files()?.writeTextFile(recycleBinPath(projectRoot), JSON.stringify(entries, null, 2));
}

/** Nothing when the text is damaged. Entries that were edited by hand may lack lists. */
function parseEntries(text: string | null): RecycleBinEntry[] | undefined {
  if (text === null) return [];
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!Array.isArray(value)) return undefined;
  const lists = { scenes: [], interactions: [], connections: [], globalConnections: [] };
  return value
    .filter((entry): entry is Partial<RecycleBinEntry> => typeof entry === 'object' && entry !== null)
    .map((entry) => ({ ...lists, ...entry }) as RecycleBinEntry);
}

export function formatEntryTimestamp(time: number): string {
  const date = new Date(time);
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('/');
  return `${day} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}
