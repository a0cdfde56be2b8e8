import { translate } from '#studio/i18n/language.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';

/** Requests to the author's cloud asset service. They go through the main process, since only it has the keys. */

export type CloudMediaType = 'image' | 'video' | 'audio' | 'animation';
export type TypeCounts = Partial<Record<CloudMediaType, number>>;
export type LibraryScope = 'personal' | 'enterprise';

export interface CloudCanvas {
  id: string;
  name: string;
  cover?: string;
  itemCount?: number;
  itemCounts?: TypeCounts;
}

export interface CloudFolder {
  id: string;
  name: string;
  parentId?: string | null;
  /** The number of canvases in the folder. */
  projectCount?: number;
}

export interface CloudCanvasPage {
  canvases: CloudCanvas[];
  /** The folders of all levels. Only a listing without a folder id has them. */
  folders?: CloudFolder[];
  nextCursor?: string | null;
  libraryCounts?: Partial<Record<LibraryScope, number | null> & Record<`${LibraryScope}Counts`, TypeCounts>>;
  libraryAccess?: Partial<Record<LibraryScope, boolean>>;
}

export interface CloudAssetItem {
  id: string;
  name: string;
  type: CloudMediaType;
  mimeType?: string;
  fileExt?: string;
  durationSec?: number;
  categoryId?: string;
  ossKey?: string;
}

export interface CloudLibraryCategory {
  id: string;
  name: string;
}

export interface CloudListing {
  items: CloudAssetItem[];
  /** Only libraries have categories. */
  categories?: CloudLibraryCategory[];
}

/** A place that holds assets: a canvas, or one of a key's two libraries. */
export interface CloudSource {
  keyId: string;
  nodeId: string;
  /** The service's path for the assets of this place. */
  assetsPath: string;
  scope?: LibraryScope;
}

export const canvasSource = (keyId: string, canvasId: string): CloudSource => ({
  keyId,
  nodeId: `c:${keyId}:${canvasId}`,
  assetsPath: `/api/v1/canvases/${encodeURIComponent(canvasId)}/assets`,
});

export const librarySource = (keyId: string, scope: LibraryScope): CloudSource => ({
  keyId,
  nodeId: `lib:${keyId}:${scope}`,
  assetsPath: '/api/v1/library/assets',
  scope,
});

export const cloudDownloadPath = ({ assetsPath, scope }: CloudSource, assetId: string): string =>
  `${assetsPath}/${encodeURIComponent(assetId)}/download${scope ? `?scope=${scope}` : ''}`;

/** Sends a request and returns the answer. Null if its body is empty or not JSON. */
export async function cloudApiJson<T>(keyId: string, path: string, init?: { method: string; body: unknown }) {
  const bridge = globalThis.vantoroDesktop?.canvasAssetKeys;
  if (!bridge) throw new Error('桌面端不可用');
  const { status, bodyText } = await bridge.request({ id: keyId, path, ...init });
  const answer = (parseJson(bodyText) ?? null) as (Partial<T> & { error?: unknown }) | null;
  if (status >= 400) throw new Error((typeof answer?.error === 'string' && answer.error) || `请求失败（${status}）`);
  return answer;
}

const LIST_TTL_MS = 60_000;
const PAGE_LIMIT = '50';

/** The cached listings. A running request doesn't expire, so simultaneous calls share it. */
const listings = new Map<string, { answer: Promise<unknown>; expiresAt: number }>();

function cached<T>(keyId: string, path: string, listName: keyof T): Promise<T> {
  const cacheKey = `${keyId}:${path}`;
  const known = listings.get(cacheKey);
  if (known && known.expiresAt > Date.now()) return known.answer as Promise<T>;
  const answer = cloudApiJson<T>(keyId, path).then((listing) => {
    if (!Array.isArray(listing?.[listName]))
      throw new Error(translate('left_sidebar.resources.cloud_unreadable', '素材服务返回了无法识别的内容'));
    return listing as T;
  });
  listings.set(cacheKey, { answer, expiresAt: Infinity });
  answer.then(
    () => listings.set(cacheKey, { answer, expiresAt: Date.now() + LIST_TTL_MS }),
    () => listings.delete(cacheKey),
  );
  return answer;
}

/** Lists canvases. Without a folder id: the top level and all folders. With null: the top level alone. */
export function listCloudCanvases(keyId: string, folderId?: string | null, cursor?: string | null) {
  const query = new URLSearchParams({
    ...(folderId !== undefined && { folderId: folderId ?? '' }),
    ...(cursor && { cursor }),
    limit: PAGE_LIMIT,
  });
  return cached<CloudCanvasPage>(keyId, `/api/v1/canvases?${query.toString()}`, 'canvases');
}

export const listCloudAssets = ({ keyId, assetsPath, scope }: CloudSource): Promise<CloudListing> =>
  cached<CloudListing>(keyId, scope ? `/api/v1/library?scope=${scope}` : assetsPath, 'items');
