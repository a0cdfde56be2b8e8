/*
 * Stores bytes by address in IndexedDB, or in a map if the database can't be opened. A hit in
 * `get` and each `put` write through `#store`, which keeps the time of last use current. `put`
 * then runs `prune`, which deletes from the oldest end. They all await `#getDb` first, so they
 * share one connection.
 */
import { type IDBPDatabase, openDB } from 'idb';

export interface AssetCacheEntry {
  url: string;
  data: ArrayBuffer;
  /**
   * Repeats the byte length of `data` so that the index can supply it without loading the bytes.
   */
  size: number;
  contentType: string;
  /** The time of the last write or read. */
  updatedAt: number;
  accessCount: number;
}

const DEFAULT_DB_NAME = 'vts_player_asset_cache_v1';
const DEFAULT_STORE_NAME = 'assets';
/**
 * `upgrade` runs only if the stored version is lower than this. It creates the store
 * unconditionally, so raising the number also requires handling databases that already have the
 * store.
 */
const DEFAULT_DB_VERSION = 1;
const DEFAULT_MAX_BYTES = 200 * 1024 * 1024;
const DEFAULT_MAX_ENTRIES = 500;

type Records = IDBPDatabase<{
  assets: { key: string; value: AssetCacheEntry; indexes: { updatedAt: number; size: number } };
}>;

/** Caches animation files from the web in IndexedDB, by address. A storage error counts as a cache miss. */
export class AssetDiskCache {
  static #shared: AssetDiskCache | undefined;
  static getInstance = (): AssetDiskCache => (AssetDiskCache.#shared ??= new AssetDiskCache());

  #opening: Promise<Records | null> | undefined;
  /** Holds the entries if IndexedDB can't be opened. */
  readonly #memory = new Map<string, AssetCacheEntry>();
  readonly #dbName: string;
  readonly #limits: { maxBytes: number; maxEntries: number };

  /**
   * Zero or an empty name selects the default, so a limit of 0 can't be used to turn the cache
   * off.
   */
  constructor({ dbName = '', maxBytes = 0, maxEntries = 0 } = {}) {
    this.#dbName = dbName || DEFAULT_DB_NAME;
    this.#limits = { maxBytes: maxBytes || DEFAULT_MAX_BYTES, maxEntries: maxEntries || DEFAULT_MAX_ENTRIES };
  }

  async get(url: string): Promise<ArrayBuffer | undefined> {
    const db = await this.#getDb();
    const entry = db ? await db.get(DEFAULT_STORE_NAME, url).catch(() => undefined) : this.#memory.get(url);
    if (entry) await this.#store({ ...entry, updatedAt: Date.now(), accessCount: entry.accessCount + 1 });
    return entry?.data;
  }

  async put(url: string, data: ArrayBuffer, contentType = ''): Promise<void> {
    await this.#store({ url, data, size: data.byteLength, contentType, updatedAt: Date.now(), accessCount: 1 });
    await this.prune();
  }

  /** Removes the least recently used entries until both limits hold, and returns how many it has removed. */
  async prune(): Promise<number> {
    const db = await this.#getDb();
    const inMemory = [...this.#memory.values()].sort((a, b) => a.updatedAt - b.updatedAt);
    const entries = db ? await listByAge(db).catch(() => []) : inMemory;
    let bytes = entries.reduce((sum, { size }) => sum + size, 0);
    let count = 0;
    // A single file above `maxBytes` doesn't stay either: the older entries go first, then the
    // file itself.
    for (const { url, size } of entries) {
      if (bytes <= this.#limits.maxBytes && entries.length - count <= this.#limits.maxEntries) break;
      this.#memory.delete(url);
      await db?.delete(DEFAULT_STORE_NAME, url).catch(() => undefined);
      bytes -= size;
      count++;
    }
    return count;
  }

  async #store(entry: AssetCacheEntry): Promise<void> {
    const db = await this.#getDb();
    if (db) await db.put(DEFAULT_STORE_NAME, entry).catch(() => undefined);
    else this.#memory.set(entry.url, entry);
  }

  #getDb(): Promise<Records | null> {
    const open = async (): Promise<Records> => {
      const db: Records = await openDB(this.#dbName, DEFAULT_DB_VERSION, {
        upgrade(created) {
          const store = created.createObjectStore(DEFAULT_STORE_NAME, { keyPath: 'url' });
          store.createIndex('updatedAt', 'updatedAt');
          store.createIndex('size', 'size');
        },
        // Runs when another connection needs a newer version or wants to delete the database,
        // which would have to wait for this one to close. Clearing the promise makes the next call
        // open the database again.
        blocking: () => {
          db.close();
          this.#opening = undefined;
        },
      });
      return db;
    };
    // Keeping the promise lets simultaneous calls share one opening. A failure is kept as null, so
    // this instance then stays with the map.
    return (this.#opening ??= open().catch(() => null));
  }
}

/** Lists the entries, least recently used first. Reads only the keys of the two indexes, so no animation is loaded. */
async function listByAge(db: Records): Promise<{ url: string; size: number }[]> {
  // Both reads use one transaction. Don't await other work between them, since IndexedDB ends a
  // transaction that has no pending requests.
  const { store } = db.transaction(DEFAULT_STORE_NAME);
  const sizes = new Map<string, number>();
  for (let cursor = await store.index('size').openKeyCursor(); cursor; cursor = await cursor.continue()) {
    sizes.set(cursor.primaryKey, cursor.key);
  }
  // An index returns the primary keys in the order of its own key, here from the oldest
  // `updatedAt` to the newest.
  return (await store.index('updatedAt').getAllKeys()).map((url) => ({ url, size: sizes.get(url) ?? 0 }));
}
