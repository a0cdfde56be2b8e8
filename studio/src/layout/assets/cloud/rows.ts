/** Turns the open part of the cloud tree into a flat list, so that only the rows in view have to be drawn. */
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { CanvasAssetKey } from '#studio/platform/desktopBridge.ts';
import { enqueueDownloads } from '#studio/state/downloads/queue.ts';
import type { CloudDownloadItem } from '#studio/state/downloads/store.ts';
import {
  canvasSource,
  type CloudAssetItem,
  type CloudFolder,
  type CloudLibraryCategory,
  type CloudSource,
  librarySource,
} from './client.ts';
import { type CloudAssetsData, type CloudAssetsState, moreBusyId, pageNodeId } from './cloudAssetsData.ts';
import { buildDownloadItem, canvasItemDest, collectFolderDownloadItems, libraryDestFolder } from './destinations.ts';
import {
  buildCategoryGrouping,
  buildCloudAssetDisplayNames,
  buildMediaTypeGrouping,
  type CloudFilter,
  filterCloudItems,
  groupItems,
  resolveFilterCount,
} from './listing.ts';
import { prefetchThumbs } from './previews.ts';

/**
 * Depth is 0 for a key and 1 for its libraries, root folders and root canvases. Groups sit one
 * below their source and assets two below it, so a library's assets have depth 3.
 */
interface Place {
  id: string;
  depth: number;
}

export interface BulkDownload {
  /** The number of files; unknown for a folder. */
  count?: number;
  run: () => void;
}

export interface BranchRow extends Place {
  kind: 'key' | 'library' | 'folder' | 'canvas' | 'group';
  label: string;
  cover?: string;
  /**
   * Null if no number can be given: for a key, or for a source whose assets aren't loaded while a
   * search text is set.
   */
  count: number | null;
  isOpen: boolean;
  isBusy: boolean;
  toggle: () => void;
  downloadAll?: BulkDownload;
}

export interface AssetRow extends Place {
  kind: 'asset';
  label: string;
  source: CloudSource;
  sourceLabel: string;
  item: CloudAssetItem;
  toDownload: () => CloudDownloadItem;
}

export type CloudRow =
  | BranchRow
  | AssetRow
  | (Place & { kind: 'hint'; label: string; isBusy?: boolean })
  | (Place & { kind: 'more'; isBusy: boolean; load: () => void });

interface Tree {
  state: CloudAssetsState;
  data: CloudAssetsData;
  filter: CloudFilter;
  projectRoot: string;
  t: TranslateFn;
}

/** The root or a folder of a key's assets. */
interface Level {
  key: CanvasAssetKey;
  folderId?: string;
  /**
   * The folder names from the root down, empty at the root. Their number gives the depth of the
   * rows, and the names go into the download folder of a canvas's assets.
   */
  names: string[];
}

interface SourceNode extends Pick<BranchRow, 'depth' | 'label' | 'cover' | 'count'> {
  source: CloudSource;
  /**
   * Takes the categories as an argument because they arrive with the assets, later than this node
   * is described.
   */
  destFolderOf: (item: CloudAssetItem, categories: readonly CloudLibraryCategory[]) => string;
}

export const cloudRows = (tree: Tree): CloudRow[] => (tree.state.keys ?? []).flatMap((key) => keyRows(tree, key));

/**
 * Looks up the open and busy marks under one id and toggles that same id. Two rows with equal ids
 * would open and close together.
 */
function branch({ state, data }: Tree, id: string, load: () => unknown) {
  const toggle = () => data.toggleNode(id, load);
  return { id, isOpen: state.expandedNodes.has(id), isBusy: state.busyIds.has(id), toggle };
}

