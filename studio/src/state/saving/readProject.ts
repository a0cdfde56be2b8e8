import { isPloqSnapshotRelPath, loadingPloqEntries, type PloqSnapshot, verifyChecksum } from '#schema';
import { healVoiceLayerSnapshot } from '#core';
import { parseJson } from '#studio/platform/parseJson.ts';
import { notifyPloqLoadWarning } from '../bundle/loadWarnings.ts';
import { buildChapterPath, chapterExportCache } from '../bundle/storyFiles.ts';
import type { ProjectBridge } from '#studio/platform/desktopBridge.ts';
import { inPieces } from '#studio/platform/inPieces.ts';
import { newOriginalsFolder, tellOfLastGoodFiles } from '../files/originals.ts';
import {
  CHECKED_FILES,
  prepareNextCommit,
  readBetweenCommits,
  rememberEntryBaseline,
  type StoryEntries,
} from './entryBaseline.ts';
import { sortReturnedChapters } from './returnedChapters.ts';

const MAIN = 'main.json';

/** Checksums of story files, by path. */
type ByPath = Readonly<Record<string, string>>;

/** Reads a project's story files, and remembers them, so that later saves write only changed ones. */
export async function readSnapshotFromDisk(
  bridge: ProjectBridge,
  projectRoot: string,
  checksums?: ByPath,
): Promise<PloqSnapshot> {
  const entries = await readBetweenCommits(projectRoot, async () => {
    const texts = await readStoryFiles(bridge, projectRoot);
    rememberEntryBaseline(projectRoot, texts);
    return texts;
  });
  const lastGood = await findLastGoodExtensions(bridge, projectRoot, entries, checksums);
  const sorted = await sortReturnedChapters(bridge, projectRoot, new Map([...entries, ...lastGood]), checksums);
  const { snapshot, damaged } = await ingestStory(sorted, checksums);
  for (const path of lastGood.keys()) damaged.set(path, entries.get(path) ?? '');
  if (lastGood.size > 0) tellOfLastGoodFiles();
  const keepOriginals = () => writeOriginals(bridge, projectRoot, damaged);
  prepareNextCommit(projectRoot, damaged.size > 0 ? keepOriginals : null);
  return snapshot;
}

/** Builds the snapshot, and returns the texts of damaged story files, so that they can be kept. */
export async function ingestStory(
  entries: StoryEntries,
  checksums: ByPath = {},
): Promise<{ snapshot: PloqSnapshot; damaged: Map<string, string> }> {
  const damaged = new Map<string, string>();
  const loading = loadingPloqEntries(Object.fromEntries(entries), {
    onWarning: (warning) => {
      const text = entries.get(warning.path);
      if (text !== undefined) damaged.set(warning.path, text);
      notifyPloqLoadWarning(warning);
    },
    onSameChapter: (chapter, { path, checksum }) => {
      // Cache only texts that the studio wrote itself. Others may be formatted differently and are serialized again.
      if (checksums[path] !== checksum) return;
      chapterExportCache.set(chapter, { path: buildChapterPath(chapter), json: entries.get(path)!, checksum });
    },
  });
  return { snapshot: healVoiceLayerSnapshot((await inPieces(loading))!), damaged };
}

/** Finds good copies of damaged extension files. Without them, the next save would remove the extensions. */
async function findLastGoodExtensions(
  bridge: ProjectBridge,
  projectRoot: string,
  entries: StoryEntries,
  checksums: ByPath = {},
): Promise<Map<string, string>> {
  const { checksums: expected } = parseRecord(entries.get(MAIN)!) as { checksums?: ByPath };
  const found = new Map<string, string>();
  for (const path of CHECKED_FILES) {
    const checksum = expected?.[path];
    if (typeof checksum !== 'string' || checksums[path] === checksum) continue;
    if (verifyChecksum(entries.get(path) ?? '', checksum)) continue;
    const copy = await bridge.readTextFileIfExists(`${projectRoot}/.HV/last-good/${path}`);
    if (copy !== null && verifyChecksum(copy, checksum)) found.set(path, copy);
  }
  return found;
}

async function readStoryFiles(bridge: ProjectBridge, projectRoot: string): Promise<Map<string, string>> {
  const main = await bridge.readTextFile(`${projectRoot}/${MAIN}`);
  const { story, extensions } = namedFiles(main);
  const texts = await Promise.all([
    ...story.map(async (path) => ({ path, text: await bridge.readTextFile(`${projectRoot}/${path}`) })),
    // A missing extension file is no error: the story can open without it.
    ...extensions.map(async (path) => ({ path, text: await bridge.readTextFileIfExists(`${projectRoot}/${path}`) })),
  ]);
  const entries = new Map([[MAIN, main]]);
  for (const { path, text } of texts) if (text !== null) entries.set(path, text);
  return entries;
}

/** Returns a manifest's story files. Ignores other paths, since a foreign manifest could name any file. */
function namedFiles(mainText: string): { story: string[]; extensions: string[] } {
  const { variables, markdown, resources, chapters, runtimeExtensions, officialExtensions } = parseRecord(mainText);
  const pathsOf = (references: unknown[]) =>
    references
      .map((reference) => (reference as { path?: unknown } | null | undefined)?.path)
      .filter((path): path is string => typeof path === 'string' && isStoryPath(path));
  return {
    story: pathsOf([variables, markdown, resources, ...(Array.isArray(chapters) ? chapters : [])]),
    extensions: pathsOf([runtimeExtensions, officialExtensions]),
  };
}

/** A manifest that can't be parsed counts as empty here: the loader reports what is wrong with it. */
const parseRecord = (text: string) => (parseJson(text) ?? {}) as Record<string, unknown>;

function isStoryPath(path: string): boolean {
  try {
    return isPloqSnapshotRelPath(path);
  } catch {
    return false;
  }
}

/** Keeps damaged story files, since the next save drops their unreadable parts. */
async function writeOriginals(
  bridge: ProjectBridge,
  projectRoot: string,
  originals: ReadonlyMap<string, string>,
): Promise<void> {
  const folder = `${projectRoot}/${newOriginalsFolder()}`;
  for (const [path, text] of originals) await bridge.writeTextFile(`${folder}/${path}`, text);
}
