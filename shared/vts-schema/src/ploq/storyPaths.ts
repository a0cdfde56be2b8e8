import { PLOQ_OFFICIAL_EXTENSIONS_PATH, PLOQ_RUNTIME_EXTENSIONS_PATH } from './bundle-entries.ts';

/** The story files at the root of a work's folder; everything else there is media, build output or the system folder. */
export const PLOQ_LIVE_ROOT_FILES: readonly string[] = [
  'main.json',
  'variables.json',
  'interactive.md',
  'resources.json',
  PLOQ_RUNTIME_EXTENSIONS_PATH,
  PLOQ_OFFICIAL_EXTENSIONS_PATH,
];

/** Beside each file on a foreign disk macOS puts a hidden one, as "._01-night.json". */
const CHAPTER_FILE = /^chapters\/[^./][^/]*\.json$/;

/**
 * The one form of a path inside a work: forward slashes, no "." and no empty parts, so that "./main.json" is known
 * for what it is. A path that could leave the folder throws.
 */
export function normalizePloqRelPath(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  const parts = slashed.split('/').filter((part) => part !== '' && part !== '.');
  if (parts.length === 0 || slashed.startsWith('/') || slashed.includes('..') || slashed.includes('\0')) {
    throw new Error(`非法快照路径: ${path}`);
  }
  return parts.join('/');
}

/**
 * By this, names in a work are compared: disks of Windows and macOS take letter case and both spellings of "é" for the
 * same. Linux may hold two files of one key, so the exact name is looked for first.
 */
export const nameKey = (path: string): string => path.replaceAll('\\', '/').normalize('NFC').toLowerCase();

/** Finds the name that is meant: the same one, else the only one with its key. */
export function nameFinder(names: Iterable<string>): (wanted: string) => string | undefined {
  const exact = new Set(names);
  let byKey: Map<string, string | undefined> | undefined;
  const findByKey = (wanted: string) => {
    if (!byKey) {
      byKey = new Map();
      for (const name of exact) byKey.set(nameKey(name), byKey.has(nameKey(name)) ? undefined : name);
    }
    return byKey.get(nameKey(wanted));
  };
  return (wanted) => (exact.has(wanted) ? wanted : findByKey(wanted));
}

/** Whether a path names a story file. An unsafe path throws. */
export function isPloqSnapshotRelPath(path: string): boolean {
  const normal = normalizePloqRelPath(path);
  return PLOQ_LIVE_ROOT_FILES.includes(normal) || CHAPTER_FILE.test(normal);
}