function keyRows(tree: Tree, key: CanvasAssetKey): CloudRow[] {
  const { state, data, filter, t } = tree;
  const id = pageNodeId(key.id);
  const page = state.pagesByNode[id];
  // Returns the root page if it is already there, so that reopening a key requests nothing.
  const load = () => page ?? data.loadPage(key.id);
  const row: BranchRow = { kind: 'key', depth: 0, label: key.name, count: null, ...branch(tree, id, load) };
  if (!row.isOpen) return [row];

  const libraries = [
    ['personal', t('left_sidebar.resources.cloud_lib_personal', '素材库')],
    ['enterprise', t('left_sidebar.resources.cloud_lib_enterprise', '企业素材库')],
  ] as const;
  // Only an explicit false hides a library. Both are shown while the page, or its access data, is
  // absent.
  const libraryRows = libraries
    .filter(([scope]) => page?.libraryAccess?.[scope] !== false)
    .flatMap(([scope, label]) =>
      sourceRows(tree, {
        source: librarySource(key.id, scope),
        depth: 1,
        label,
        count: resolveFilterCount(page?.libraryCounts?.[scope], page?.libraryCounts?.[`${scope}Counts`], filter),
        destFolderOf: (item, categories) => libraryDestFolder(key.name, label, categories, item),
      }),
    );
  return [row, ...libraryRows, ...levelRows(tree, { key, names: [] })];
}

/**
 * The root page carries the folders of all levels as one flat list, linked by `parentId`. Pages of
 * deeper folders are used only for their canvases and cursor.
 */
const foldersOf = ({ state }: Tree, key: CanvasAssetKey) => state.pagesByNode[pageNodeId(key.id)]?.folders ?? [];

/**
 * Lists a level's folders, then its canvases, then a row to load more. It and `folderRows` call
 * each other, but only for open folders, so closed branches cost no work.
 */
function levelRows(tree: Tree, level: Level): CloudRow[] {
  const { state, data, filter, t } = tree;
  const { key, folderId, names } = level;
  const nodeId = pageNodeId(key.id, folderId);
  const page = state.pagesByNode[nodeId];
  const depth = names.length + 1;
  // A root folder whose `parentId` is null or empty is treated as having none, to match the
  // missing `folderId` of the root level. Comparing the raw value would drop it from the tree.
  const rows = [
    ...foldersOf(tree, key)
      .filter(({ parentId }) => (parentId || undefined) === folderId)
      .flatMap((folder) => folderRows(tree, level, folder)),
    ...(page?.canvases ?? []).flatMap(({ id, name, cover, itemCount, itemCounts }) =>
      sourceRows(tree, {
        source: canvasSource(key.id, id),
        depth,
        label: name,
        cover,
        count: resolveFilterCount(itemCount, itemCounts, filter),
        destFolderOf: (item) => canvasItemDest(key.name, names, name, item),
      }),
    ),
  ];
  if (page?.nextCursor) {
    const id = moreBusyId(nodeId);
    const load = () => void data.loadPage(key.id, folderId ?? null, page.nextCursor);
    rows.push({ kind: 'more', id, depth, isBusy: state.busyIds.has(id), load });
  }
  // The root gets no hint, and neither does a folder whose page hasn't loaded, since it isn't
  // known yet whether that is empty.
  if (rows.length > 0 || !page || !folderId) return rows;
  const label = t('left_sidebar.resources.cloud_no_canvases', '该秘钥下暂无画布');
  return [{ kind: 'hint', id: `${nodeId}:hint`, depth, label }];
}

function folderRows(tree: Tree, { key, names: above }: Level, { id, name, projectCount }: CloudFolder): CloudRow[] {
  const { data, filter, projectRoot } = tree;
  const nodeId = pageNodeId(key.id, id);
  const names = [...above, name];
  // Waits until the folder's items are collected, but `void` drops the result of
  // `enqueueDownloads`. So this resolves once the items are handed to the queue, not when the
  // files have arrived.
  const collect = async () =>
    void enqueueDownloads(await collectFolderDownloadItems(key, foldersOf(tree, key), { id, names }, projectRoot));
  const row: BranchRow = {
    kind: 'folder',
    depth: names.length,
    label: name,
    count: resolveFilterCount(projectCount, undefined, filter),
    ...branch(tree, nodeId, () => data.loadPage(key.id, id)),
    downloadAll: { run: () => void data.load(nodeId, collect) },
  };
  return row.isOpen ? [row, ...levelRows(tree, { key, folderId: id, names })] : [row];
}

