/**
 * Small stills of media, for cards and lists. Those of project files come from the main process, which also learns how long and
 * how large they are; those in object storage are scaled where they lie.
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
  /** The width in pixels, which is also the most that a view can ask for. */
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

/** All keys begin with the project's folder and a colon. */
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

/** The empty text when there is nothing to show. */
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

/** Made in the main process also where lists are spared thumbnails. */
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

/** Another query would break a signature. */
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

// With the facts

const NOTHING: MediaThumbnailDetails = { url: '', loading: false };

/** Duration and size of a file. They are learnt by making a thumbnail, even where lists show none. */
export async function getMediaFacts(projectRoot: string, asset: string): Promise<MediaFacts> {
  const key = `${projectRoot}:${asset}`;
  if (!mediaMetaMemoryCache.has(key)) await getProjectStill(projectRoot, asset, settings.width);
  return mediaMetaMemoryCache.get(key) ?? {};
}

/** Shows the file itself until its thumbnail is there, and nothing at all where the machine is spared thumbnails. */
export function useMediaThumbnailDetails(
  projectRoot: string | null | undefined,
  assetPathOrUrl: string | null | undefined,
  fallbackRawUrl = '',
  width = settings.width,
  enabled = true,
  /** Differs when another file has taken the place at this path. */
  version = 0,
): MediaThumbnailDetails {
  const asset = assetPathOrUrl ?? '';
  const isActive = usePerfState().knobs.thumbnails !== 'off' && enabled && asset !== '';
  const targetWidth = Math.min(width, settings.width);
  // The thumbnail of a film that was away is the film itself.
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

/** Signed addresses of one file differ in their queries. */
function fallbackKey(url: string): string {
  return url.startsWith('http') ? url.slice(0, url.indexOf('/', 8) + 1) : url.slice(0, 64);
}

// Leaving a project

/** Cancels a project's thumbnails. Later requests start afresh. */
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
 * For a file in whose place another one lies now. Answers what was known of the former one. A request goes on: while a film is
 * written, they would pile up.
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
