/** The data of the cloud tree: its loaded listings and its open nodes. */
import { useEffect, useMemo } from 'react';
import type { CanvasAssetKey } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import {
  type CloudCanvasPage,
  type CloudListing,
  type CloudSource,
  listCloudAssets,
  listCloudCanvases,
} from './client.ts';
import { KEYS_CHANGED_EVENT, listAssetKeys } from './keys/assetKeys.ts';
import { prefetchThumbs } from './previews.ts';

export interface CloudAssetsState {
  /** The bound keys; null until they have been listed. */
  keys: readonly CanvasAssetKey[] | null;
  expandedNodes: ReadonlySet<string>;
  /** The listing of each loaded key or folder, with its loaded pages joined into one. */
  pagesByNode: Readonly<Record<string, CloudCanvasPage>>;
  assetsByNode: Readonly<Record<string, CloudListing>>;
  busyIds: ReadonlySet<string>;
  /** The message of the last load that failed, and how to try it again. */
  error: { message: string; retry: () => void } | null;
}

/** The id of a key's top level or folder. It contains the key, since two keys of one account list the same folders. */
export const pageNodeId = (keyId: string, folderId?: string | null): string => `f:${keyId}:${folderId ?? ''}`;

export const moreBusyId = (nodeId: string): string => `${nodeId}:more`;

function withMember(set: ReadonlySet<string>, member: string, isMember: boolean): ReadonlySet<string> {
  const next = new Set(set);
  if (isMember) next.add(member);
  else next.delete(member);
  return next;
}

export class CloudAssetsData {
  /** Reloads a node, by its id. Nodes with several pages are left out, since only the first would be reloaded. */
  readonly #reloads = new Map<string, { keyId: string; reload: () => void }>();
  readonly state = createSignalStore<CloudAssetsState>({
    keys: null,
    expandedNodes: new Set(),
    pagesByNode: {},
    assetsByNode: {},
    busyIds: new Set(),
    error: null,
  });

  loadKeys = (): Promise<void> =>
    this.load('keys', async () => {
      const keys = await listAssetKeys();
      this.#change(() => ({ keys }));
    });

  loadPage(keyId: string, folderId?: string | null, cursor?: string | null): Promise<void> {
    const nodeId = pageNodeId(keyId, folderId);
    if (cursor) this.#reloads.delete(nodeId);
    else this.#reloads.set(nodeId, { keyId, reload: () => void this.loadPage(keyId, folderId) });
    return this.load(cursor ? moreBusyId(nodeId) : nodeId, async () => {
      const page = await listCloudCanvases(keyId, folderId, cursor);
      this.#change(({ pagesByNode }) => {
        const earlier = pagesByNode[nodeId];
        const pages = {
          canvases: cursor ? [...(earlier?.canvases ?? []), ...page.canvases] : page.canvases,
          nextCursor: page.nextCursor,
          folders: folderId === undefined && page.folders?.length ? page.folders : earlier?.folders,
          libraryCounts: page.libraryCounts ?? earlier?.libraryCounts,
          libraryAccess: page.libraryAccess ?? earlier?.libraryAccess,
        };
        return { pagesByNode: { ...pagesByNode, [nodeId]: pages } };
      });
    });
  }

  loadAssets(source: CloudSource): Promise<void> {
    this.#reloads.set(source.nodeId, { keyId: source.keyId, reload: () => void this.loadAssets(source) });
    return this.load(source.nodeId, async () => {
      const listing = await listCloudAssets(source);
      this.#change(({ assetsByNode }) => ({ assetsByNode: { ...assetsByNode, [source.nodeId]: listing } }));
      void prefetchThumbs(source, listing.items);
    });
  }

  /** Loads the keys and the open nodes again, except nodes of removed keys and those with several pages. */
  async refresh(): Promise<void> {
    await this.loadKeys();
    const { keys, expandedNodes } = this.state.get();
    const isOpen = (nodeId: string, keyId: string) => expandedNodes.has(nodeId) && keys?.some(({ id }) => id === keyId);
    for (const [nodeId, { keyId, reload }] of this.#reloads) if (isOpen(nodeId, keyId)) reload();
  }

  /** Opens or closes a node. `load` runs each time it opens. */
  toggleNode(nodeId: string, load: () => unknown): void {
    const opens = !this.state.get().expandedNodes.has(nodeId);
    this.#change(({ expandedNodes }) => ({ expandedNodes: withMember(expandedNodes, nodeId, opens) }));
    if (opens) load();
  }

  /** Shows a row as busy while `work` runs, and a failure above the tree. */
  async load(busyId: string, work: () => Promise<void>): Promise<void> {
    this.#change(({ busyIds }) => ({ busyIds: withMember(busyIds, busyId, true), error: null }));
    try {
      await work();
    } catch (error) {
      this.#change(() => ({ error: { message: errorText(error), retry: () => void this.load(busyId, work) } }));
    }
    this.#change(({ busyIds }) => ({ busyIds: withMember(busyIds, busyId, false) }));
  }

  #change(changes: (state: CloudAssetsState) => Partial<CloudAssetsState>): void {
    this.state.set((state) => ({ ...state, ...changes(state) }));
  }
}

const held = new WeakMap<OpenWork, CloudAssetsData>();

/** Keeps the tree's data with the work, so open nodes stay open while the panel shows something else. */
function dataOf(work: OpenWork): CloudAssetsData {
  const data = held.get(work) ?? new CloudAssetsData();
  held.set(work, data);
  return data;
}

export function useCloudAssetsData(work: OpenWork): [CloudAssetsState, CloudAssetsData] {
  const data = useMemo(() => dataOf(work), [work]);
  useEffect(() => {
    const loadKeys = () => void data.loadKeys();
    void data.refresh();
    window.addEventListener(KEYS_CHANGED_EVENT, loadKeys);
    return () => window.removeEventListener(KEYS_CHANGED_EVENT, loadKeys);
  }, [data]);
  return [useSignalStore(data.state), data];
}
