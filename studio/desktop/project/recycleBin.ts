// Keeps deleted story nodes in one file per work, up to 20 deletions of each chapter. A change copies the other entries
// as bytes, since writing megabytes of them as JSON anew would take seconds.
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createQueues } from '../bridge/queue.ts';
import type { RecycleBinChange } from '../bridge/records.ts';
import { isRecord } from '../unknownValues.ts';
import { nullWhenMissing, writeTextFile } from './projectFs.ts';
import { newOriginalsFolder, SYSTEM_DIR } from './projectMeta.ts';

const FILE = 'recycle-bin.json';
export const recycleBinPath = (projectRoot: string): string => join(projectRoot, SYSTEM_DIR, FILE);
const LIMIT_PER_CHAPTER = 20;

// Entries are indented by two spaces and their inner lines by more, so `NEXT_ENTRY` only occurs between entries.
const [START, BETWEEN, END] = ['[\n', ',\n', '\n]'].map((text) => Buffer.from(text)) as [Buffer, Buffer, Buffer];
const NEXT_ENTRY = `${String(BETWEEN)}  {`;

interface Entry {
  id: unknown;
  chapterUnitId: unknown;
  content: Buffer;
}

/** One change at a time for each work, since each reads the file and writes all of it back. */
const inOrder = createQueues();

export const changeRecycleBin = (projectRoot: string, changes: readonly RecycleBinChange[]): Promise<void> =>
  inOrder(projectRoot, async () => {
    const path = recycleBinPath(projectRoot);
    const content = await fs.readFile(path).catch(nullWhenMissing);
    const present = content ? await readEntries(content) : [];
    const entries = changes.reduce(applyChange, present ?? []);
    if (entries === present) return;
    // A damaged file is copied before it is replaced, since people may still read much of it.
    if (content && !present) await writeTextFile(join(projectRoot, newOriginalsFolder(), FILE), content);
    await writeTextFile(path, joinEntries(entries));
  });

function applyChange(entries: Entry[], { added, removedId }: RecycleBinChange): Entry[] {
  if (!added) {
    const kept = entries.filter(({ id }) => id !== removedId);
    return kept.length < entries.length ? kept : entries;
  }
  const isOfChapter = ({ chapterUnitId }: Entry) => chapterUnitId === added.chapterUnitId;
  const earlier = entries.filter((entry) => isOfChapter(entry) && entry.id !== added.id);
  return [
    ...entries.filter((entry) => !isOfChapter(entry)),
    ...[toEntry(added), ...earlier].slice(0, LIMIT_PER_CHAPTER),
  ];
}

/** Undefined when the file is damaged. */
async function readEntries(content: Buffer): Promise<Entry[] | undefined> {
  try {
    return await splitEntries(content);
  } catch {
    // Another program may have written the file with other spaces.
    const list = parseList(String(content));
    return list?.filter(isRecord).map(toEntry);
  }
}

async function splitEntries(content: Buffer): Promise<Entry[]> {
  const last = content.length - END.length;
  if (content.indexOf(START) !== 0 || content.indexOf(END, last) !== last) throw new SyntaxError(FILE);
  const entries: Entry[] = [];
  for (let start = START.length, end; start < last; start = end + BETWEEN.length) {
    const next = content.indexOf(NEXT_ENTRY, start);
    end = next < 0 ? last : next;
    const entry = content.subarray(start, end);
    // Decoding as latin1 is much quicker than as UTF-8. Only the ids are used, and `decoded` corrects them.
    const { id, chapterUnitId } = JSON.parse(entry.toString('latin1')) as Record<string, unknown>;
    entries.push({ id: decoded(id), chapterUnitId: decoded(chapterUnitId), content: entry });
    await nextTurn();
  }
  return entries;
}

const decoded = (bytes: unknown): unknown =>
  typeof bytes === 'string' ? Buffer.from(bytes, 'latin1').toString() : bytes;

function parseList(text: string): unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function toEntry(record: object): Entry {
  const { id, chapterUnitId } = record as Partial<Entry>;
  return {
    id,
    chapterUnitId,
    content: Buffer.from(JSON.stringify([record], null, 2)).subarray(START.length, -END.length),
  };
}

function joinEntries(entries: readonly Entry[]): Buffer {
  if (entries.length === 0) return Buffer.from('[]');
  const parts = entries.flatMap(({ content }) => [BETWEEN, content]);
  return Buffer.concat([START, ...parts.slice(1), END]);
}
