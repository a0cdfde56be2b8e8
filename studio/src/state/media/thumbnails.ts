/**
 * Thumbnails of media, for cards and lists. The main process makes those of project files, and reports the file's
 * duration and size with them. Pictures in object storage are scaled by the storage, unless their addresses are signed.
 */
import { useEffect, useState } from 'react';
import { resolveProjectAsset } from '../files/assetResolvers.ts';
import { fileReturns } from '../files/missingFiles.ts';
import { usePerfState } from '../performance/knobs.ts';
import { toProjectFileUrl } from '../saving/projectFileUrl.ts';
import { notify } from '#studio/components/notice.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { getLruEntry, setLruEntry, trimLru } from '#studio/platform/lru.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';

const settings = {
  enabled: true,
  /** The largest width that `useMediaThumbnailDetails` requests, in pixels. */
  width: 360,
  quality: 80,
  /** Entries in each of the two caches. */
  cacheSize: 500,
};

export interface MediaFacts {
  /** Seconds. */
  duration?: number;
  width?: number;
  height?: number;
}

export interface MediaThumbnailDetails extends MediaFacts {
  url: string;
  loading: boolean;
}

/** All keys begin with the project's folder and a colon, so that `forget` finds a project's entries. */
const thumbnailMemoryCache = new Map<string, string>();
const mediaMetaMemoryCache = new Map<string, MediaFacts>();
const inFlightThumbnailPromises = new Map<string, Promise<string>>();
const clearHandlers: (() => void)[] = [];

export function setThumbnailPerfConfig(patch: Partial<typeof settings>): void {
  Object.assign(settings, patch);
  trimLru(thumbnailMemoryCache, settings.cacheSize);
  trimLru(mediaMetaMemoryCache, settings.cacheSize);
}

// Addresses

const ONLINE = /^https?:/i;
const SIGNED = /Signature=|x-oss-signature=/;
const OBJECT_STORAGE = /aliyuncs\.com|oss-/;
const THUMBNAIL_FOLDER = '.HV/cache/thumbnails/';

/** Returns a thumbnail's address; empty while thumbnails are switched off. */
export async function getThumbnailUrl(
  projectRoot: string | null | undefined,
  relativePathOrUrl: string,
  width = settings.width,
): Promise<string> {
  const asset = relativePathOrUrl.trim();
  if (!asset || !settings.enabled) return '';
  // A cloud draft's files are online until they have been downloaded.
  const resolved = projectRoot && !ONLINE.test(asset) ? resolveProjectAsset(projectRoot, asset) : asset;
  if (ONLINE.test(resolved)) return scaleOnline(resolved, width);
  return projectRoot ? getProjectStill(projectRoot, asset, width) : asset;
}

/** Has the main process make a still. This also works while thumbnails in lists are switched off. */
export function getProjectStill(projectRoot: string, asset: string, width: number): Promise<string> | string {
  if (asset.startsWith(THUMBNAIL_FOLDER)) return toProjectFileUrl(projectRoot, asset);
  const key = `${projectRoot}:${asset}:${width}`;
  const pending = inFlightThumbnailPromises.get(key);
  if (pending) return pending;
  const request = requestThumbnail(projectRoot, asset, width).finally(() => {
    if (inFlightThumbnailPromises.get(key) === request) inFlightThumbnailPromises.delete(key);
  });
  inFlightThumbnailPromises.set(key, request);
  return request;
}

/**
 * Adds the storage's parameters for a smaller picture. Signed addresses stay as they are, since a changed query would
 * make the signature invalid.
 */
function scaleOnline(url: string, width: number): string {
  if (!OBJECT_STORAGE.test(url) || SIGNED.test(url)) return url;
  const process = `x-oss-process=image/resize,w_${width},limit_0/format,webp/quality,q_80`;
  return `${url}${url.includes('?') ? '&' : '?'}${process}`;
}

let isFfmpegMissed = false;

/** Gives a thumbnail's address, or the file's own when no thumbnail can be made. */
async function requestThumbnail(projectRoot: string, asset: string, width: number): Promise<string> {
  const { quality, cacheSize } = settings;
  const bridge = globalThis.vantoroDesktop?.project;
  const made = await bridge?.getOrGenerateThumbnail(projectRoot, asset, { width, quality }).catch(() => null);
  if (made?.isFfmpegMissing && !isFfmpegMissed) {
    isFfmpegMissed = true;
    notify('warning', errorText(made.error), { duration: Infinity });
  }
  if (!made?.success || !made.thumbnailRelativePath) return toProjectFileUrl(projectRoot, asset);
  const { duration, width: fullWidth, height } = made;
  if (duration || fullWidth) {
    const known = { ...(duration && { duration }), ...(fullWidth && { width: fullWidth }), ...(height && { height }) };
    setLruEntry(mediaMetaMemoryCache, `${projectRoot}:${asset}`, known, cacheSize);
  }
  return toProjectFileUrl(projectRoot, made.thumbnailRelativePath);
}

