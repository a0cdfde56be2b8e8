import { errorText } from '#studio/platform/errorText.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { applyRebind, resolveBindings, type ShortcutBindings, type ShortcutOverrides } from './bindings.ts';
import {
  fetchOverrides,
  fetchSiteOverrides,
  followCachedOverrides,
  hasUnsentOverrides,
  readCachedOverrides,
  readSyncEnabled,
  saveOverrides,
  saveSiteOverrides,
  writeCachedOverrides,
  writeSyncEnabled,
  writeUnsent,
} from './client.ts';

interface LayersState {
  overrides: ShortcutOverrides;
  siteOverrides: ShortcutOverrides;
  bindings: ShortcutBindings;
  loaded: boolean;
  syncError: string | null;
  syncEnabled: boolean;
}

/**
 * Combines the user's chords with those of the site, and keeps them in sync with this device's storage and, unless
 * switched off, with the account.
 */
export class ShortcutLayers {
  readonly state = createSignalStore<LayersState>({
    overrides: {},
    siteOverrides: {},
    bindings: resolveBindings({}),
    loaded: false,
    syncError: null,
    syncEnabled: true,
  });
  #userId: string | null = null;
  #loads = 0;
  #edits = 0;
  /** Each save sends all chords of a layer, so saves must arrive in order. */
  readonly #inOrder = createQueues();

  /**
   * Loads a user's chords. Without an account, those of this device are loaded. Signing out keeps the current chords.
   */
  async loadFor(userId: string | null): Promise<void> {
    const load = ++this.#loads;
    const isSignOut = !userId && this.#userId !== null;
    this.#userId = userId;
    if (isSignOut) return;
    const overrides = readCachedOverrides(userId);
    const syncEnabled = readSyncEnabled(userId);
    this.#set({ overrides, syncEnabled });
    if (!userId) return;

    const edits = this.#edits;
    const site = fetchSiteOverrides().catch(() => ({}));
    let outcome: Partial<LayersState>;
    try {
      const stored = syncEnabled ? await syncWithAccount(userId, overrides) : overrides;
      outcome = { siteOverrides: await site, syncError: null, ...(edits === this.#edits && { overrides: stored }) };
    } catch (error) {
      outcome = { syncError: errorText(error) };
    }
    if (load !== this.#loads) return;
    this.#set({ ...outcome, loaded: true });
    writeCachedOverrides(userId, this.state.get().overrides);
  }

  /**
   * Takes over changes from other windows. Else this window's next change, which stores all chords, would undo them.
   */
  followOtherWindows(userId: string | null): () => void {
    return followCachedOverrides(userId, () => {
      this.#edits++;
      this.#set({ overrides: readCachedOverrides(userId) });
    });
  }

  rebind = (actionId: string, chords: readonly string[]): void => {
    const { overrides, bindings } = this.state.get();
    this.#store(applyRebind(overrides, bindings, actionId, chords));
  };

  resetAction = (actionId: string): void => {
    const { [actionId]: own, ...others } = this.state.get().overrides;
    if (own) this.#store(others);
  };

  resetAll = (): void => this.#store({});

  setSyncEnabled = (syncEnabled: boolean): void => {
    this.#set({ syncEnabled, ...(!syncEnabled && { syncError: null }) });
    writeSyncEnabled(this.#userId, syncEnabled);
    if (syncEnabled) this.#send();
  };

  rebindSite = (actionId: string, chords: readonly string[]): void => {
    const { siteOverrides, bindings } = this.state.get();
    this.#storeSite(applyRebind(siteOverrides, bindings, actionId, chords));
  };

  resetSiteAction = (actionId: string): void => {
    const { [actionId]: own, ...others } = this.state.get().siteOverrides;
    if (own) this.#storeSite(others);
  };

  #store(overrides: ShortcutOverrides): void {
    this.#edits++;
    this.#set({ overrides });
    writeCachedOverrides(this.#userId, overrides);
    if (this.state.get().syncEnabled) this.#send();
    else this.#set({ syncError: null });
  }

  #send(): void {
    const userId = this.#userId;
    const { overrides } = this.state.get();
    if (userId) writeUnsent(userId, true);
    this.#report('user', async () => {
      // The user has signed out since. The changes are sent when their owner signs in again.
      if (this.#userId !== userId) return;
      await saveOverrides(overrides);
      if (userId && overrides === this.state.get().overrides) writeUnsent(userId, false);
    });
  }

  #storeSite(siteOverrides: ShortcutOverrides): void {
    this.#set({ siteOverrides });
    this.#report('site', () => saveSiteOverrides(siteOverrides));
  }

  #report(layer: string, save: () => Promise<void>): void {
    this.#inOrder(layer, save).then(
      () => this.#set({ syncError: null }),
      (error: unknown) => this.#set({ syncError: errorText(error) }),
    );
  }

  #set(changes: Partial<LayersState>): void {
    this.state.set((state) => {
      const next = { ...state, ...changes };
      const { overrides, siteOverrides } = next;
      const isSame = overrides === state.overrides && siteOverrides === state.siteOverrides;
      return isSame ? next : { ...next, bindings: resolveBindings(overrides, siteOverrides) };
    });
  }
}

/** Loads the account's chords. Changes on this device that weren't sent yet win, and are sent instead. */
async function syncWithAccount(userId: string, cached: ShortcutOverrides): Promise<ShortcutOverrides> {
  if (!hasUnsentOverrides(userId)) return fetchOverrides();
  await saveOverrides(cached);
  writeUnsent(userId, false);
  return cached;
}
