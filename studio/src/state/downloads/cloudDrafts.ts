/**
 * A project made from an online template may still have its media on the template service. A marker file in the project
 * folder lists their addresses. Until a file is downloaded, references to it resolve to its address there.
 */
import { translate } from '#studio/i18n/language.tsx';
import { CLOUD_DRAFT_MARKER, type CloudDraftManifest } from '#studio/platform/desktopBridge.ts';
import { normalizeRootKey, registerProjectResolver, type AssetResolver } from '../files/assetResolvers.ts';
import { toProjectFileUrl } from '../saving/projectFileUrl.ts';

export { CLOUD_DRAFT_MARKER, type CloudDraftManifest };

/** Signed addresses expire, so the next opening or download renews them if they are older than this. */
const CLOUD_SIGN_REFRESH_AFTER_MS = 6 * 60 * 60 * 1000;

export const TEMPLATE_DRAFT_CREATED_EVENT = 'vts:template-draft-created';

const manifests = new Map<string, CloudDraftManifest>();
const listeners = new Set<() => void>();

/** Parses a marker file's text. Returns null for a version that this studio doesn't know. */
export function parseCloudDraftMarker(text: string): CloudDraftManifest | null {
  const marker = JSON.parse(text) as CloudDraftManifest | null;
  return marker?.version === 1 && typeof marker.assets === 'object' && marker.assets ? marker : null;
}

export const getCloudDraftManifest = (projectRoot: string): CloudDraftManifest | null =>
  manifests.get(normalizeRootKey(projectRoot)) ?? null;

export const isCloudDraft = (projectRoot: string): boolean => manifests.has(normalizeRootKey(projectRoot));

/** Marks a project as a cloud draft; null makes it an ordinary project again. */
export function setCloudDraftManifest(projectRoot: string, manifest: CloudDraftManifest | null): void {
  const key = normalizeRootKey(projectRoot);
  if (manifest) {
    manifests.set(key, manifest);
    registerProjectResolver(projectRoot, createCloudDraftResolver(projectRoot));
  } else {
    manifests.delete(key);
  }
  notifyManifestChange();
}

/** Creates a resolver that reads the current manifest on every call, so a new manifest takes effect at once. */
export function createCloudDraftResolver(projectRoot: string): AssetResolver {
  return (reference) => {
    const path = reference.trim();
    if (!path) return '';
    return remoteAddressOf(projectRoot, path) ?? toProjectFileUrl(projectRoot, path);
  };
}

/**
 * Gives the online address of a file that isn't downloaded yet. Only https addresses count: a marker from elsewhere
 * could name files on this machine.
 */
export function remoteAddressOf(projectRoot: string, path: string): string | undefined {
  const asset = getCloudDraftManifest(projectRoot)?.assets[path];
  const address: unknown = asset && !asset.downloaded && asset.downloadUrl;
  return typeof address === 'string' && address.startsWith('https://') ? address : undefined;
}

export function listPendingCloudAssets(projectRoot: string): string[] {
  const assets = getCloudDraftManifest(projectRoot)?.assets ?? {};
  return Object.keys(assets).filter((path) => !assets[path]?.downloaded);
}

/** Throws if media are still online. Builds and submissions call this, since they read the project's own files. */
export function assertAssetsDownloaded(projectRoot: string): void {
  const pending = listPendingCloudAssets(projectRoot).length;
  if (pending === 0) return;
  const remedy = translate('export_log.first_download_all', '请先在作品中执行「下载全部素材」完成本地化后再导出。');
  throw new Error(
    translate(
      'export_log.cloud_draft_assets',
      '当前为云端草稿，仍有 {pending} 个素材未下载到本地，无法导出构建。{remedy}',
      { pending, remedy },
    ),
  );
}

export const isFullyLocalized = ({ assets }: CloudDraftManifest): boolean =>
  Object.values(assets).every((asset) => asset.downloaded);

const isCloudSignStale = ({ signedAt }: CloudDraftManifest, now = Date.now()): boolean =>
  signedAt === undefined || now - signedAt > CLOUD_SIGN_REFRESH_AFTER_MS;

/** Renews the signed addresses if they are old. The main process fetches new ones and writes them into the marker. */
export async function refreshCloudSignaturesIfNeeded(projectRoot: string): Promise<void> {
  const manifest = getCloudDraftManifest(projectRoot);
  if (!manifest || !isCloudSignStale(manifest)) return;
  const refreshOnline = globalThis.vantoroDesktop?.templates.refreshOnline;
  if (!refreshOnline) throw new Error('Template refresh bridge unavailable');
  const review = manifest.review ? await import('#studio/auth/template-service/review.ts') : undefined;
  const ticket = review && { ticket64hex: (await review.templateReviewApi.ticket(manifest.templateId)).ticket };
  registerMarker(projectRoot, await refreshOnline({ projectRoot, ...ticket }));
}

export function registerMarker(projectRoot: string, text: string): CloudDraftManifest {
  const manifest = parseCloudDraftMarker(text);
  if (!manifest)
    throw new Error(
      translate('welcomeTemplates.badMarker', '{path} 不是有效的云端草稿标记', { path: CLOUD_DRAFT_MARKER }),
    );
  setCloudDraftManifest(projectRoot, manifest);
  return manifest;
}

/** Tells the start page that a template has become a draft, or that a cloud draft is fully downloaded. */
export const announceTemplateDraft = (): void => void globalThis.dispatchEvent(new Event(TEMPLATE_DRAFT_CREATED_EVENT));

export function subscribeCloudDraftManifests(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function notifyManifestChange(): void {
  [...listeners].forEach((listener) => listener());
}
