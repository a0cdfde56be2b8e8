/** Works of the studio in a plain browser: each user has a database in the page's storage. */
import { type DBSchema, type IDBPDatabase, type IDBPTransaction, openDB } from 'idb';
import type { PloqSnapshot } from '#schema';

const DB_NAME_PREFIX = 'ploq-store-';
const DB_VERSION = 1;
const STORE_NAME = 'projects';

export interface BrowserWork {
  bundleId: string;
  snapshot: PloqSnapshot;
  /** Time of the last store, in milliseconds. */
  importedAt: number;
}

interface WorksSchema extends DBSchema {
  [STORE_NAME]: { key: string; value: BrowserWork };
}

interface Bucket {
  opening?: Promise<IDBPDatabase<WorksSchema> | undefined>;
  /** Holds the works for as long as the page lives, where its storage can't be opened. */
  memory?: Map<string, BrowserWork>;
}

const buckets = new Map<string, Bucket>();

function getBucket(userId: string): Bucket {
  const bucket = buckets.get(userId) ?? {};
  buckets.set(userId, bucket);
  return bucket;
}

/** Opens the user's database; undefined where the works are held in memory. */
function openDb(userId: string): Promise<IDBPDatabase<WorksSchema> | undefined> {
  const bucket = getBucket(userId);
  bucket.opening ??= openWorks(userId).catch((error: unknown) => {
    console.warn('[browserStore] 浏览器存储不可用，作品仅保留在内存中', error);
    bucket.memory = new Map();
    return undefined;
  });
  return bucket.opening;
}

async function openWorks(userId: string): Promise<IDBPDatabase<WorksSchema>> {
  return openDB<WorksSchema>(DB_NAME_PREFIX + userId, DB_VERSION, {
    upgrade(db) {
      if (!db.objectStoreNames.contains(STORE_NAME)) db.createObjectStore(STORE_NAME, { keyPath: 'bundleId' });
    },
  });
}

export function isMemoryFallback(userId: string): boolean {
  return buckets.get(userId)?.memory !== undefined;
}

export async function persistPloq(userId: string, snapshot: PloqSnapshot): Promise<void> {
  const work = toWork(snapshot);
  const db = await openDb(userId);
  if (!db) return void memoryOf(userId).set(work.bundleId, work);
  const transaction = db.transaction(STORE_NAME, 'readwrite');
  await finish(transaction, [transaction.store.put(work)], 'IndexedDB 事务被中止，本次保存未完成');
}

/** Stores a work whose id has changed, in place of its old record and never over another work's. */
export async function migrateProjectId(userId: string, oldBundleId: string, snapshot: PloqSnapshot): Promise<void> {
  const work = toWork(snapshot);
  const { bundleId } = work;
  if (bundleId === oldBundleId) return persistPloq(userId, snapshot);
  const taken = () => new Error(`项目 ID ${bundleId} 已存在，不能覆盖其他本地项目`);

  const db = await openDb(userId);
  if (!db) {
    const memory = memoryOf(userId);
    if (memory.has(bundleId)) throw taken();
    memory.set(bundleId, work);
    memory.delete(oldBundleId);
    return;
  }
  const transaction = db.transaction(STORE_NAME, 'readwrite');
  const { store } = transaction;
  if ((await store.getKey(bundleId)) !== undefined) throw taken();
  await finish(transaction, [store.put(work), store.delete(oldBundleId)], '项目 ID 迁移被取消');
}

export async function loadProject(userId: string, bundleId: string): Promise<BrowserWork | null> {
  const db = await openDb(userId);
  const work = db ? await db.get(STORE_NAME, bundleId) : memoryOf(userId).get(bundleId);
  return work ?? null;
}

/** The latest first. */
export async function listProjects(userId: string): Promise<BrowserWork[]> {
  const db = await openDb(userId);
  const works = db ? await db.getAll(STORE_NAME) : [...memoryOf(userId).values()];
  return works.sort((a, b) => b.importedAt - a.importedAt);
}

export async function loadMostRecentProject(userId: string): Promise<BrowserWork | null> {
  return (await listProjects(userId))[0] ?? null;
}

export async function clearAllProjects(userId: string): Promise<void> {
  const db = await openDb(userId);
  if (db) await db.clear(STORE_NAME);
  else memoryOf(userId).clear();
}

function toWork(snapshot: PloqSnapshot): BrowserWork {
  return { bundleId: snapshot.main.meta.bundleId, snapshot, importedAt: Date.now() };
}

function memoryOf(userId: string): Map<string, BrowserWork> {
  return (getBucket(userId).memory ??= new Map());
}

/** A transaction counts only once it is complete: storage may still run full at its end. */
async function finish(
  transaction: IDBPTransaction<WorksSchema, [typeof STORE_NAME], 'readwrite'>,
  requests: Promise<unknown>[],
  abortText: string,
): Promise<void> {
  try {
    await Promise.all([...requests, transaction.done]);
  } catch (error) {
    const isBareAbort = error instanceof DOMException && error.name === 'AbortError';
    throw transaction.error ?? (isBareAbort ? new Error(abortText) : error);
  }
}
