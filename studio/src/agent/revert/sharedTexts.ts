/** Stores the work as it was before a task, in parts. Files are named by checksum, so tasks share unchanged ones. */
import type { PloqSnapshot } from '#schema';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { checksumAside, prepareChapterTexts } from '#studio/state/bundle/chapterText.ts';
import { chapterExportCache, type ExportEntry } from '#studio/state/bundle/storyFiles.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { type AgentFile, agentFile, listAgentFiles, safeFileName } from '../conversations/agentFiles.ts';

/** The checksums of the chapters, and of the other parts by their names. */
export interface NamedParts {
  chapters: string[];
  sections: Record<string, string>;
}

/** Contains the stored parts, named by checksum, and for each task a list of the checksums that it refers to. */
const FOLDER = 'agent-checkpoints/texts';
const NAMES = 'named-by-';
/** The first task in a large work has many files to write, so only some are written at a time. */
const WRITES_AT_ONCE = 6;

const fileIn = (root: string, name: string): AgentFile => agentFile(root, `${FOLDER}/${name}.json`)!;
const namesOf = (root: string, taskId: string) => fileIn(root, NAMES + safeFileName(taskId));

export async function keepTexts(root: string, taskId: string, work: PloqSnapshot): Promise<NamedParts> {
  const { chapters: list, ...rest } = work;
  await prepareChapterTexts(list);
  const chapters = list.map((chapter) => chapterExportCache.get(chapter)!);
  const sections: [string, ExportEntry][] = [];
  for (const [name, part] of Object.entries(rest)) {
    const json = JSON.stringify(part);
    if (json !== undefined) sections.push([name, { json, checksum: await checksumAside(json) }]);
  }
  const entries = [...chapters, ...sections.map(([, entry]) => entry)];
  // The list is written first: another studio that shares the folder deletes parts that no list refers to.
  await namesOf(root, taskId).write(JSON.stringify(entries.map(({ checksum }) => checksum)));
  const waiting = [...entries];
  const writeNext = async (): Promise<void> => {
    const entry = waiting.pop();
    if (!entry) return;
    const file = fileIn(root, entry.checksum);
    if (!(await getProjectBridge().pathExists(file.path))) await file.write(entry.json);
    await writeNext();
  };
  await Promise.all(Array.from({ length: WRITES_AT_ONCE }, writeNext));
  return {
    chapters: chapters.map(({ checksum }) => checksum),
    sections: Object.fromEntries(sections.map(([name, { checksum }]) => [name, checksum])),
  };
}

/** Reads a stored work; fails when a part is missing. Chapters that are the same in the open work come from there. */
export async function readParts(root: string, { chapters, sections }: NamedParts): Promise<PloqSnapshot> {
  const present = new Map(
    openDocument.current?.chapters.map((chapter) => [chapterExportCache.get(chapter)?.checksum, chapter]),
  );
  const read = async (checksum: string): Promise<unknown> =>
    present.get(checksum) ?? JSON.parse((await fileIn(root, checksum).read()) ?? '');
  const work: Record<string, unknown> = { chapters: [] };
  for (const [name, checksum] of Object.entries(sections)) work[name] = await read(checksum);
  for (const checksum of chapters) (work.chapters as unknown[]).push(await read(checksum));
  return work as unknown as PloqSnapshot;
}

/** Deletes the parts that only these tasks refer to. */
export async function dropTexts(root: string, taskIds: readonly string[]): Promise<void> {
  for (const taskId of taskIds) await namesOf(root, taskId).remove();
  // Finds lists and parts in one reading: if only the lists were missing, all parts would be deleted.
  const names = (await listAgentFiles(root, FOLDER)).map((name) => name.replace(/\.json$/, ''));
  const named = new Set<string>();
  for (const name of names.filter((each) => each.startsWith(NAMES))) {
    const checksums = JSON.parse((await fileIn(root, name).read()) ?? '') as string[];
    for (const checksum of [name, ...checksums]) named.add(checksum);
  }
  for (const name of names) if (!named.has(name)) await fileIn(root, name).remove();
}
