/**
 * Adds an entry to an LRU cache and drops the least recently used ones. The cache is a plain map: reading or writing an
 * entry moves it to the end, so the first entry is the least recently used.
 */
export function setLruEntry<T>(map: Map<string, T>, key: string, value: T, max: number): void {
  map.delete(key);
  trimLru(map, max - 1);
  map.set(key, value);
}

export function getLruEntry<T>(map: Map<string, T>, key: string): T | undefined {
  const value = map.get(key);
  if (value === undefined) return undefined;
  map.delete(key);
  map.set(key, value);
  return value;
}

export function trimLru(map: Map<string, unknown>, max: number): void {
  for (const key of map.keys()) {
    if (map.size <= max) return;
    map.delete(key);
  }
}
