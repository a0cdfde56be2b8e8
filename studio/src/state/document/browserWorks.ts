import type { PloqSnapshot } from '#schema';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { randomDigits } from '../edits/ids.ts';
import { createNewWork } from '../edits/newWork.ts';
import * as browserStore from './browserStore.ts';
import { withMeta } from './metaEdits.ts';
import type { OpenDocument } from './OpenDocument.ts';

const STORE_DELAY_MS = 1000;

export interface BrowserWorksState {
  loading: boolean;
  loadError: string;
  /** The user's stored works, the latest first. */
  recentProjects: browserStore.BrowserWork[];
  /** True if the works are lost when the page closes. */
  memoryFallback: boolean;
}

/** Functions of the page that `BrowserWorks` needs. */
export interface BrowserWorksPage {
  loadPloqBundle: (file: File) => Promise<PloqSnapshot>;
  /** Releases the media that came with a bundle. */
  clearSidecars: () => void;
  /** Warns the author that the works are lost when the page closes. */
  warnOfMemory: () => void;
  setSaveStatus: (status: 'saving' | 'saved' | 'error', errorMessage?: string) => void;
}

/** The open work's record in the store. Each work has its own object, so a late write can't change the next work's. */
interface StoredWork {
  /** The record as this tab knows it; null until a work is opened or stored. */
  known: browserStore.BrowserWork | null;
  /** The snapshot that counts as stored. */
  saved: PloqSnapshot | null;
}

/** Opens and stores the signed-in user's works in a plain browser, which has no project folders. */
export class BrowserWorks {
  readonly state = createSignalStore<BrowserWorksState>({
    loading: false,
    loadError: '',
    recentProjects: [],
    memoryFallback: false,
  });
  readonly #document: OpenDocument;
  readonly #page: BrowserWorksPage;
  #userId: string | undefined;
  #work: StoredWork = { known: null, saved: null };
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Writes of the open work run one after another, since one may change the id that the next must use. */
  #lastStore: Promise<void> = Promise.resolve();

  constructor(document: OpenDocument, page: BrowserWorksPage) {
    this.#document = document;
    this.#page = page;
  }

