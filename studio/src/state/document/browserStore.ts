/** Works of the studio in a plain browser: each user has a database in the page's storage. */
import { type DBSchema, type IDBPDatabase, type IDBPTransaction, openDB } from 'idb';
import type { PloqSnapshot } from '#schema';

const DB_NAME_PREFIX = 'ploq-store-';
const DB_VERSION = 1;
const STORE_NAME = 'projects';

export interface BrowserWork {
  bundleId: string;
  snapshot: PloqSnapshot;
  /** When the work was last stored, in milliseconds. Opening a work stores it, too. */
  importedAt: number;
  /** When an edit was last stored. A tab compares it to notice that another tab has changed the work. */
  editedAt?: number;
}

interface WorksSchema extends DBSchema {
  [STORE_NAME]: { key: string; value: BrowserWork };
}

interface Bucket {
  opening?: Promise<IDBPDatabase<WorksSchema> | undefined>;
  /** Keeps the works in memory until the page closes, if its storage can't be opened. */
  memory?: Map<string, BrowserWork>;
}

const buckets = new Map<string, Bucket>();

function getBucket(userId: string): Bucket {
  const bucket = buckets.get(userId) ?? {};
  buckets.set(userId, bucket);
  return bucket;
}

/** Opens the user's database; undefined if the works are kept in memory. */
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

/** Stores a work. It replaces any stored work with the same id. */
export async function persistPloq(userId: string, snapshot: PloqSnapshot): Promise<BrowserWork> {
  const work = toWork(snapshot);
  const db = await openDb(userId);
  if (db) {
    const transaction = db.transaction(STORE_NAME, 'readwrite');
    await finish(transaction, [transaction.store.put(work)], 'IndexedDB 事务被中止，本次保存未完成');
  } else memoryOf(userId).set(work.bundleId, work);
  return work;
}

/**
 * Stores an open work, also under a new id. Throws instead of replacing another work, or a version of this work that
 * another tab has changed.
 */
export async function migrateProjectId(
  userId: string,
  known: BrowserWork,
  snapshot: PloqSnapshot,
): Promise<BrowserWork> {
  const work = toWork(snapshot);
  if (snapshot === known.snapshot) work.editedAt = known.editedAt;
  const { bundleId } = work;
  const isMoved = bundleId !== known.bundleId;
  const db = await openDb(userId);
  const transaction = db?.transaction(STORE_NAME, 'readwrite');
  const store = transaction?.store ?? memoryOf(userId);
  const stored = await store.get(known.bundleId);
  const isChanged = stored !== undefined && stored.editedAt !== known.editedAt;
  if (isMoved && (await store.get(bundleId))) {
    throw new Error(`项目 ID ${bundleId} 已存在，不能覆盖其他本地项目`);
  }
  if (isChanged && !isMoved)
    throw new Error('另一个标签页改过这部作品。在作品设置的「高级技术档案」里换一个项目 ID，两份都会保留');

  const leavesOld = isMoved && !isChanged;
  if (transaction) {
    const changes: Promise<unknown>[] = [transaction.store.put(work)];
    if (leavesOld) changes.push(transaction.store.delete(known.bundleId));
    await finish(transaction, changes, '项目 ID 迁移被取消');
  } else {
    memoryOf(userId).set(bundleId, work);
    if (leavesOld) memoryOf(userId).delete(known.bundleId);
  }
  return work;
}

export async function loadProject(userId: string, bundleId: string): Promise<BrowserWork | null> {
  const db = await openDb(userId);
  const work = db ? await db.get(STORE_NAME, bundleId) : memoryOf(userId).get(bundleId);
  return work ?? null;
}

/** Lists the works, latest first. */
export async function listProjects(userId: string): Promise<BrowserWork[]> {
  const db = await openDb(userId);
  const works = db ? await db.getAll(STORE_NAME) : [...memoryOf(userId).values()];
  return works.sort((a, b) => b.importedAt - a.importedAt);
}

export async function loadMostRecentProject(userId: string): Promise<BrowserWork | null> {
  return (await listProjects(userId))[0] ?? null;
}

export async function deleteProject(userId: string, bundleId: string): Promise<void> {
  const db = await openDb(userId);
  if (db) await db.delete(STORE_NAME, bundleId);
  else memoryOf(userId).delete(bundleId);
}

export function toWork(snapshot: PloqSnapshot): BrowserWork {
  const now = Date.now();
  return { bundleId: snapshot.main.meta.bundleId, snapshot, importedAt: now, editedAt: now };
}

function memoryOf(userId: string): Map<string, BrowserWork> {
  return (getBucket(userId).memory ??= new Map());
}

/** Waits until the transaction is complete, since it may still fail at its end if the storage is full. */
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
