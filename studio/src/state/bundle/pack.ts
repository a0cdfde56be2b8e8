/** Turns a work into the texts of its story files. */
import {
  createEmptyPloqResources,
  detectPloqPermissions,
  MINIMAL_MARKDOWN_PATH,
  MINIMAL_RESOURCES_PATH,
  MINIMAL_VARIABLES_PATH,
  PLOQ_OFFICIAL_EXTENSIONS_PATH,
  PLOQ_RUNTIME_EXTENSIONS_PATH,
  type PloqChapter,
  type PloqMain,
  PloqOfficialExtensionsSchema,
  PloqRuntimeExtensionsSchema,
  type PloqSnapshot,
  sha256Hex,
} from '#schema';
import { buildChapterPath, chapterExportCache, type ExportEntry, jsonExportCache } from './storyFiles.ts';

/**
 * In the cache `path` is the chapter's natural path; after `exportChapters` it is the one really
 * written.
 */
type ChapterExportEntry = ExportEntry & { path: string };

export interface StoryExportEntries {
  variables: ExportEntry;
  markdown: ExportEntry;
  resources: ExportEntry;
  runtimeExtensions: ExportEntry;
  /** Absent from a work that uses no official extension. */
  officialExtensions?: ExportEntry | undefined;
}

const toJson = (value: unknown): string => JSON.stringify(value, null, 2);
/**
 * The checksum covers exactly this text, so the text must reach its file unchanged. For the
 * markdown, `json` holds plain text.
 */
const exportEntry = (json: string): ExportEntry => ({ json, checksum: sha256Hex(json) });

/** Gives the text of every story file by its path. The same snapshot always gives the same bytes. */
export function packPloqEntries(snapshot: PloqSnapshot): Map<string, string> {
  if (!snapshot) throw new Error('packPloqEntries: snapshot 为空，无法导出');
  const { variables, runtimeExtensions, officialExtensions } = snapshot;
  // The fallback is created here and not kept in the snapshot, so the cache can't be relied on for
  // it.
  const resources = snapshot.resources ?? createEmptyPloqResources();
  // The markdown is a string, which a `WeakMap` can't take as a key, so it is hashed at each
  // packing. The extensions are checked by their schemas only on a cache miss; a failed check
  // throws before anything is cached.
  const entries: StoryExportEntries = {
    variables: getJsonExportEntry(variables, () => toJson(variables)),
    markdown: exportEntry(snapshot.markdown),
    resources: getJsonExportEntry(resources, () => toJson(resources)),
    runtimeExtensions: getJsonExportEntry(runtimeExtensions, () =>
      toJson(PloqRuntimeExtensionsSchema.parse(runtimeExtensions)),
    ),
    officialExtensions: officialExtensions?.length
      ? getJsonExportEntry(officialExtensions, () => toJson(PloqOfficialExtensionsSchema.parse(officialExtensions)))
      : undefined,
  };
  // Must come before the manifest, which records the final paths and checksums of the chapters.
  const chapters = exportChapters(snapshot.chapters);
  const texts = new Map([
    ['main.json', toJson(buildMain(snapshot, entries, chapters))],
    [MINIMAL_VARIABLES_PATH, entries.variables.json],
    [MINIMAL_MARKDOWN_PATH, entries.markdown.json],
    [PLOQ_RUNTIME_EXTENSIONS_PATH, entries.runtimeExtensions.json],
  ]);
  if (entries.officialExtensions) texts.set(PLOQ_OFFICIAL_EXTENSIONS_PATH, entries.officialExtensions.json);
  texts.set(MINIMAL_RESOURCES_PATH, entries.resources.json);
  for (const { path, json } of chapters) texts.set(path, json);
  return texts;
}

/** Serializes a part of the work. The text is cached by the part's record; without a record there is no cache. */
function getJsonExportEntry(source: object | null | undefined, serialize: () => string): ExportEntry {
  // The lookup goes by identity. A record that was changed in place would still give its old text,
  // so edits must replace the record.
  const known = source && jsonExportCache.get(source);
  if (known) return known;
  const entry = exportEntry(serialize());
  if (source) jsonExportCache.set(source, entry);
  return entry;
}

function getChapterExportEntry(chapter: PloqChapter): ChapterExportEntry {
  const known = chapterExportCache.get(chapter);
  if (known) return known;
  const entry = { path: buildChapterPath(chapter), ...exportEntry(toJson(chapter)) };
  chapterExportCache.set(chapter, entry);
  return entry;
}

/** Gives each chapter its own file: if a path is taken, a number is appended. */
function exportChapters(chapters: readonly PloqChapter[]): ChapterExportEntry[] {
  const taken = new Set<string>();
  return chapters.map((chapter) => {
    const entry = getChapterExportEntry(chapter);
    let path = entry.path;
    // The number is put on the natural path each time, so numbers don't pile up: with `01-a.json`
    // and `01-a-2.json` taken, the next is `01-a-3.json`.
    for (let number = 2; taken.has(path); number++) path = entry.path.replace(/\.json$/, `-${number}.json`);
    taken.add(path);
    // The entry is shared with the cache, so a new path goes on a copy. Otherwise the number would
    // stick to the chapter after the clash is gone.
    return path === entry.path ? entry : { ...entry, path };
  });
}

/** Builds the manifest: the stored one with current permissions, references and checksums. */
function buildMain(
  { main, chapters, ...rest }: PloqSnapshot,
  entries: StoryExportEntries,
  chapterEntries: readonly ChapterExportEntry[],
): PloqMain {
  const permissions = detectPloqPermissions({ main, chapters, ...rest });
  const reference = <P extends string>(path: P, { checksum }: ExportEntry) => ({ path, checksum });
  const references = {
    variables: reference(MINIMAL_VARIABLES_PATH, entries.variables),
    markdown: reference(MINIMAL_MARKDOWN_PATH, entries.markdown),
    resources: reference(MINIMAL_RESOURCES_PATH, entries.resources),
    runtimeExtensions: reference(PLOQ_RUNTIME_EXTENSIONS_PATH, entries.runtimeExtensions),
  };
  const officialExtensions =
    entries.officialExtensions && reference(PLOQ_OFFICIAL_EXTENSIONS_PATH, entries.officialExtensions);
  // The manifest itself is not listed, since a text can't contain its own checksum.
  const listed = [...chapterEntries, ...Object.values(references), ...(officialExtensions ? [officialExtensions] : [])];
  // The stored manifest is spread first, so that the fresh values win. An undefined
  // `officialExtensions` also removes a stale reference, because JSON leaves it out.
  return {
    ...main,
    meta: { ...main.meta, permissions },
    permissions,
    ...references,
    chapters: chapters.map(({ index, unitId, label, title }, position) => {
      // Matched by position, as `exportChapters` keeps the order; `index` may be the same in
      // several chapters.
      const { path, checksum } = chapterEntries[position]!;
      return { index, unitId, label, title, path, checksum };
    }),
    checksums: Object.fromEntries(listed.map(({ path, checksum }) => [path, checksum])),
    officialExtensions,
  };
}
