/**
 * The texts of the work's parts as they were before the assistant's tasks. Most tasks find most of the work unchanged, so each
 * text lies there once, under its checksum, for as long as a task names it.
 */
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

/** The texts by their checksums, and beside them for each task the list of those that it names. */
const FOLDER = 'agent-checkpoints/texts';
const NAMES = 'named-by-';
/** The first task in a large work has many to write, and more at a time would hold up the page. */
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
  // A text that nobody names could be taken away while the others are written.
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

/** Fails when a text is gone. Chapters that are so again, or still, are those of the open work. */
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

/** Takes away what only these tasks have named. */
export async function dropTexts(root: string, taskIds: readonly string[]): Promise<void> {
  for (const taskId of taskIds) await namesOf(root, taskId).remove();
  // One look for both: where the lists alone could not be seen, every text would seem to be named by nobody.
  const names = (await listAgentFiles(root, FOLDER)).map((name) => name.replace(/\.json$/, ''));
  const named = new Set<string>();
  for (const name of names.filter((each) => each.startsWith(NAMES))) {
    const checksums = JSON.parse((await fileIn(root, name).read()) ?? '') as string[];
    for (const checksum of [name, ...checksums]) named.add(checksum);
  }
  for (const name of names) if (!named.has(name)) await fileIn(root, name).remove();
}
