import { PLOQ_OFFICIAL_EXTENSIONS_PATH, PLOQ_RUNTIME_EXTENSIONS_PATH } from './bundle-entries.ts';

/** The story files at the root of a work's folder. */
export const PLOQ_LIVE_ROOT_FILES: readonly string[] = [
  'main.json',
  'variables.json',
  'interactive.md',
  'resources.json',
  PLOQ_RUNTIME_EXTENSIONS_PATH,
  PLOQ_OFFICIAL_EXTENSIONS_PATH,
];

/** Chapter files, but not hidden ones: on some disks macOS adds a file such as "._01-night.json" for each file. */
const CHAPTER_FILE = /^chapters\/[^./][^/]*\.json$/;

/** Normalizes a path inside a work: "./main.json" becomes "main.json". Throws if it could lead out of the folder. */
export function normalizePloqRelPath(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  const parts = slashed.split('/').filter((part) => part !== '' && part !== '.');
  if (parts.length === 0 || slashed.startsWith('/') || slashed.includes('..') || slashed.includes('\0')) {
    throw new Error(`非法快照路径: ${path}`);
  }
  return parts.join('/');
}

/** Makes a key that ignores letter case, as Windows and macOS do. On Linux, two files may have the same key. */
export const nameKey = (path: string): string => path.replaceAll('\\', '/').normalize('NFC').toLowerCase();

/** Makes a function that looks up a name in a list: the exact name, else the only one with the same key. */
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
