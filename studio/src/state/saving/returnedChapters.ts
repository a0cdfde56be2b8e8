/**
 * Chapter files are named after place and label. So a file that a sync or version control brings back may replace
 * another chapter's file. The chapter ids in the manifest reveal that.
 */
import { isPlainObject, type PloqChapterRef } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { joined, translate } from '#studio/i18n/language.tsx';
import type { ProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { ORIGINALS_NOTICE_MS } from '../files/originals.ts';
import type { StoryEntries } from './entryBaseline.ts';

type Reference = Partial<PloqChapterRef> & { path: string };

/** A chapter file that lies at another chapter's path. `expectedId` is the other chapter's id in the manifest. */
interface Stray {
  path: string;
  expectedId: string;
  text: string;
  chapter: Partial<PloqChapterRef>;
}

const recordIn = (text: string | null | undefined) => {
  const record = parseJson(text);
  return isPlainObject(record) ? record : {};
};

const referencesIn = (main: Record<string, unknown>): Reference[] =>
  Array.isArray(main.chapters) ? main.chapters.filter((entry) => typeof entry?.path === 'string') : [];

/**
 * Puts the right chapter back at each path, if another file or the last-good copy has it. Chapters left without a path
 * are added at the end of the work.
 */
export async function sortReturnedChapters(
  bridge: ProjectBridge,
  projectRoot: string,
  entries: StoryEntries,
  checksums: Readonly<Record<string, string>> = {},
): Promise<StoryEntries> {
  const main = recordIn(entries.get('main.json'));
  const references = referencesIn(main);
  const strays = references.flatMap(({ path, unitId, checksum }): Stray[] => {
    const text = entries.get(path);
    // The studio wrote this file, so it holds the right chapter.
    if (!text || !unitId || (checksum && checksums[path] === checksum)) return [];
    const chapter: Partial<PloqChapterRef> = recordIn(text);
    return chapter.unitId && chapter.unitId !== unitId ? [{ path, expectedId: unitId, text, chapter }] : [];
  });
  if (strays.length === 0) return entries;

  const sorted = new Map(entries);
  const waiting = new Set(strays);
  const unplaced: Stray[] = [];
  for (const stray of strays) {
    const moved = [...waiting].find(({ chapter }) => chapter.unitId === stray.expectedId);
    const text = moved?.text ?? (await readLastGoodChapter(bridge, projectRoot, stray.expectedId));
    if (moved) waiting.delete(moved);
    if (text) sorted.set(stray.path, text);
    else unplaced.push(stray);
  }
  // If the expected chapter is found nowhere, it may just have a new id: the file stays where it is.
  for (const stray of unplaced) waiting.delete(stray);
  const returned = [...waiting].map(({ path, text, chapter }, index) => {
    const { unitId = '', label = '', title = '' } = chapter;
    const reference = { index: references.length + index, unitId, label, title, path: `${path}.returned.json` };
    sorted.set(reference.path, text);
    return { ...reference, checksum: '' };
  });
  if (returned.length === 0) return sorted;
  sorted.set('main.json', JSON.stringify({ ...main, chapters: [...references, ...returned] }));
  tellOfReturnedChapters(returned);
  return sorted;
}

async function readLastGoodChapter(bridge: ProjectBridge, projectRoot: string, unitId: string) {
  const read = (path: string) => bridge.readTextFileIfExists(`${projectRoot}/.HV/last-good/${path}`);
  const reference = referencesIn(recordIn(await read('main.json'))).find((other) => other.unitId === unitId);
  const text = reference && (await read(reference.path));
  return recordIn(text).unitId === unitId ? text : undefined;
}

function tellOfReturnedChapters(chapters: readonly Pick<PloqChapterRef, 'label' | 'title'>[]): void {
  const titles = joined(chapters.map(({ label, title }) => title || label));
  const text = translate(
    'save.chapter_returned',
    '章节「{titles}」的文件被放回了作品文件夹，占用了另一章的位置。两者都已保留：它现在排在章节列表的最后。',
    { titles },
  );
  notify('warning', text, { duration: ORIGINALS_NOTICE_MS });
}
