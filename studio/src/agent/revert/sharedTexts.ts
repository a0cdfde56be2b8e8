/**
 * The texts of the work's parts as they were before the assistant's tasks. Most tasks find most of the work unchanged, so each
 * text lies there once, under its checksum, for as long as a task names it.
 */
import type { PloqSnapshot } from '#schema';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { checksumAside, prepareChapterTexts } from '#studio/state/bundle/chapterText.ts';
import { chapterExportCache, type ExportEntry } from '#studio/state/bundle/storyFiles.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { type AgentFile, agentFile, safeFileName } from '../conversations/agentFiles.ts';

/** The checksums of the chapters, and of the other parts by their names. */
export interface NamedParts {
  chapters: string[];
  sections: Record<string, string>;
}

const TEXTS = 'agent-checkpoints/texts';
const NAMES = 'agent-checkpoints/names';
/** The first task in a large work has many to write, and more at a time would hold up the page. */
const WRITES_AT_ONCE = 6;

const fileIn = (root: string, folder: string, name: string): AgentFile => agentFile(root, `${folder}/${name}.json`)!;
const namesOf = (root: string, taskId: string) => fileIn(root, NAMES, safeFileName(taskId));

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
    const file = fileIn(root, TEXTS, entry.checksum);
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
    present.get(checksum) ?? JSON.parse((await fileIn(root, TEXTS, checksum).read()) ?? '');
  const work: Record<string, unknown> = { chapters: [] };
  for (const [name, checksum] of Object.entries(sections)) work[name] = await read(checksum);
  for (const checksum of chapters) (work.chapters as unknown[]).push(await read(checksum));
  return work as unknown as PloqSnapshot;
}

/** Takes away what only these tasks have named. */
export async function dropTexts(root: string, taskIds: readonly string[]): Promise<void> {
  const texts = await namesIn(root, TEXTS);
  for (const taskId of taskIds) await namesOf(root, taskId).remove();
  const named = new Set<string>();
  for (const task of await namesIn(root, NAMES)) {
    const checksums = JSON.parse((await fileIn(root, NAMES, task).read()) ?? '[]') as string[];
    for (const checksum of checksums) named.add(checksum);
  }
  for (const checksum of texts) if (!named.has(checksum)) await fileIn(root, TEXTS, checksum).remove();
}

async function namesIn(root: string, folder: string): Promise<string[]> {
  const tree = await getProjectBridge().readDirTreeIfExists(agentFile(root, folder)!.path);
  return tree?.isDir ? tree.children.map(({ name }) => name.replace(/\.json$/, '')) : [];
}