// Duration and size

const NOTHING: MediaThumbnailDetails = { url: '', loading: false };

/** Returns a file's duration and size, which the main process reports with a thumbnail. */
export async function getMediaFacts(projectRoot: string, asset: string): Promise<MediaFacts> {
  const key = `${projectRoot}:${asset}`;
  if (!mediaMetaMemoryCache.has(key)) await getProjectStill(projectRoot, asset, settings.width);
  return mediaMetaMemoryCache.get(key) ?? {};
}

/** Returns a file's thumbnail, or the fallback address until it is ready. Empty while thumbnails are switched off. */
export function useMediaThumbnailDetails(
  projectRoot: string | null | undefined,
  assetPathOrUrl: string | null | undefined,
  fallbackRawUrl = '',
  width = settings.width,
  enabled = true,
  /** Changes when another file has replaced the one at this path. */
  version = 0,
): MediaThumbnailDetails {
  const asset = assetPathOrUrl ?? '';
  const isActive = usePerfState().knobs.thumbnails !== 'off' && enabled && asset !== '';
  const targetWidth = Math.min(width, settings.width);
  // While a file is missing, its own address is cached instead of a thumbnail. `returns` changes when files are back,
  // so that their thumbnails are requested again.
  const returns = useSignalStore(fileReturns);
  const factsKey = `${projectRoot ?? ''}:${asset}`;
  const key = `${factsKey}:${targetWidth}:${version}:${returns}:${fallbackKey(fallbackRawUrl)}`;
  const [arrived, setArrived] = useState({ key: '', url: '' });

  useEffect(() => {
    if (!isActive || getLruEntry(thumbnailMemoryCache, key)) return undefined;
    let isWanted = true;
    void getThumbnailUrl(projectRoot, asset, targetWidth).then((thumbnail) => {
      if (!isWanted) return;
      const url = thumbnail || fallbackRawUrl;
      setLruEntry(thumbnailMemoryCache, key, url, settings.cacheSize);
      setArrived({ key, url });
    });
    return () => {
      isWanted = false;
    };
  }, [isActive, key, projectRoot, asset, targetWidth, fallbackRawUrl]);

  if (!isActive) return NOTHING;
  const url = arrived.key === key ? arrived.url : thumbnailMemoryCache.get(key);
  if (url === undefined) return { url: fallbackRawUrl, loading: true };
  return { ...mediaMetaMemoryCache.get(factsKey), url, loading: false };
}

/** Returns the fallback address's part of a cache key: for web addresses only the host, since signatures change. */
function fallbackKey(url: string): string {
  return url.startsWith('http') ? url.slice(0, url.indexOf('/', 8) + 1) : url.slice(0, 64);
}

// Leaving a project

/** Cancels a project's running thumbnail requests. Later requests start again. */
export function cancelProjectThumbnails(projectRoot?: string | null): void {
  forget(inFlightThumbnailPromises, projectRoot);
  void globalThis.vantoroDesktop?.project.cancelThumbnails(projectRoot ?? undefined).catch(() => undefined);
}

export function clearProjectThumbnailMemory(projectRoot?: string | null): void {
  [...clearHandlers].forEach((handler) => handler());
  for (const table of [thumbnailMemoryCache, mediaMetaMemoryCache, inFlightThumbnailPromises]) {
    forget(table, projectRoot);
  }
}

export function abortAndClearProjectThumbnails(projectRoot?: string | null): void {
  clearProjectThumbnailMemory(projectRoot);
  cancelProjectThumbnails(projectRoot);
}

export function registerThumbnailClearHandler(handler: () => void): () => void {
  clearHandlers.push(handler);
  return () => {
    const index = clearHandlers.indexOf(handler);
    if (index >= 0) clearHandlers.splice(index, 1);
  };
}

/**
 * Removes the cached thumbnail of a file that was replaced, and returns the previous file's duration and size.
 * Running requests stay, or new ones would pile up while a video is being written.
 */
export function forgetThumbnail(projectRoot: string, asset: string): MediaFacts {
  const key = `${projectRoot}:${asset}`;
  const former = mediaMetaMemoryCache.get(key) ?? {};
  mediaMetaMemoryCache.delete(key);
  forget(thumbnailMemoryCache, key);
  return former;
}

function forget(table: Map<string, unknown>, start: string | null | undefined): void {
  if (!start) return table.clear();
  for (const key of table.keys()) if (key.startsWith(`${start}:`)) table.delete(key);
  return undefined;
}
