/** Signed addresses that show cloud assets without a download. They are cached for a few minutes. */
import { cloudApiJson, type CloudAssetItem, type CloudSource } from './client.ts';

const PREVIEW_TTL_MS = 8 * 60_000;
const PREVIEW_BATCH_MAX = 50;

/** The thumbnail for a row, or the whole file. */
type Variant = 'thumb' | 'preview';

const previews = new Map<string, { url: string; expiresAt: number }>();
/** The running requests, by asset, so that no address is requested twice at once. */
const underWay = new Map<string, Promise<void>>();

const previewKey = ({ nodeId }: CloudSource, assetId: string, variant: Variant) => `${nodeId}:${variant}:${assetId}`;

export function getCachedPreviewUrl(source: CloudSource, assetId: string, variant: Variant = 'thumb'): string | null {
  const known = previews.get(previewKey(source, assetId, variant));
  return known && known.expiresAt > Date.now() ? known.url : null;
}

export function invalidatePreviewCache(source: CloudSource, assetId: string): void {
  previews.delete(previewKey(source, assetId, 'thumb'));
}

/** Fetches the addresses that the cache lacks, at most one batch. */
export async function fetchPreviewUrls(source: CloudSource, ids: string[], variant: Variant = 'thumb'): Promise<void> {
  const keyOf = (id: string) => previewKey(source, id, variant);
  const lacking = ids.filter((id) => !getCachedPreviewUrl(source, id, variant)).slice(0, PREVIEW_BATCH_MAX);
  const assetIds = lacking.filter((id) => !underWay.has(keyOf(id)));
  if (assetIds.length > 0) {
    const batch = signBatch(source, assetIds, variant).finally(() => {
      for (const id of assetIds) underWay.delete(keyOf(id));
    });
    for (const id of assetIds) underWay.set(keyOf(id), batch);
  }
  await Promise.all(lacking.flatMap((id) => underWay.get(keyOf(id)) ?? []));
}

async function signBatch(source: CloudSource, assetIds: string[], variant: Variant): Promise<void> {
  const { keyId, assetsPath, scope } = source;
  const request = { method: 'POST', body: { assetIds, ...(scope && { scope }), variant } };
  const answer = await cloudApiJson<{ urls: Record<string, unknown> }>(keyId, `${assetsPath}/preview-batch`, request);
  const expiresAt = Date.now() + PREVIEW_TTL_MS;
  for (const [id, url] of Object.entries(answer?.urls ?? {})) {
    if (url && typeof url === 'string') previews.set(previewKey(source, id, variant), { url, expiresAt });
  }
}

/** Fetches the first assets' thumbnail addresses. Never rejects, since a row without a thumbnail shows its icon. */
export function prefetchThumbs(source: CloudSource, items: readonly CloudAssetItem[]): Promise<void> {
  const ids = items.slice(0, PREVIEW_BATCH_MAX).map(({ id }) => id);
  return fetchPreviewUrls(source, ids).catch((error: unknown) => console.warn('[cloudAssets] 缩略图不可用:', error));
}
