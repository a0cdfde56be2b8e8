// Remembers which cloud asset a file of the project came from, so that the same asset isn't downloaded twice.
import { lstatSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

export interface CloudDownload {
  /** Inside the project, with forward slashes. */
  relPath: string;
  size: number;
  sha256: string;
}
export type CloudDownloadIndex = Record<string, CloudDownload>;

const INDEX_FILE = join('.HV', 'cloud-download-index.json');
const MAX_FOLDERS_UPWARDS = 30;
const SAVE_DELAY_MS = 500;

/** Cached by project root, so that parallel downloads share one index. A file changed by others is read again. */
const cache = new Map<string, { mtimeMs: number; index: CloudDownloadIndex }>();

const entryAt = (root: string) => lstatSync(join(root, INDEX_FILE), { throwIfNoEntry: false });
const hasIndex = (root: string): boolean => entryAt(root)?.isFile() === true;

export function loadDownloadIndex(root: string): CloudDownloadIndex {
  const file = join(root, INDEX_FILE);
  if (!hasIndex(root)) return {};
  const { mtimeMs } = statSync(file);
  const cached = cache.get(root);
  if (cached?.mtimeMs === mtimeMs) return cached.index;
  let index: CloudDownloadIndex = {};
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const entries = Object.entries(value ?? {}) as [string, CloudDownload | null][];
    index = Object.fromEntries(entries.filter(([, entry]) => typeof entry?.relPath === 'string')) as CloudDownloadIndex;
  } catch {
    // A damaged index costs a second download, nothing else.
  }
  cache.set(root, { mtimeMs, index });
  return index;
}

function saveDownloadIndex(root: string, index: CloudDownloadIndex): void {
  const file = join(root, INDEX_FILE);
  // Never writes through a link, which could lead out of the work.
  if (entryAt(root) && !hasIndex(root)) return;
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify(index));
    cache.set(root, { mtimeMs: statSync(file).mtimeMs, index });
  } catch {
    // Without its entry the asset is downloaded again.
  }
}

const waitingSaves = new Set<string>();

/** Notes a download. An existing index is saved a moment later, once for many downloads. */
export function recordDownload(root: string, key: string, entry: CloudDownload): CloudDownload {
  const index = loadDownloadIndex(root);
  index[key] = entry;
  if (cache.get(root)?.index !== index) saveDownloadIndex(root, index);
  else if (!waitingSaves.has(root)) {
    waitingSaves.add(root);
    setTimeout(() => {
      waitingSaves.delete(root);
      if (hasIndex(root)) saveDownloadIndex(root, cache.get(root)?.index ?? index);
    }, SAVE_DELAY_MS);
  }
  return entry;
}

/** The nearest folder above a path that keeps an index. */
function findDownloadIndexRoot(path: string): string | null {
  let folder = dirname(path);
  for (let i = 0; i < MAX_FOLDERS_UPWARDS; i++) {
    if (hasIndex(folder)) return folder;
    if (dirname(folder) === folder) return null;
    folder = dirname(folder);
  }
  return null;
}

export const relPathUnder = (root: string, path: string): string => relative(root, path).split(sep).join('/');

/** Keeps the index in step with a file or folder that was moved or renamed. */
export async function remapDownloadIndexForMove(oldPath: string, newPath: string): Promise<void> {
  try {
    const root = findDownloadIndexRoot(newPath) ?? findDownloadIndexRoot(oldPath);
    if (!root) return;
    const [from, to] = [relPathUnder(root, oldPath), relPathUnder(root, newPath)];
    if (from === to || [from, to].some((path) => path === '' || path.startsWith('..'))) return;
    const index = loadDownloadIndex(root);
    const moved = Object.values(index).filter(({ relPath }) => relPath === from || relPath.startsWith(`${from}/`));
    for (const entry of moved) entry.relPath = to + entry.relPath.slice(from.length);
    if (moved.length > 0) saveDownloadIndex(root, index);
  } catch (error) {
    console.warn('[canvasAssetDownload] 改名/移动后指纹索引同步失败（命中退化为重下）:', (error as Error).message);
  }
}
