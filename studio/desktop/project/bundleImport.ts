// Imports a project bundle as a new work. The page gets only the story. Media, which may be of any size, go from the
// archive straight to the disk.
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
/** Refuses archives that unpack to over 256 MB and over 100 times their size (zip bombs). Films hardly shrink. */
const MAX_GROWTH = 100;
const ALWAYS_ALLOWED_BYTES = 256 * 2 ** 20;
/** Systems allow 255 bytes. The rest leaves room for a number or a temporary ending. */
const MAX_NAME_BYTES = 200;
const LONGEST_ENDING = 16;
/** Disk errors of one file, such as a film too large for the file system. The import goes on without that file. */
const OF_ONE_FILE = ['ENAMETOOLONG', 'EINVAL', 'EILSEQ', 'EEXIST', 'EISDIR', 'ENOTDIR', 'EFBIG'];

interface BundleFile {
  /** The path in the bundle, by which the story names the file. */
  ownPath: string;
  /** The path in the new work. */
  path: string;
  isStory: boolean;
  open: () => Promise<Readable>;
}

/** Reads the story files of a bundle. `lost` names damaged ones, and entries with unsafe paths. */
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

/** Creates a work from this story and the bundle's media. Damaged media are left out and named in `lost`. */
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
      // Damaged media leave no half-written file behind. A folder of that name holds other media, so it stays.
      if (errorCode(error) !== 'EISDIR') await dropUnfinished(file).catch(() => undefined);
      throw error;
    }
  });

/** Calls `take` for a bundle's files and returns the names that failed. Errors of the whole disk are thrown. */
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
        // Checks the sanitized name too, which may be hidden or that of a story file.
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

/** Opens an entry. Large uncompressed ones, such as films, are read in larger pieces, which is several times faster. */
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

/** Makes the names in a path valid on every system, so that the work can move to another one. */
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
  // Drops a character that was cut in half.
  return stem.replace(/\uFFFD$/, '').trimEnd() + ending;
}
