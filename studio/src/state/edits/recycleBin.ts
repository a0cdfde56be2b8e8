/** Story nodes that the author has deleted, kept in a file of the project for when their undo is gone. */
import type { RecycleBinChange } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { workKeyAt } from '../document/workKeys.ts';
import { openDocument } from '../document/openWork.ts';
import { followInFile } from '../files/followInFile.ts';
import type { PathChange } from '../files/renamedPaths.ts';
import { lastWrites } from '../saving/lastWrites.ts';
import { projectSaveController } from '../saving/saveController.ts';
import { onSaved } from '../saving/saveStatus.ts';
import { randomDigits } from './ids.ts';
import type { DeletedNodesRecord } from './nodes.ts';

export interface RecycleBinEntry extends DeletedNodesRecord {
  /** The operation id of the deletion. */
  id: string;
  /** In milliseconds since 1970. */
  deletedAt: number;
}

export function recycleBinPath(projectRoot: string): string {
  return `${projectRoot}/.HV/recycle-bin.json`;
}

const files = () => globalThis.vantoroDesktop?.project;

const inOrder = createQueues();
lastWrites.add(() => inOrder.idle());

/** The changes for each project's next write. Deletions in quick succession share one. */
const waiting = new Map<string, { changes: RecycleBinChange[]; written: Promise<void> }>();

/** Deletions that couldn't be written, by work. The next save writes them, or their nodes would be lost. */
const refused = new Map<string, RecycleBinChange[]>();
onSaved(() => {
  const { projectRoot } = openDocument.work;
  if (!projectRoot || !refused.has(workKeyAt(projectRoot))) return;
  change(projectRoot).catch((error: unknown) => console.warn('[recycleBin] 回收池写入失败', error));
});

/** Reads all entries; throws when the file exists but can't be read. */
export function readAllRecycleBinEntries(projectRoot: string): Promise<RecycleBinEntry[]> {
  return inOrder(projectRoot, async () =>
    parseEntries((await files()?.readTextFileIfExists(recycleBinPath(projectRoot))) ?? '[]'),
  );
}

export async function readRecycleBin(projectRoot: string, unitId: string): Promise<RecycleBinEntry[]> {
  const entries = await readAllRecycleBinEntries(projectRoot);
  return entries.filter(({ chapterUnitId }) => chapterUnitId === unitId);
}

export function appendRecycleBinEntry(
  projectRoot: string,
  record: DeletedNodesRecord,
  id = `rb-${Date.now()}-${randomDigits(6)}`,
): Promise<void> {
  restoredIds.delete(id);
  const added: RecycleBinEntry = { ...record, id, deletedAt: Date.now() };
  return change(projectRoot, { added });
}

export const removeRecycleBinEntry = (projectRoot: string, removedId: string): Promise<void> =>
  change(projectRoot, { removedId });

/** Entries whose nodes are back in the work, but not yet in its files. */
const restoredIds = new Set<string>();

/** Removes a restored entry once its nodes are saved. After a crash before that, the entry may be their only copy. */
export async function removeRestoredEntry(projectRoot: string, id: string): Promise<void> {
  restoredIds.add(id);
  await projectSaveController.flush(projectRoot);
  // Nodes deleted again meanwhile need their entry.
  if (restoredIds.delete(id)) await removeRecycleBinEntry(projectRoot, id);
}

/** Adds changes to the project's next write. */
function change(projectRoot: string, ...next: RecycleBinChange[]): Promise<void> {
  const shared = waiting.get(projectRoot);
  if (shared) {
    shared.changes.push(...next);
    return shared.written;
  }
  const key = workKeyAt(projectRoot);
  const changes = [...(refused.get(key) ?? []), ...next];
  refused.delete(key);
  const written = inOrder(projectRoot, async () => {
    waiting.delete(projectRoot);
    try {
      await files()?.changeRecycleBin(projectRoot, changes);
    } catch (error) {
      const deletions = changes.filter(({ added }) => added);
      refused.set(key, [...deletions, ...(refused.get(key) ?? [])]);
      throw error;
    }
  });
  waiting.set(projectRoot, { changes, written });
  return written;
}

/** Updates the file paths in deleted nodes after files were renamed or moved. */
export const followMovedFiles = (projectRoot: string, changes: readonly PathChange[]): Promise<void> =>
  inOrder(projectRoot, () => followInFile(recycleBinPath(projectRoot), changes));

/** Reads a damaged file as an empty recycle bin, and adds lists that are missing after an edit by hand. */
function parseEntries(text: string): RecycleBinEntry[] {
  const value = parseJson(text);
  if (!Array.isArray(value)) return [];
  const lists = { scenes: [], interactions: [], connections: [], globalConnections: [] };
  return value
    .filter((entry: unknown) => typeof entry === 'object' && entry !== null)
    .map((entry: Partial<RecycleBinEntry>) => ({ ...lists, ...entry }) as RecycleBinEntry);
}

export function formatEntryTimestamp(time: number): string {
  const date = new Date(time);
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('/');
  return `${day} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}
