/**
 * A project made from an online template may still have its media on the template service. A marker file in its folder
 * says where each of them lies; until a file has arrived, its reference leads there.
 */
import { normalizeRootKey, registerProjectResolver, type AssetResolver } from '../files/assetResolvers.ts';
import { toProjectFileUrl } from '../saving/projectFileUrl.ts';

export const CLOUD_DRAFT_MARKER = 'vts-remote.json';
/** Signed addresses expire. */
export const CLOUD_SIGN_REFRESH_AFTER_MS = 6 * 60 * 60 * 1000;

export interface CloudDraftAssetEntry {
  sha256: string;
  size: number;
  downloadUrl: string;
  /** The file lies in the project folder. */
  downloaded: boolean;
}

export interface CloudDraftManifest {
  version: 1;
  templateId: string;
  title: string;
  /** When the addresses were signed. */
  signedAt?: number;
  /** Opened from the review queue. */
  review: boolean;
  /** By the path that story files use. */
  assets: Record<string, CloudDraftAssetEntry>;
}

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
    const assets = getCloudDraftManifest(projectRoot)?.assets;
    const asset = assets && Object.hasOwn(assets, path) ? assets[path] : undefined;
    return asset && !asset.downloaded ? asset.downloadUrl : toProjectFileUrl(projectRoot, path);
  };
}

export function listPendingCloudAssets(projectRoot: string): string[] {
  const assets = getCloudDraftManifest(projectRoot)?.assets ?? {};
  return Object.keys(assets).filter((path) => !assets[path]?.downloaded);
}

export const isFullyLocalized = ({ assets }: CloudDraftManifest): boolean =>
  Object.values(assets).every((asset) => asset.downloaded);

export const isCloudSignStale = ({ signedAt }: CloudDraftManifest, now = Date.now()): boolean =>
  signedAt === undefined || now - signedAt > CLOUD_SIGN_REFRESH_AFTER_MS;

/** Has the main process fetch new addresses; it writes them into the marker and answers with its text. */
export async function refreshCloudSignatures(projectRoot: string): Promise<CloudDraftManifest> {
  const refreshOnline = globalThis.vantoroDesktop?.templates.refreshOnline;
  if (!refreshOnline) throw new Error('Template refresh bridge unavailable');
  const manifest = parseCloudDraftMarker(String(await refreshOnline({ projectRoot })));
  if (!manifest) throw new Error(`${CLOUD_DRAFT_MARKER} 不是有效的云端草稿标记`);
  setCloudDraftManifest(projectRoot, manifest);
  return manifest;
}

export function subscribeCloudDraftManifests(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function notifyManifestChange(): void {
  [...listeners].forEach((listener) => listener());
}
