// Brings a project bundle in as a new work. Its films may be of any size: the page gets the story alone, and the media go
// from the archive straight to the disk.
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import yauzl from 'yauzl';
import { shouldSkipImportedSidecar, wouldReplaceStoryFile, zipEntryName } from '#schema/ploq/bundlePaths.ts';
import { isPloqSnapshotRelPath, nameKey, normalizePloqRelPath } from '#schema/ploq/storyPaths.ts';
import { assertUnpackedSize, decodeEntryName } from '../archive.ts';
import { sanitizeItemName } from '../bridge/itemNames.ts';
import type { BundleStory, NewWork } from '../bridge/records.ts';
import type { ProjectMetaFiles } from './projectMeta.ts';
import { commitSnapshot } from './snapshotJournal.ts';
import { errorCode } from './strictWrite.ts';
import { dropUnfinished } from './wholeFiles.ts';

const STORED = 0;
const PIECE_BYTES = 2 ** 20;
/** Films may be of any size, but they hardly shrink in an archive. */
const MAX_GROWTH = 100;
const ALWAYS_ALLOWED_BYTES = 256 * 2 ** 20;
/** The systems take 255, and a file that is being written has a longer name than its own. */
const MAX_NAME_BYTES = 200;
const LONGEST_ENDING = 16;
/** What the disk refuses of one file alone, such as a film that is larger than a stick's files can be. */
const OF_ONE_FILE = ['ENAMETOOLONG', 'EINVAL', 'EILSEQ', 'EEXIST', 'EISDIR', 'ENOTDIR', 'EFBIG'];

interface BundleFile {
  /** As the story names it. */
  ownPath: string;
  /** In the work. */
  path: string;
  isStory: boolean;
  open: () => Promise<Readable>;
}

/** Reads the story files. Those that are damaged, and entries whose names could lead out of the work, are `lost`. */
export async function readBundle(archive: string): Promise<BundleStory> {
  const texts: Record<string, string> = {};
  const renamed: BundleStory['renamed'] = [];
  const lost = await takeFiles(archive, async ({ ownPath, path, isStory, open }) => {
    if (isStory) texts[path] = await text(await open());
    else if (path !== ownPath) {
      const hadNamesake = path !== writablePath(ownPath);
      renamed.push({ oldRelPath: ownPath, newRelPath: path, hadNamesake });
    }
  });
  return { texts, lost, renamed };
}

/** Makes a work with this story and the bundle's media. Damaged media are left out, and are `lost`. */
export async function importBundle(
  archive: string,
  { title, meta, story }: NewWork,
  drafts: string,
  projects: ProjectMetaFiles,
): Promise<{ projectRoot: string; lost: string[] }> {
  let lost: string[] = [];
  const projectRoot = await projects.createProjectFolder(drafts, title, meta, async (folder) => {
    lost = await unpackMedia(archive, folder);
    await commitSnapshot(folder, story);
  });
  return { projectRoot, lost };
}

const unpackMedia = (archive: string, folder: string): Promise<string[]> =>
  takeFiles(archive, async ({ path, isStory, open }) => {
    if (isStory) return;
    const file = join(folder, path);
    await mkdir(dirname(file), { recursive: true });
    try {
      await pipeline(await open(), createWriteStream(file));
    } catch (error) {
      // A folder may have its name.
      await dropUnfinished(file).catch(() => undefined);
      throw error;
    }
  });

/** Answers the names of the entries that could not be taken. What the disk refuses ends the import. */
async function takeFiles(archive: string, take: (file: BundleFile) => Promise<void>): Promise<string[]> {
  const lost: string[] = [];
  const taken = new Set<string>();
  const zip = await yauzl
    .openPromise(archive, { lazyEntries: true, decodeStrings: false, autoClose: false })
    .catch((cause: unknown) => {
      throw isOfDisk(cause) ? cause : new Error('不是有效的 ZIP 文件', { cause });
    });
  try {
    const entries: yauzl.Entry[] = [];
    for await (const entry of zip.eachEntry()) entries.push(entry);
    assertUnpackedSize(entries, Math.max(ALWAYS_ALLOWED_BYTES, zip.fileSize * MAX_GROWTH));
    for (const entry of entries) {
      const name = zipEntryName(decodeEntryName(entry));
      if (name.endsWith('/')) continue;
      try {
        if (shouldSkipImportedSidecar(name)) continue;
        const ownPath = normalizePloqRelPath(name);
        const isStory = isPloqSnapshotRelPath(ownPath);
        const writable = isStory ? ownPath : writablePath(ownPath);
        // A name without its blanks may be a hidden one, or a story file's.
        if (shouldSkipImportedSidecar(writable)) continue;
        if (!isStory && (wouldReplaceStoryFile(ownPath) || wouldReplaceStoryFile(writable))) continue;
        const path = isStory ? ownPath : findFreeName(writable, taken);
        await take({ ownPath, path, isStory, open: () => openEntry(archive, zip, entry) });
      } catch (error) {
        if (isOfDisk(error)) throw error;
        lost.push(name);
      }
    }
  } finally {
    zip.close();
  }
  return lost;
}

/** Reads films, which are seldom compressed, in larger pieces than the library does: they come in several times faster. */
async function openEntry(archive: string, zip: yauzl.ZipFile, entry: yauzl.Entry): Promise<Readable> {
  const { compressionMethod, compressedSize: size } = entry;
  if (compressionMethod === STORED && size >= PIECE_BYTES && !entry.isEncrypted()) {
    const { fileDataStart: start } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
    const end = start + size;
    if (end <= zip.fileSize) return createReadStream(archive, { start, end: end - 1, highWaterMark: PIECE_BYTES });
  }
  return zip.openReadStreamPromise(entry);
}

const isOfDisk = (error: unknown): boolean =>
  Boolean((error as NodeJS.ErrnoException).syscall) && !OF_ONE_FILE.includes(errorCode(error) ?? '');

/** The same on every system, so that the work can go on to another one. */
const writablePath = (path: string): string =>
  path
    .normalize('NFC')
    .split('/')
    .map((name) => shorten(sanitizeItemName(name, '-') || '-'))
    .join('/');

function findFreeName(path: string, taken: Set<string>): string {
  const ending = extname(path);
  const stem = path.slice(0, path.length - ending.length);
  let free = path;
  for (let n = 2; taken.has(nameKey(free)); n++) free = `${stem}-${n}${ending}`;
  taken.add(nameKey(free));
  return free;
}

function shorten(name: string): string {
  const bytes = Buffer.from(name);
  if (bytes.length <= MAX_NAME_BYTES) return name;
  const found = extname(name);
  const ending = found.length <= LONGEST_ENDING ? found : '';
  const stem = bytes.subarray(0, MAX_NAME_BYTES - Buffer.byteLength(ending)).toString();
  // A character that is cut in half goes too.
  return stem.replace(/\uFFFD$/, '').trimEnd() + ending;
}