/**
 * Builds the rows of a canvas or library: its own row, then either a hint or its groups with the
 * assets of the open ones. The filter is applied before grouping, so the counts and bulk downloads
 * cover only matching assets.
 */
function sourceRows(tree: Tree, { source, destFolderOf, ...shown }: SourceNode): CloudRow[] {
  const { state, data, filter, projectRoot, t } = tree;
  const { nodeId } = source;
  const listing = state.assetsByNode[nodeId];
  const { items = [], categories = [] } = listing ?? {};
  const kept = filterCloudItems(items, filter, shown.label);
  // The order of the spreads matters: once assets are loaded, the number that match replaces the
  // count in `shown`. If a search matches 3 of 12 assets, the row has null before loading and 3
  // afterwards.
  const row: BranchRow = {
    kind: source.scope ? 'library' : 'canvas',
    ...shown,
    ...(listing && { count: kept.length }),
    ...branch(tree, nodeId, () => data.loadAssets(source)),
  };
  if (!row.isOpen) return [row];

  const depth = row.depth + 1;
  const hint = { kind: 'hint', id: `${nodeId}:hint`, depth } as const;
  // An open source with neither a listing nor a running load shows just its own row.
  if (!listing) return row.isBusy ? [row, { ...hint, label: t('common.loading', '加载中…'), isBusy: true }] : [row];
  if (items.length === 0) return [row, { ...hint, label: t('left_sidebar.resources.cloud_no_assets', '暂无素材') }];
  // Here the source does have assets and the filter hides them all, which calls for another hint
  // than an empty source.
  if (kept.length === 0)
    return [row, { ...hint, label: t('left_sidebar.resources.cloud_no_match', '未匹配到相关素材') }];

  // Built from `items`, not `kept`. Of two assets named "cat", each gets a suffix, and a search
  // that hides one must not turn the other back into plain "cat", since the label also goes into
  // its download.
  const names = buildCloudAssetDisplayNames(items);
  const toDownload = (item: CloudAssetItem) =>
    buildDownloadItem(source, item, {
      label: names.get(item.id),
      destFolder: destFolderOf(item, categories),
      projectRoot,
    });
  const bulk = (some: CloudAssetItem[]) => ({
    count: some.length,
    // The download items are built on running it, not each time the rows are rebuilt.
    run: () => void enqueueDownloads(some.map(toDownload)),
  });
  const assetRow = (item: CloudAssetItem): AssetRow => ({
    kind: 'asset',
    id: `${nodeId}/${item.id}`,
    depth: depth + 1,
    label: names.get(item.id) ?? item.name,
    source,
    sourceLabel: row.label,
    item,
    toDownload: () => toDownload(item),
  });
  // Only libraries have a `scope`, and they are grouped by their own categories; a canvas is
  // grouped by media type.
  const grouping = source.scope ? buildCategoryGrouping(categories) : buildMediaTypeGrouping(t);
  const groupRows = groupItems(kept, grouping, t).flatMap((group) => {
    // The group's assets came with the listing, so its load function only fetches thumbnail
    // addresses, for the first 50 assets at most.
    const groupRow: BranchRow = {
      kind: 'group',
      depth,
      label: group.name,
      count: group.items.length,
      ...branch(tree, `g:${nodeId}:${group.id}`, () => prefetchThumbs(source, group.items)),
      downloadAll: bulk(group.items),
    };
    return groupRow.isOpen ? [groupRow, ...group.items.map(assetRow)] : [groupRow];
  });
  // The bulk download is added only here, so a source that is closed, still loading or without
  // matches offers none. It includes matching assets in closed groups.
  return [{ ...row, downloadAll: bulk(kept) }, ...groupRows];
}
