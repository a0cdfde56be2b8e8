import { sha256DigestHex } from '#schema';

/** The entries sorted by key, in the same order on every machine. */
export function sortedEntries<Value>(record: Readonly<Record<string, Value>>): [string, Value][] {
  return Object.entries(record).toSorted(([a], [b]) => (a < b ? -1 : 1));
}

/** A hash of the packages that an extension is compiled with. It changes when one of them gets another version. */
export function dependencyLockHash(
  declared: Readonly<Record<string, string>>,
  versions: Readonly<Record<string, string | undefined>>,
): string {
  const locked = sortedEntries(declared).map(([name, range]) => [name, range, versions[name] ?? 'unresolved']);
  return sha256DigestHex(JSON.stringify(locked));
}
