/**
 * A project made from an online template may still have its media on the template service. A marker file in its folder
 * says where each of them lies; until a file has arrived, its reference leads there.
 */
import { translate } from '#studio/i18n/language.tsx';
import { CLOUD_DRAFT_MARKER, type CloudDraftManifest } from '#studio/platform/desktopBridge.ts';
import { normalizeRootKey, registerProjectResolver, type AssetResolver } from '../files/assetResolvers.ts';
import { toProjectFileUrl } from '../saving/projectFileUrl.ts';

export { CLOUD_DRAFT_MARKER, type CloudDraftManifest };

/** Signed addresses expire. */
const CLOUD_SIGN_REFRESH_AFTER_MS = 6 * 60 * 60 * 1000;

export const TEMPLATE_DRAFT_CREATED_EVENT = 'vts:template-draft-created';

const manifests = new Map<string, CloudDraftManifest>();
const listeners = new Set<() => void>();

/** Null for anything but a marker that this version knows. */
export function parseCloudDraftMarker(text: string): CloudDraftManifest | null {
  const marker = JSON.parse(text) as CloudDraftManifest | null;
  return marker?.version === 1 && typeof marker.assets === 'object' && marker.assets ? marker : null;
}

export const getCloudDraftManifest = (projectRoot: string): CloudDraftManifest | null =>
  manifests.get(normalizeRootKey(projectRoot)) ?? null;

export const isCloudDraft = (projectRoot: string): boolean => manifests.has(normalizeRootKey(projectRoot));

/**
 * Makes a project a cloud draft, or an ordinary one again with null. Which project is active stays as it is: drafts are also
 * registered for the start page's list, and renewed after another work has been opened.
 */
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

/** Looks the draft up anew each time, so it follows whatever arrives. */
export function createCloudDraftResolver(projectRoot: string): AssetResolver {
  return (reference) => {
    const path = reference.trim();
    if (!path) return '';
    return remoteAddressOf(projectRoot, path) ?? toProjectFileUrl(projectRoot, path);
  };
}

/**
 * The address of a file that hasn't arrived yet. A marker may come from anywhere, so it must not lead to files of this
 * machine.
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

/** For exports and submissions, which read the project's own files. */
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

/** Has the main process fetch new addresses when these are old; it writes them into the marker. */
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

/** Tells the start page that a template has become a draft, or a cloud draft a local one. */
export const announceTemplateDraft = (): void => void globalThis.dispatchEvent(new Event(TEMPLATE_DRAFT_CREATED_EVENT));

export function subscribeCloudDraftManifests(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function notifyManifestChange(): void {
  [...listeners].forEach((listener) => listener());
}