  /** Opens the user's latest work, and stores edits from then on. Returns a function that stops this. */
  signIn(userId: string): () => void {
    this.#userId = userId;
    this.#work = { known: null, saved: this.#document.current };
    let shown = this.#document.getView().snapshot;
    const unsubscribe = this.#document.subscribe(() => {
      const { snapshot } = this.#document.getView();
      // The view lags behind the document, which may have been stored meanwhile.
      if (snapshot && snapshot !== shown && this.#isUnsaved()) this.#storeSoon();
      shown = snapshot;
    });
    void this.#openLatest(userId);
    return () => {
      unsubscribe();
      void this.#storeNow().catch(() => undefined);
      this.#userId = undefined;
    };
  }

  loadBundleFromBrowser = async (file: File): Promise<void> => {
    const userId = this.#userId;
    if (!userId) return;
    this.#update({ loading: true, loadError: '' });
    try {
      await this.flush();
      const snapshot = await withFreeId(userId, await this.#page.loadPloqBundle(file));
      await this.#open(userId, await browserStore.persistPloq(userId, snapshot));
      await this.refreshRecent();
    } catch (error) {
      this.#update({ loadError: errorText(error) });
      // If an edit couldn't be stored, the work stays open: nothing else holds that edit.
      if (!this.#isUnsaved()) this.#document.load(null);
    } finally {
      this.#update({ loading: false });
    }
  };

  loadFromRecent = async (bundleId: string): Promise<void> => {
    const userId = this.#userId;
    if (!userId) return;
    this.#update({ loading: true, loadError: '' });
    try {
      await this.flush();
      const work = await browserStore.loadProject(userId, bundleId);
      if (!work) throw new Error(`项目 ${bundleId} 已不在数据库中`);
      await this.#open(userId, work, this.#page.clearSidecars);
    } catch (error) {
      this.#update({ loadError: errorText(error) });
    } finally {
      this.#update({ loading: false });
    }
  };

  /** Deletes the open work and starts a new one. */
  clearProject = (): void => {
    const userId = this.#userId;
    if (!userId) return;
    clearTimeout(this.#timer);
    this.#page.clearSidecars();
    this.#document.forgetCompileResult();
    this.#update({ loadError: '' });
    const cleared = this.#work;
    this.#work = { known: null, saved: this.#document.current };
    void this.#startAfresh(userId, cleared);
  };

  refreshRecent = async (): Promise<void> => {
    const userId = this.#userId;
    if (!userId) return;
    try {
      const recentProjects = await browserStore.listProjects(userId);
      if (userId !== this.#userId) return;
      const memoryFallback = browserStore.isMemoryFallback(userId);
      if (memoryFallback && !this.state.get().memoryFallback) this.#page.warnOfMemory();
      this.#update({ recentProjects, memoryFallback });
    } catch (error) {
      console.warn('[browserWorks] 读取作品列表失败', error);
    }
  };

  /** Stores all unsaved edits; rejects if that fails. */
  flush = async (): Promise<void> => {
    while (this.#isUnsaved()) await this.#storeNow();
    await this.#lastStore;
  };

  async #openLatest(userId: string): Promise<void> {
    this.#page.clearSidecars();
    this.#update({ loading: true });
    try {
      // Wait until the edits from before a sign-out are stored.
      await this.#lastStore;
      const latest = await browserStore.loadMostRecentProject(userId);
      const work = latest ?? (await browserStore.persistPloq(userId, createNewWork()));
      if (userId === this.#userId) this.#show(work);
    } catch (error) {
      console.warn('[browserWorks] 打开最近作品失败', error);
    } finally {
      this.#update({ loading: false });
      void this.refreshRecent();
    }
  }

  async #startAfresh(userId: string, cleared: StoredWork): Promise<void> {
    let work = browserStore.toWork(createNewWork());
    try {
      await this.#lastStore;
      if (cleared.known) await browserStore.deleteProject(userId, cleared.known.bundleId);
      work = await browserStore.persistPloq(userId, work.snapshot);
    } catch (error) {
      // The new work is opened anyway, and stored again soon after.
      console.warn('[browserWorks] 清空作品失败', error);
    }
    if (userId !== this.#userId) return;
    this.#show(work);
    await this.refreshRecent();
  }

  /** Stores the last edits of another open work, then opens this one, unless the user has signed out meanwhile. */
  async #open(userId: string, work: browserStore.BrowserWork, beforeShow?: () => void): Promise<void> {
    const replacesOpenWork = work.bundleId === this.#work.known?.bundleId;
    if (!replacesOpenWork) await this.flush();
    if (userId !== this.#userId) return;
    beforeShow?.();
    this.#show(work);
  }

  #show(work: browserStore.BrowserWork): void {
    clearTimeout(this.#timer);
    this.#work = { known: work, saved: null };
    this.#document.load(work.snapshot);
    // Loading adds fields that older works lack. That doesn't count as an edit.
    this.#work.known = { ...work, snapshot: this.#document.current! };
  }

  #isUnsaved(): boolean {
    const { current } = this.#document;
    return this.#userId !== undefined && current !== null && current !== this.#work.saved;
  }

  #storeSoon(): void {
    this.#page.setSaveStatus('saving');
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#storeNow().catch(() => undefined), STORE_DELAY_MS);
  }

  /** Stores the work. The save status shows a failure, and the next edit tries again. */
  #storeNow(): Promise<void> {
    clearTimeout(this.#timer);
    const userId = this.#userId;
    const work = this.#work;
    const snapshot = this.#document.current;
    if (!userId || !snapshot || snapshot === work.saved) return this.#lastStore;
    const report: BrowserWorksPage['setSaveStatus'] = (status, message) => {
      if (work === this.#work) this.#page.setSaveStatus(status, message);
    };
    const store = async () => {
      try {
        await storeWork(userId, work, snapshot);
        await this.refreshRecent();
        report('saved');
      } catch (error) {
        report('error', errorText(error));
        throw error;
      }
    };
    const stored = this.#lastStore.then(store);
    this.#lastStore = stored.catch(() => undefined);
    return stored;
  }

  #update(changes: Partial<BrowserWorksState>): void {
    this.state.set((state) => ({ ...state, ...changes }));
  }
}

/** Gives a bundle's work a new id if its own is taken. Else it would replace the stored work, which may be newer. */
async function withFreeId(userId: string, snapshot: PloqSnapshot): Promise<PloqSnapshot> {
  const { meta } = snapshot.main;
  let { bundleId } = meta;
  while (await browserStore.loadProject(userId, bundleId)) bundleId = `copy-${randomDigits(12)}`;
  return bundleId === meta.bundleId ? snapshot : withMeta(snapshot, { ...meta, bundleId });
}

async function storeWork(userId: string, work: StoredWork, snapshot: PloqSnapshot): Promise<void> {
  work.known = await (work.known
    ? browserStore.migrateProjectId(userId, work.known, snapshot)
    : browserStore.persistPloq(userId, snapshot));
  work.saved = snapshot;
}
